// Writes the IR as text.
#include "sc/ir/print.h"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <type_traits>

#include "sc/ir/inst_fields.h"
#include "sc/ir/reaching_names.h"

namespace sc {
namespace {

// ---- operands ----

std::string Hex(uint64_t value) {
  // The longest text, 0x with sixteen digits and the closing zero, takes 19 of the 24 characters.
  char text[24];
  std::snprintf(text, sizeof(text), "0x%llx", static_cast<unsigned long long>(value));
  return text;
}

// Small numbers read best as such, others as bits.
std::string IntText(uint64_t bits, uint32_t size) {
  // Sizes 4 and 2 are sign-extended from their own width, so 0xffffffff of size 4 reads -1. Other
  // sizes take all 64 bits as they are.
  int64_t value = static_cast<int64_t>(bits);
  if (size == 4) value = static_cast<int32_t>(bits);
  if (size == 2) value = static_cast<int16_t>(bits);
  // Bits above the operand's size would vanish from the short form: 0x100000001 of size 4 would
  // read 1, so it goes out in hex. Size 8 has to be ruled out first, as a shift by 64 is
  // undefined.
  const bool hasMore = size < 8 && bits >> (8 * size);
  // Both bounds are exclusive: 9999 stays decimal, 10000 becomes 0x2710.
  return value > -10000 && value < 10000 && !hasMore ? std::to_string(value) : Hex(bits);
}

// Empty when the value has no short text.
template <class Float, class Bits>
std::string FloatText(Bits bits) {
  Float value;
  std::memcpy(&value, &bits, sizeof(value));
  char buffer[32];
  // Without a format, to_chars writes the shortest digits that read back as the same value. The
  // longest double needs 24 characters, so the buffer suffices.
  char* end = std::to_chars(buffer, buffer + sizeof(buffer), value).ptr;
  const std::string text(buffer, end);
  // ImmedText falls back on IntText for infinities, NaNs and long texts. As floats, 0.33333334
  // just fits with its 10 characters and -0.33333334 doesn't.
  if (!std::isfinite(value) || text.size() > 10) return "";
  // The added ".0" keeps floats apart from integers: #1.0 of size 4 has the bits 0x3f800000, #1
  // the bits 1.
  return text.find_first_of(".e") == std::string::npos ? text + ".0" : text;
}

std::string ImmedText(const SCOperand& operand, bool asFloat) {
  const uint64_t bits = operand.Immed();
  std::string text;
  // All-zero bits skip the float form and come out as #0, whereas -0.0 has its sign bit set and
  // reads #-0.0.
  if (asFloat && bits && operand.size == 4) text = FloatText<float>(static_cast<uint32_t>(bits));
  if (asFloat && bits && operand.size == 8) text = FloatText<double>(bits);
  return "#" + (text.empty() ? IntText(bits, operand.size) : text);
}

std::string BlockName(const SCBlock* block) { return block ? "B" + std::to_string(block->id) : "none"; }

// There is one register of these kinds.
bool NeedsNoNumber(const SCOperand& operand) {
  switch (operand.kind) {
    case SCREG_UNKNOWN:
    case SCREG_EXEC:
    case SCREG_VCC:
    case SCREG_SCC:
    case SCREG_FLAT_SCRATCH:
      return operand.num == 0;
    default:
      return false;
  }
}

std::string NameText(const SCOperand& operand, bool asFloat = false) {
  if (operand.IsImmed()) return ImmedText(operand, asFloat);
  if (operand.IsLabel())
    return operand.Label() ? BlockName(operand.Label()) : "L" + std::to_string(operand.num);
  const char* name = GetOpndStr(operand.kind, false);
  if (!name) return "?";
  return NeedsNoNumber(operand) ? name : name + std::to_string(operand.num);
}

std::string SizeText(SCRegType kind, uint32_t size) {
  return size == SCOperand::UnitSize(kind) ? "" : ":" + std::to_string(size);
}

// Serves destinations and lone operands. Sources go through SourceText, since they may read only a
// part and carry modifiers.
std::string OperandText(const SCOperand& operand) {
  const std::string size = operand.IsLabel() ? "" : SizeText(operand.kind, operand.size);
  return NameText(operand) + size;
}

// For a source that reads another definition of a name than one would expect: which. Registers of the machine
// stand for themselves.
std::string DefinitionText(const SCInst& inst, uint32_t i, SCReachingNames* names) {
  const SCOperand& operand = *inst.GetSrcOperand(i);
  if (!names || (!operand.IsTemp() && !IsMemoryToken(operand.kind))) return "";
  // Asks what a reader of the text would assume here, then compares operands by address, as
  // several definitions share kind and number.
  const SCOperand* expected = names->Find(inst, i, {operand.kind, operand.num});
  const uint32_t number = names->GetNumber(operand);
  // If the second definition of uav0 reaches this place but the source reads the first, the mark
  // is '1. An operand that no instruction in the graph defines has number 0, which is marked only
  // if the name would otherwise mean some definition.
  return expected == &operand || (!expected && !number) ? "" : "'" + std::to_string(number);
}

std::string SourceText(const SCInst& inst, uint32_t i, SCReachingNames* names) {
  const SCOperand* operand = inst.GetSrcOperand(i);
  // The placeholder keeps the later sources at their positions.
  if (!operand) return "_";
  const uint32_t from = inst.GetSrcSubLoc(i);
  const uint32_t size = inst.GetSrcSize(i);
  std::string text = NameText(*operand, inst.Info().inputType == SCTYPE_FLOAT);
  const std::string definition = DefinitionText(inst, i, names);
  // The first four bytes of vt9:8 read simply as vt9, for the size read is written in place of the
  // operand's own. A part that begins further on needs brackets. An immediate needs them for any
  // differing size too, since its text depends on the operand's full size.
  if (from || (operand->IsImmed() && size != operand->size)) {
    if (operand->IsImmed()) text += SizeText(operand->kind, operand->size);
    text += definition + "[" + std::to_string(from) + ":" + std::to_string(size) + "]";
  } else {
    text += SizeText(operand->kind, size) + definition;
  }

  const SCInstVectorAlu* alu = inst.AsSCInstVectorAlu();
  if (!alu) return text;
  // The wrapping goes from the inside out: sign extension, absolute value, negation. With all
  // three a source reads -|sext(x)|.
  if (alu->GetSrcExtend(i) == SCEXTEND_SIGN) text = "sext(" + text + ")";
  if (alu->GetSrcAbsVal(i)) text = "|" + text + "|";
  return alu->GetSrcNegate(i) ? "-" + text : text;
}

// ---- instructions ----

void AddItem(std::string& list, const std::string& item) {
  if (!list.empty()) list += ", ";
  list += item;
}

// Lists the fields that differ from those of a new instruction.
template <class T>
void AddFields(const T& inst, const T& fresh, std::string& list) {
  // The visitor gets a name and a member pointer for each field, so one generic lambda serves
  // fields of differing types, and the branches are chosen at compile time.
  WalkFields(inst, [&](const char* name, auto member) {
    const auto value = inst.*member;
    using Value = std::remove_cv_t<decltype(value)>;
    if (value == fresh.*member) return;
    if constexpr (std::is_same_v<Value, bool>) {
      AddItem(list, value ? name : std::string("no ") + name);
    } else if constexpr (std::is_enum_v<Value>) {
      const char* word = NamesOf(value).Find(value);
      // An enum value without a word is written as its number.
      AddItem(list, name + (" " + (word ? word : std::to_string(value))));
    } else {
      AddItem(list, name + (" " + std::to_string(value)));
    }
  });
  // The exclusive or leaves the flags that differ in either direction: one set only here gives its
  // name, one set only in the new instruction gives "no" and the name. A flag needs an entry in
  // kInstFlagNames to show up.
  for (const SCFlagName& flag : kInstFlagNames)
    if ((inst.flags ^ fresh.flags) & flag.flag)
      AddItem(list, inst.Has(flag.flag) ? flag.name : std::string("no ") + flag.name);
}

template <class T>
void AddFieldsOf(const SCInst& inst, std::string& list) {
  // The instruction to compare with gets the same opcode, so that defaults which depend on it
  // aren't listed. SCInstVectorAlu has its own branch because its constructor also takes the
  // arena's owner; SCInstOperandTable lists nothing.
  Arena* arena = inst.arena();
  if constexpr (std::is_same_v<T, SCInstVectorAlu>)
    AddFields(static_cast<const T&>(inst), T(arena->owner(), arena, inst.Opcode(), 0), list);
  else if constexpr (!std::is_same_v<T, SCInstOperandTable>)
    AddFields(static_cast<const T&>(inst), T(arena, inst.Opcode(), 0), list);
}

std::string FieldsText(const SCInst& inst) {
  std::string list;
  // Each SC_CLASS entry of inst_classes.def becomes a case that picks the C++ type for the cast in
  // AddFieldsOf, so an entry has to name the type its instructions really have.
  switch (inst.Class()) {
#define SC_CLASS(name, fields, ...)  \
  case SCInstClass::name:            \
    AddFieldsOf<fields>(inst, list); \
    break;
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
  // The root set belongs to the graph, so an instruction that isn't linked into a block can't be
  // asked about it.
  if (inst.block && inst.IsLinked()) {
    const bool isRoot = inst.block->cfg->IsInRootSet(&inst);
    if (isRoot != IsRootByNature(inst)) AddItem(list, isRoot ? "root" : "no root");
  }
  return list.empty() ? "" : " {" + list + "}";
}

std::string InstText(const SCInst& inst, SCReachingNames* names) {
  std::string text;
  for (const SCOperand* dst : inst.Dsts()) AddItem(text, dst ? OperandText(*dst) : "_");
  if (!text.empty()) text += " = ";
  text += inst.Info().mnemonic;
  // SCCMP_F counts as having no condition and stays unsaid.
  if (inst.cond != SCCMP_F) text += std::string(".") + NamesOf(inst.cond).Find(inst.cond);
  std::string sources;
  for (uint32_t i = 0; i < inst.NumSrcs(); ++i) AddItem(sources, SourceText(inst, i, names));
  if (!sources.empty()) text += " " + sources;
  return text + FieldsText(inst);
}

// ---- blocks ----

std::string BlockNames(const Vector<SCBlock*>& blocks) {
  std::string list;
  for (const SCBlock* block : blocks) AddItem(list, BlockName(block));
  return list;
}

std::string FuncName(const FuncRegion& func) {
  if (func.isMain) return "main";
  // Counts the functions ahead in the list, main included if it is among them. Moving a function
  // therefore renames it in the text.
  int place = 0;
  for (const FuncRegion* before = func.Prev(); before; before = before->Prev()) ++place;
  return "func" + std::to_string(place);
}

std::string RegionText(CFRegion& region) {
  // The tests run in order, and whatever passes the first three is treated as a loop. Function
  // regions must not get here; RegionHeadedBy holds them back.
  if (region.IsJumpTableRegion()) return "table exit " + BlockName(region.exit);
  if (region.IsIfWithBreak()) return "break_if stay " + BlockName(region.footer);
  if (region.IsIfThenElse()) return "if exit " + BlockName(region.exit);
  const WhileLoop* loop = region.AsWhileLoop();
  std::string text = "loop footer " + BlockName(loop->footer) + " exit " + BlockName(loop->exit);
  if (loop->unrollFactor != WhileLoop::kUnrollAnyhow)
    text += ", unroll " + std::to_string(loop->unrollFactor);
  if (loop->simpleExit) text += ", simple_exit";
  return text;
}

CFRegion* RegionHeadedBy(const SCBlock& block) {
  // A block that lies in a region without heading it gives null too.
  CFRegion* region = block.region;
  return region && !region->IsFuncRegion() && region->header == &block ? region : nullptr;
}

// `regionNote` says in which region the block lies, when it isn't clear from the blocks around it.
std::string BlockText(const SCBlock& block, const std::string& regionNote, SCReachingNames* names) {
  std::string text = BlockName(&block);
  if (block.NumPreds()) text += " (" + BlockNames(block.preds) + ")";
  if (block.NumSuccs()) text += " -> " + BlockNames(block.succs);
  if (!block.seqSuccs.empty()) text += " ~> " + BlockNames(block.seqSuccs);
  std::string notes;
  if (CFRegion* region = RegionHeadedBy(block)) AddItem(notes, RegionText(*region));
  if (!regionNote.empty()) AddItem(notes, regionNote);
  if (block.calledFunc) AddItem(notes, "calls " + FuncName(*block.calledFunc));
  if (block.wholeQuad) AddItem(notes, "whole_quad");
  if (block.nonResidential) AddItem(notes, "non_residential");
  if (!notes.empty()) text += "  " + notes;
  text += "\n";
  for (const SCInst* inst : block.insts) text += "  " + InstText(*inst, names) + "\n";
  return text;
}

std::string RegionNote(const SCBlock& block, const CFRegion* around) {
  // A header's own region is the one it opens, which BlockText already describes. What matters for
  // it is where that region lies, hence the parent.
  const CFRegion* region = RegionHeadedBy(block) ? block.region->parent : block.region;
  if (region == around) return "";
  return region ? "in " + BlockName(region->header) : "in none";
}

// Functions begin with their entry and end with their exit, unless the text says otherwise.
std::string FuncText(const FuncRegion& func, const SCBlock& first) {
  // Blocks without an owner don't end the walk, so they count towards the function before them,
  // and the last of them is taken for its exit.
  const SCBlock* last = &first;
  for (const SCBlock* block = &first; block; block = block->Next()) {
    const FuncRegion* owner = block->GetOwningFunc();
    if (owner && owner != &func) break;
    last = block;
  }
  std::string text = FuncName(func);
  // For a function laid out from B4 to B7 whose exit is B6, the line reads "func1 from B4 to B6:".
  if (func.header != &first || func.exit != last)
    text += " from " + BlockName(func.header) + " to " + BlockName(func.exit);
  return text + ":\n";
}

void Dump(const std::string& text) { std::fputs(text.c_str(), stderr); }

}  // namespace

std::string ToText(const SCOperand& operand) { return OperandText(operand); }
// Which definition reaches a place can only be told from the whole graph, so a lone instruction or
// block gets no definition marks.
std::string ToText(const SCInst& inst) { return InstText(inst, nullptr); }

std::string ToText(const SCBlock& block) { return BlockText(block, "", nullptr); }

std::string ToText(const SCCFG& cfg) {
  std::string text;
  SCRegionNesting nesting;
  SCReachingNames names(cfg);
  const FuncRegion* func = nullptr;
  for (SCBlock* block : cfg.blocks) {
    FuncRegion* owner = block->GetOwningFunc();
    // A block without an owner stays under the heading of the function before it.
    if (owner && owner != func) {
      text += FuncText(*owner, *block);
      nesting.Restart(owner);
      func = owner;
    }
    // Enter gives the region in which the text so far would place the block, and RegionNote speaks
    // up only where the block's own differs. Restart has to come first when a new function begins,
    // and Leave once the block is done.
    const CFRegion* around = nesting.Enter(RegionHeadedBy(*block));
    text += BlockText(*block, RegionNote(*block, around), &names);
    nesting.Leave(block);
  }
  return text;
}

// Only debuggers call these, so debug builds have to keep them.
#ifndef NDEBUG
#define FOR_DEBUGGERS [[gnu::used, gnu::retain]]
#else
#define FOR_DEBUGGERS
#endif
// InstText ends without a line break, unlike the text of blocks. The qualified name is needed
// because the member Dump hides the free function.
FOR_DEBUGGERS void SCInst::Dump() const { sc::Dump(ToText(*this) + "\n"); }
FOR_DEBUGGERS void SCBlock::Dump() const { sc::Dump(ToText(*this)); }
FOR_DEBUGGERS void SCCFG::Dump() const { sc::Dump(ToText(*this)); }

}  // namespace sc
