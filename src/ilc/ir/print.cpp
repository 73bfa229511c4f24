// Writes the IR as text.
#include "ilc/ir/print.h"

#include <charconv>
#include <cmath>

#include "ilc/ir/fields.h"

namespace ilc {
namespace {

// Finite values get the shortest digits that read back as the same float. Infinities and NaNs are
// written as their raw bits, so that a NaN keeps its payload: 0x7fc00000 becomes f0x7fc00000.
std::string FloatText(uint32_t bits) {
  const float value = NumberRep{bits}.AsFloat();
  char buffer[32];
  if (!std::isfinite(value)) {
    std::snprintf(buffer, sizeof buffer, "f0x%08x", bits);
    return buffer;
  }
  // to_chars writes no terminator, so the string ends at the pointer it returns. A bare "5"
  // becomes "5.0", while "1e+20" stays as it is.
  std::string text(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
  return text.find_first_of(".e") == std::string::npos ? text + ".0" : text;
}

// A member's text.
std::string Text(int32_t value) { return std::to_string(value); }
std::string Text(uint32_t value) { return std::to_string(value); }
std::string Text(int16_t value) { return std::to_string(value); }
// Promoted to int, so the result is a number and not a character.
std::string Text(uint8_t value) { return std::to_string(value); }
std::string Text(int8_t value) { return std::to_string(value); }
std::string Text(CoordMode value) { return std::to_string(static_cast<int>(value)); }
std::string Text(uav_info::Kind value) { return std::to_string(value); }
std::string Text(RelOp value) { return value == RelNone ? "none" : RelOpStr(value); }
std::string Text(const Block* block) { return block ? "B" + std::to_string(block->id) : "none"; }
// Drops the "Reg" in front of each enumerator, so RegR becomes "R". The default gives RegNone the
// same treatment.
std::string Text(RegType type) {
  switch (type) {
#define REG_TYPE(number, name, flags, kind) \
  case name:                                \
    return std::string(#name).substr(3);
#include "ilc/ir/reg_types.def"
#undef REG_TYPE
    default:
      return "None";
  }
}
std::string Text(SwizzleOrMaskInfo swizzle) {
  std::string text;
  for (uint8_t selector : swizzle.c) text += kSwizzleLetters[selector];
  return text;
}
// Integers are read as signed and marked with an i: 0xFFFFFFFF is "-1i". A named constant packs
// two numbers, the low 16 bits first: 0x00020005 is "name5:2".
std::string Text(Konst value) {
  switch (value.kind) {
    case Konst::Float:
      return FloatText(value.value);
    case Konst::Integer:
      return std::to_string(static_cast<int32_t>(value.value)) + "i";
    case Konst::Named:
      return "name" + std::to_string(value.value & 0xFFFF) + ":" + std::to_string(value.value >> 16);
    default:
      return "none";
  }
}
std::string Text(const ComponentSemantic& s) {
  return "(" + Text(s.usage) + ", " + std::to_string(s.usageIndex) + ", " + Text(s.absent) + ")";
}
// The overloads for plain integers must stand above this template, since lookup finds only those
// declared before it. A size of 64, 1, 1 becomes "(64, 1, 1)".
template <class T, int N>
std::string Text(const T (&values)[N]) {
  std::string text = "(";
  for (int i = 0; i < N; ++i) text += (i ? ", " : "") + Text(values[i]);
  return text + ")";
}

// Collects the members of a record that differ from those of a new one.
class Braces {
 public:
  // Compares texts, not values: the first visit stores the text of each member of `fresh`, the
  // second looks at the same positions in `record`. VisitFields must therefore visit the same
  // members in the same order both times, and no more than 32 of them. The casts only satisfy its
  // signature; both lambdas take members as const.
  template <class Record>
  void Add(const Record& record, const Record& fresh = Record()) {
    std::string names[32];
    int count = 0;
    VisitFields(const_cast<Record&>(fresh),
                [&](const char*, const auto& member) { names[count++] = MemberText(member); });
    int i = 0;
    VisitFields(const_cast<Record&>(record), [&](const char* name, const auto& member) {
      const std::string text = MemberText(member);
      // A flag that is on is said by its name alone. One that is on in a new record and off here
      // becomes "name off".
      if (text != names[i++]) Say(text == "on" ? name : std::string(name) + ' ' + text);
    });
  }
  // The first entry also writes the opening brace, so a record without differences leaves no
  // trace. Take doesn't empty the text, which is why callers make a new object for each pair of
  // braces.
  void Say(const std::string& text) { text_ += (text_.empty() ? " {" : ", ") + text; }
  std::string Take() { return text_.empty() ? "" : text_ + "}"; }

 private:
  // Without this overload a bool would be promoted to int and print as 0 or 1.
  static std::string MemberText(bool value) { return value ? "on" : "off"; }
  template <class T>
  static std::string MemberText(const T& member) {
    return Text(member);
  }
  std::string text_;
};

// A sub-index of 0 isn't said: R[3], but R[3, 2] with sub-index 2.
std::string RegisterText(RegType type, int32_t number, int32_t subIndex = 0) {
  return Text(type) + "[" + std::to_string(number) + (subIndex ? ", " + std::to_string(subIndex) : "") + "]";
}
std::string RegisterText(const VRegInfo* reg) { return RegisterText(reg->type, reg->number, reg->subIndex); }
std::string InstName(const IRInst* inst) { return "%" + std::to_string(inst->id); }

// The signs are put on from the inside out: swizzle, then absolute, then negate, as in -|%0.xyxy|.
// An input that has neither register nor instruction is "none".
std::string OperandText(const Operand& input) {
  std::string text = input.reg() ? RegisterText(input.reg()) : input.parm() ? InstName(input.parm()) : "none";
  if (input.swizzle != kXYZW) text += "." + Text(input.swizzle);
  if (input.absolute) text = "|" + text + "|";
  return input.negate ? "-" + text : text;
}

// Chooses among three forms: a register that the instruction is linked to, the instruction's own
// name, or its name with a decided register behind a colon. Returns nothing, not even the equals
// sign, when there is no result to tell of.
std::string DestText(const IRInst& inst) {
  std::string text;
  if (inst.dest()) {
    // Both, where somebody reads the instruction itself.
    text = (inst.readers().empty() ? "" : InstName(&inst) + " ") + RegisterText(inst.dest());
  } else if (inst.destType == RegNone ||
             (inst.destType == RegR && inst.destNumber == inst.id && !inst.Is(InstPreNamed))) {
    // A mask that leaves channels out also calls for the name, so that the mask printed below
    // always has something in front of it.
    if (inst.writesRegister || !inst.readers().empty() || inst.mask != kWriteAll) text = InstName(&inst);
  } else {
    text = InstName(&inst) + ":" + RegisterText(inst.destType, inst.destNumber);
  }
  if (inst.mask != kWriteAll) {
    text += '.';
    // Channels that aren't written index "_01" by their distance from kMasked, so the two mask
    // values behind kMasked must follow it directly, first the one for 0, then the one for 1.
    for (int i = 0; i < 4; ++i) text += inst.mask[i] == kWritten ? "xyzw"[i] : "_01"[inst.mask[i] - kMasked];
  }
  return text.empty() ? "" : text + " = ";
}

// Data is asked for only after Has has confirmed that the instruction carries this payload.
template <class T>
void AddPayload(const IRInst& inst, Braces* braces) {
  if (inst.Has<T>()) braces->Add(inst.Data<T>());
}

}  // namespace

std::string ToText(const IRInst& inst) {
  std::string text = DestText(inst) + inst.info->name;
  for (int i = 1; i <= inst.NumInputs(); ++i) {
    text += i == 1 ? " " : ", ";
    // Inputs count from 1, and the one whose channels show through the mask is the last.
    if (i == inst.NumInputs() && inst.HasPWInput()) text += "keep ";
    text += OperandText(inst.In(i));
  }
  Braces braces;
  if (inst.clamp) braces.Say("clamp");
  if (inst.shift) braces.Say("shift " + Text(inst.shift));
  if (inst.rounding) braces.Say("rounding " + Text(int32_t{inst.rounding}));
  if (inst.denormals) braces.Say("denormals " + Text(int32_t{inst.denormals}));
  if (inst.precise) braces.Say("precise");
  if (inst.destOffset) braces.Say("destOffset " + Text(inst.destOffset));
  for (const auto& named : kNamedMarks)
    if (inst.Is(named.mark)) braces.Say(named.name);
  // The order of these calls is the order in the text.
  AddPayload<LiteralPayload>(inst, &braces);
  AddPayload<ComparePayload>(inst, &braces);
  AddPayload<InterfacePayload>(inst, &braces);
  AddPayload<InterpolationPayload>(inst, &braces);
  AddPayload<FetchPayload>(inst, &braces);
  AddPayload<UavPayload>(inst, &braces);
  AddPayload<MemoryPayload>(inst, &braces);
  AddPayload<LdsPayload>(inst, &braces);
  AddPayload<FencePayload>(inst, &braces);
  AddPayload<FlatPayload>(inst, &braces);
  AddPayload<GdsPayload>(inst, &braces);
  AddPayload<LanePayload>(inst, &braces);
  AddPayload<ProjectionPayload>(inst, &braces);
  AddPayload<AllocationPayload>(inst, &braces);
  AddPayload<VertexInputPayload>(inst, &braces);
  AddPayload<RegisterKeyPayload>(inst, &braces);
  return text + braces.Take();
}

std::string ToText(const Block& block) {
  std::string text = Text(&block);
  if (!block.Is(BlockKind::Simple)) text += std::string(" ") + TypeName(block.kind);
  // `before` goes in front of the first block only and `behind` needs at least one, so an empty
  // list adds nothing: two predecessors give " (B0, B2)".
  const auto list = [&text](const char* before, const sc::Vector<Block*>& blocks, const char* behind) {
    for (uint32_t i = 0; i < blocks.size(); ++i) text += (i ? ", " : before) + Text(blocks[i]);
    if (!blocks.empty()) text += behind;
  };
  list(" (", block.predecessors, ")");
  list(" -> ", block.successors, "");

  Braces braces;
  // The kind tells which of the block's pointers may be followed, so each is read only under its
  // own kind.
  switch (block.kind) {
    case BlockKind::IfHeader:
      braces.Add(*block.ifRegion);
      // A region is told by its header block, the outermost one by the lack of an entry.
      if (block.ifRegion->outer) braces.Say("outer " + Text(block.ifRegion->outer->header));
      break;
    case BlockKind::LoopHeader:
      braces.Add(*block.loop);
      if (block.loop->outer) braces.Say("outer " + Text(block.loop->outer->header));
      break;
    case BlockKind::Break:
    case BlockKind::Continue:
      braces.Say("loop " + Text(block.loop->header));
      if (block.ifDepth) braces.Say("ifs " + Text(block.ifDepth));
      break;
    case BlockKind::JumpTableHeader: {
      if (block.table->footer) braces.Say("footer " + Text(block.table->footer));
      // One entry for each offset in table order, repeated ones included, since the position in
      // the table matters.
      for (int32_t offset : block.table->offsets) braces.Say("case " + Text(offset));
      break;
    }
    case BlockKind::Call:
      braces.Say("callee " + Text(block.subroutine->entry));
      break;
    case BlockKind::SubrEntry:
      // Text accepts a null block, so a missing exit prints as "none".
      braces.Say("exit " + Text(block.subroutine->exit));
      braces.Say("function " + Text(block.subroutine->function));
      break;
    case BlockKind::InlineFuncEnd:
      braces.Say("function " + Text(block.function));
      break;
    default:
      break;
  }
  text += braces.Take() + "\n";
  for (const IRInst* inst : block.insts) text += "  " + ToText(*inst) + "\n";
  return text;
}

#ifndef NDEBUG
// Keeps the compiler and the linker's removal of unused sections from dropping the function in
// builds with assertions.
[[gnu::used, gnu::retain]] std::string ToText(const CFG& cfg);  // only debuggers call it
#endif

std::string ToText(const CFG& cfg) {
  static constexpr const char* kStages[] = {"vertex", "pixel", "geometry", "compute", "hull", "domain"};
  // The names must stay in the order of the shader types' values, which index them.
  std::string text = kStages[static_cast<int>(cfg.shaderType)];
  Braces declared;
  declared.Add(cfg.compute);
  text += declared.Take() + "\n";
  // Entries equal to a new record are skipped, but the others keep their index: "uav 2" may come
  // first.
  for (uint32_t i = 0; i < cfg.uavs.size(); ++i) {
    Braces braces;
    braces.Add(cfg.uavs[i]);
    const std::string fields = braces.Take();
    if (!fields.empty()) text += "uav " + Text(i) + fields + "\n";
  }
  for (uint32_t i = 0; i < cfg.resources.size(); ++i) {
    Braces braces;
    braces.Add(cfg.resources[i]);
    const std::string fields = braces.Take();
    if (!fields.empty()) text += "resource " + Text(i) + fields + "\n";
  }
  // Unlike the lists above, every array is written, so none of the sizes is lost.
  for (uint32_t i = 0; i < cfg.scratchSizes.size(); ++i)
    text += "scratch " + Text(i) + " " + Text(cfg.scratchSizes[i]) + "\n";
  if (cfg.inSsa) text += "ssa\n";
  for (const Block* block : cfg.blocks) text += ToText(*block);
  return text;
}

}  // namespace ilc
