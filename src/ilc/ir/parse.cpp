// Reads the IR's text. Lines are taken twice: the first time for the blocks and instructions that there are,
// the second time for what stands in them, as both may name what comes later.
#include "ilc/ir/parse.h"

#include <cctype>
#include <cstdlib>
#include <map>
#include <vector>

#include "ilc/ir/fields.h"

namespace ilc {
namespace {

struct ParseError {
  std::string what;
};
[[noreturn]] void Fail(const std::string& what) { throw ParseError{what}; }

// Walks through one line.
class Cursor {
 public:
  explicit Cursor(std::string_view text) : text_(text) { Skip(); }

  bool AtEnd() const { return at_ == text_.size(); }
  char Peek() const { return AtEnd() ? '\0' : text_[at_]; }
  size_t position() const { return at_; }
  void GoTo(size_t position) { at_ = position; }

  bool Take(std::string_view token) {
    if (text_.substr(at_, token.size()) != token) return false;
    at_ += token.size();
    Skip();
    return true;
  }
  void Expect(std::string_view token) {
    if (!Take(token))
      Fail("'" + std::string(token) + "' expected at '" + std::string(text_.substr(at_)) + "'");
  }
  bool TakeWord(std::string_view word) {
    const size_t start = at_;
    if (Word() == word) return true;
    at_ = start;
    return false;
  }
  // Letters, digits, '_' and what comparisons consist of.
  std::string_view Word() {
    const size_t start = at_;
    while (!AtEnd() && (std::isalnum(static_cast<unsigned char>(Peek())) || Peek() == '_')) ++at_;
    while (at_ == start && !AtEnd() && std::string_view("=!<>").find(Peek()) != std::string_view::npos) {
      while (!AtEnd() && std::string_view("=!<>").find(Peek()) != std::string_view::npos) ++at_;
      break;
    }
    const std::string_view word = text_.substr(start, at_ - start);
    Skip();
    return word;
  }
  int64_t Number() {
    const std::string rest(text_.substr(at_, 40));
    char* end;
    const int64_t value = std::strtoll(rest.c_str(), &end, 0);
    if (end == rest.c_str()) Fail("a number expected at '" + rest + "'");
    at_ += static_cast<size_t>(end - rest.c_str());
    Skip();
    return value;
  }
  double Float() {
    const std::string rest(text_.substr(at_, 60));
    char* end;
    const double value = std::strtod(rest.c_str(), &end);
    at_ += static_cast<size_t>(end - rest.c_str());
    Skip();
    return value;
  }

 private:
  void Skip() {
    while (!AtEnd() && std::isspace(static_cast<unsigned char>(Peek()))) ++at_;
  }
  std::string_view text_;
  size_t at_ = 0;
};

RegType RegTypeByName(std::string_view name) {
  static constexpr const char* kNames[] = {
#define REG_TYPE(number, name, flags, kind) #name,
#include "ilc/ir/reg_types.def"
#undef REG_TYPE
  };
  for (int i = 0; i < kRegTypeCount; ++i)
    if (name == std::string_view(kNames[i]).substr(3)) return static_cast<RegType>(i);
  if (name == "None") return RegNone;
  Fail("no register type '" + std::string(name) + "'");
}

SwizzleOrMaskInfo ParseSwizzle(Cursor& line) {
  const std::string_view word = line.Word();
  if (word.size() != 4) Fail("a swizzle has four letters, not '" + std::string(word) + "'");
  SwizzleOrMaskInfo swizzle;
  for (int i = 0; i < 4; ++i) {
    const size_t selector = std::string_view(kSwizzleLetters).find(word[i]);
    if (selector == std::string_view::npos) Fail("no channel '" + std::string(word) + "'");
    swizzle[i] = static_cast<uint8_t>(selector);
  }
  return swizzle;
}
SwizzleOrMaskInfo ParseMask(Cursor& line) {
  const SwizzleOrMaskInfo letters = ParseSwizzle(line);
  SwizzleOrMaskInfo mask;
  for (int i = 0; i < 4; ++i) {
    if (letters[i] < 4 && letters[i] != i) Fail("a mask's channels stand in their places");
    mask[i] = letters[i] < 4 ? kWritten : static_cast<uint8_t>(letters[i] - kAny + kMasked);
  }
  return mask;
}

Konst ParseKonst(Cursor& line) {
  if (line.TakeWord("none")) return {};
  if (line.Take("name")) {
    const int64_t code = line.Number();
    line.Expect(":");
    return Konst::OfName(static_cast<uint16_t>(code), static_cast<uint16_t>(line.Number()));
  }
  if (line.Take("f0x")) {
    const std::string digits(line.Word());
    return {Konst::Float, static_cast<uint32_t>(std::strtoul(digits.c_str(), nullptr, 16))};
  }
  const size_t start = line.position();
  const int64_t integer = line.Number();
  if (line.Take("i")) return {Konst::Integer, static_cast<uint32_t>(integer)};
  line.GoTo(start);
  return Konst::OfFloat(static_cast<float>(line.Float()));
}

class Parser {
 public:
  Parser(std::string_view text, CFG* cfg) : cfg_(cfg) {
    while (!text.empty()) {
      const size_t end = std::min(text.find('\n'), text.size());
      std::string_view line = text.substr(0, end);
      line = line.substr(0, line.find("//"));
      lines_.push_back(line);
      text.remove_prefix(std::min(end + 1, text.size()));
    }
  }

  std::string Run() {
    try {
      Pass(true);
      for (const BlockLine& line : order_) MakeEdges(line.block, line.number, line.position);
      Pass(false);
      Finish();
      return "";
    } catch (const ParseError& error) {
      return "line " + std::to_string(number_) + ": " + error.what;
    }
  }

 private:
  struct BlockLine {
    Block* block;
    size_t number;
    size_t position;  // behind the kind
  };

  void Pass(bool first) {
    Block* block = nullptr;
    for (number_ = 1; number_ <= lines_.size(); ++number_) {
      Cursor line(lines_[number_ - 1]);
      if (line.AtEnd()) continue;
      if (line.Peek() == 'B' && IsBlockLine(line)) {
        block = first ? NewBlock(line) : BlockFields(line);
      } else if (!block) {
        if (first) Declaration(line);
      } else if (first) {
        block->Append(NewInst(line));
      } else {
        Inputs(line);
      }
    }
  }

  static bool IsBlockLine(Cursor line) {
    const std::string_view word = line.Word();
    return word.size() > 1 && std::isdigit(static_cast<unsigned char>(word[1]));
  }

  void Declaration(Cursor& line) {
    static constexpr const char* kStages[] = {"vertex", "pixel", "geometry", "compute", "hull", "domain"};
    if (line.TakeWord("ssa")) {
      cfg_->inSsa = true;
    } else if (line.TakeWord("uav")) {
      Record(line, &cfg_->uavs[line.Number() & 0xFFF]);
    } else if (line.TakeWord("resource")) {
      Record(line, &cfg_->resources[line.Number() & 0xFFF]);
    } else if (line.TakeWord("scratch")) {
      const auto number = static_cast<uint32_t>(line.Number() & 0xFFF);
      cfg_->scratchSizes[number] = static_cast<int32_t>(line.Number());
    } else {
      for (int i = 0; i < 6; ++i) {
        if (!line.TakeWord(kStages[i])) continue;
        cfg_->shaderType = static_cast<ShaderType>(i);
        return Record(line, &cfg_->compute);
      }
      Fail("a stage or declaration expected");
    }
  }

  // ---- blocks ----

  Block* NewBlock(Cursor& line) {
    const int number = BlockNumber(line);
    if (blocks_.count(number)) Fail("a second block B" + std::to_string(number));
    BlockKind kind = BlockKind::Simple;
    for (int i = 1; i <= static_cast<int>(BlockKind::Mirror); ++i)
      if (line.TakeWord(TypeName(static_cast<BlockKind>(i)))) kind = static_cast<BlockKind>(i);
    // The graph has its entry and exit already.
    Block* block = kind == BlockKind::Entry  ? cfg_->entry
                   : kind == BlockKind::Exit ? cfg_->exit
                                             : cfg_->NewBlock(kind);
    if (kind == BlockKind::Exit) {
      cfg_->Remove(block);
      block->removed = false;
    }
    if (kind != BlockKind::Entry) cfg_->Append(block);
    MakeRegion(block);
    order_.push_back({block, number_, line.position()});
    return blocks_[number] = block;
  }

  void MakeRegion(Block* block) {
    sc::Arena* arena = cfg_->arena;
    if (block->IsIfHeader()) (block->ifRegion = arena->New<IfRegion>())->header = block;
    if (block->IsLoopHeader()) (block->loop = arena->New<LoopRegion>())->header = block;
    if (block->Is(BlockKind::JumpTableHeader)) (block->table = arena->New<JumpTable>(arena))->header = block;
    if (block->IsSubrEntry()) {
      block->subroutine = arena->New<Subroutine>(arena);
      block->subroutine->entry = block;
      block->subroutine->index = static_cast<int32_t>(cfg_->subroutines.size());
      cfg_->subroutines.push_back(block->subroutine);
    }
  }

  static int BlockNumber(Cursor& line) {
    line.Expect("B");
    return static_cast<int>(line.Number());
  }
  Block* BlockRef(Cursor& line) {
    if (line.TakeWord("none")) return nullptr;
    const auto found = blocks_.find(BlockNumber(line));
    if (found == blocks_.end()) Fail("no such block");
    return found->second;
  }

  // Predecessors stand in parentheses, successors behind the arrow.
  void MakeEdges(Block* block, size_t number, size_t position) {
    number_ = number;
    Cursor line(lines_[number - 1]);
    line.GoTo(position);
    if (line.Take("(")) {
      do block->predecessors.push_back(BlockRef(line));
      while (line.Take(","));
      line.Expect(")");
    }
    if (line.Take("->")) {
      do block->successors.push_back(BlockRef(line));
      while (line.Take(","));
    }
  }

  Block* BlockFields(Cursor& line) {
    Block* block = BlockRef(line);
    const size_t brace = lines_[number_ - 1].find('{');
    if (brace == std::string_view::npos) return block;
    line.GoTo(brace);
    switch (block->kind) {
      case BlockKind::IfHeader:
        Record(line, block->ifRegion, "outer",
               [&] { block->ifRegion->outer = RegionOf(BlockRef(line), BlockKind::IfHeader)->ifRegion; });
        break;
      case BlockKind::LoopHeader:
        Record(line, block->loop, "outer",
               [&] { block->loop->outer = RegionOf(BlockRef(line), BlockKind::LoopHeader)->loop; });
        break;
      default:
        Fields(line, [&](std::string_view name) {
          if (name == "loop" && block->HasLoop()) {
            block->loop = RegionOf(BlockRef(line), BlockKind::LoopHeader)->loop;
          } else if (name == "ifs") {
            block->ifDepth = static_cast<int32_t>(line.Number());
          } else if (name == "footer" && block->Is(BlockKind::JumpTableHeader)) {
            block->table->footer = BlockRef(line);
          } else if (name == "case" && block->Is(BlockKind::JumpTableHeader)) {
            block->table->offsets.push_back(static_cast<int32_t>(line.Number()));
          } else if (name == "callee" && block->IsCall()) {
            block->subroutine = RegionOf(BlockRef(line), BlockKind::SubrEntry)->subroutine;
            block->subroutine->callers.push_back(block);
          } else if (name == "exit" && block->IsSubrEntry()) {
            block->subroutine->exit = BlockRef(line);
          } else if (name == "function" && block->IsSubrEntry()) {
            block->subroutine->function = static_cast<int32_t>(line.Number());
          } else if (name == "function" && block->Is(BlockKind::InlineFuncEnd)) {
            block->function = static_cast<int32_t>(line.Number());
          } else {
            return false;
          }
          return true;
        });
    }
    return block;
  }

  static Block* RegionOf(Block* header, BlockKind kind) {
    if (!header || !header->Is(kind)) Fail("not the header of such a region");
    return header;
  }

  // What follows from the rest.
  void Finish() {
    number_ = 0;
    for (Block* block : cfg_->blocks) {
      for (Block* successor : block->successors)
        if (successor && !successor->predecessors.Contains(block)) successor->predecessors.push_back(block);
      if (block->IsIfHeader()) {
        IfRegion* region = block->ifRegion;
        region->condition = block->insts.Last();
        if (!region->thenBlock && !block->successors.empty()) region->thenBlock = block->successors[0];
        if (!region->elseBlock && block->successors.size() > 1) region->elseBlock = block->successors[1];
        if (region->footer) region->footer->ifRegion = region;
      }
      if (block->IsLoopHeader()) {
        block->loop->start = block->insts.Last();
        if (block->loop->footer) block->loop->footer->loop = block->loop;
        if (block->loop->postFooter) block->loop->postFooter->loop = block->loop;
      }
      if (block->Is(BlockKind::JumpTableHeader)) {
        block->table->inst = block->insts.Last();
        if (block->table->footer) block->table->footer->table = block->table;
      }
      if (block->Is(BlockKind::SyncBarrier)) block->barrier = block->insts.Last();
      if (block->IsSubrEntry() && block->subroutine->exit)
        block->subroutine->exit->subroutine = block->subroutine;
    }
    for (Block* block : cfg_->blocks) {
      const auto& waysTo = block->IsSubrEntry() ? block->subroutine->callers : block->predecessors;
      for (const IRInst* phi = block->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
        if (phi->NumInputs() != static_cast<int>(waysTo.size()))
          Fail("a phi of B" + std::to_string(block->id) + " hasn't an input for each predecessor");
    }
  }

  // ---- instructions ----

  VRegInfo* Register(Cursor& line, RegType* type = nullptr, int32_t* number = nullptr) {
    const RegType named = RegTypeByName(line.Word());
    line.Expect("[");
    const auto first = static_cast<int32_t>(line.Number());
    const int32_t sub = line.Take(",") ? static_cast<int32_t>(line.Number()) : 0;
    line.Expect("]");
    if (type) {
      *type = named;
      *number = first;
      return nullptr;
    }
    return cfg_->registers.FindOrCreate(named, first, sub);
  }

  // Up to the operation.
  IRInst* NewInst(Cursor& line) {
    int name = -1;
    RegType type = RegNone;
    int32_t number = 0;
    VRegInfo* reg = nullptr;
    SwizzleOrMaskInfo mask = kWriteAll;
    if (lines_[number_ - 1].find(" = ") != std::string_view::npos) {
      if (line.Take("%")) {
        name = static_cast<int>(line.Number());
        if (line.Take(":"))
          Register(line, &type, &number);
        else if (line.Peek() != '.' && line.Peek() != '=')
          reg = Register(line);
      } else {
        reg = Register(line);
      }
      if (line.Take(".")) mask = ParseMask(line);
      line.Expect("=");
    }
    const std::string op(line.Word());
    const Op found = OpByName(op.c_str());
    if (found == IrNone) Fail("no operation '" + op + "'");
    IRInst* inst = NewIRInst(found, cfg_);
    inst->mask = mask;
    if (reg) {
      inst->SetDest(reg);
    } else if (type != RegNone) {
      inst->SetDest(type, number);
    } else if (name >= 0) {
      inst->SetDest(RegR, inst->id);
    }
    if (name >= 0 && !insts_.emplace(name, inst).second) Fail("a second %" + std::to_string(name));
    byLine_[number_] = {inst, line.position()};
    return inst;
  }

  void Inputs(Cursor& line) {
    const auto [inst, position] = byLine_.at(number_);
    line.GoTo(position);
    inst->TruncateInputs(0);
    if (!line.AtEnd() && line.Peek() != '{') {
      do {
        const bool keep = line.TakeWord("keep");
        const int i = inst->AddInput();
        if (keep) inst->Mark(InstPartialWrite);
        Input(line, inst, i);
      } while (line.Take(","));
    }
    if (line.Peek() == '{') InstFields(line, inst);
    if (!line.AtEnd()) Fail("too much behind the instruction");
  }

  void Input(Cursor& line, IRInst* inst, int i) {
    // A sign in front of a number belongs to the number.
    const size_t start = line.position();
    const bool negate = line.Take("-");
    if (negate && std::isdigit(static_cast<unsigned char>(line.Peek()))) {
      line.GoTo(start);
      return SetConstArg(inst, i, ParseKonst(line));
    }
    const bool absolute = line.Take("|");
    if (line.Take("(")) {
      Konst values[4];
      for (int k = 0; k < 4; ++k) {
        if (k) line.Expect(",");
        values[k] = ParseKonst(line);
      }
      line.Expect(")");
      SetConstArg(inst, i, values);
    } else if (std::isdigit(static_cast<unsigned char>(line.Peek()))) {
      SetConstArg(inst, i, ParseKonst(line));
    } else if (line.Take("%")) {
      const auto found = insts_.find(static_cast<int>(line.Number()));
      if (found == insts_.end()) Fail("nothing has that name");
      inst->SetParm(i, found->second);
    } else if (!line.TakeWord("none")) {
      inst->SetRegister(i, Register(line));
    }
    if (line.Take(".")) inst->In(i).swizzle = ParseSwizzle(line);
    if (absolute) line.Expect("|");
    inst->In(i).negate = negate;
    inst->In(i).absolute = absolute;
  }

  void InstFields(Cursor& line, IRInst* inst) {
    Fields(line, [&](std::string_view name) {
      if (name == "clamp") return inst->clamp = true;
      if (name == "precise") return inst->precise = true;
      for (const auto& named : kNamedMarks)
        if (name == named.name) return inst->Mark(named.mark), true;
      if (name == "shift") return inst->shift = static_cast<int8_t>(line.Number()), true;
      if (name == "rounding") return inst->rounding = static_cast<uint8_t>(line.Number()), true;
      if (name == "denormals") return inst->denormals = static_cast<uint8_t>(line.Number()), true;
      if (name == "destOffset") return inst->destOffset = static_cast<int32_t>(line.Number()), true;
      return Payload<LiteralPayload>(line, inst, name) || Payload<ComparePayload>(line, inst, name) ||
             Payload<InterfacePayload>(line, inst, name) || Payload<InterpolationPayload>(line, inst, name) ||
             Payload<FetchPayload>(line, inst, name) || Payload<UavPayload>(line, inst, name) ||
             Payload<MemoryPayload>(line, inst, name) || Payload<LdsPayload>(line, inst, name) ||
             Payload<FencePayload>(line, inst, name) || Payload<FlatPayload>(line, inst, name) ||
             Payload<GdsPayload>(line, inst, name) || Payload<LanePayload>(line, inst, name) ||
             Payload<ProjectionPayload>(line, inst, name) || Payload<AllocationPayload>(line, inst, name) ||
             Payload<VertexInputPayload>(line, inst, name) || Payload<RegisterKeyPayload>(line, inst, name);
    });
  }
  template <class T>
  bool Payload(Cursor& line, IRInst* inst, std::string_view name) {
    return inst->Has<T>() && SetField(line, &inst->Data<T>(), name);
  }

  // ---- records ----

  // Braces with names, and values behind most of them.
  template <class Handler>
  void Fields(Cursor& line, Handler&& handler) {
    if (!line.Take("{")) return;
    do {
      const std::string name(line.Word());
      if (!handler(std::string_view(name))) Fail("no field '" + name + "'");
    } while (line.Take(","));
    line.Expect("}");
  }
  template <class T>
  void Record(Cursor& line, T* record) {
    Fields(line, [&](std::string_view name) { return SetField(line, record, name); });
  }
  template <class T, class Handler>
  void Record(Cursor& line, T* record, std::string_view other, Handler&& handler) {
    Fields(line, [&](std::string_view name) {
      if (name != other) return SetField(line, record, name);
      handler();
      return true;
    });
  }
  template <class T>
  bool SetField(Cursor& line, T* record, std::string_view name) {
    bool found = false;
    VisitFields(*record, [&](const char* field, auto& member) {
      if (found || name != field) return;
      found = true;
      Read(line, &member);
    });
    return found;
  }

  void Read(Cursor& line, bool* member) { *member = !line.TakeWord("off"); }
  template <class T, std::enable_if_t<std::is_integral_v<T>>* = nullptr>
  void Read(Cursor& line, T* member) {
    *member = static_cast<T>(line.Number());
  }
  void Read(Cursor& line, CoordMode* member) { *member = static_cast<CoordMode>(line.Number()); }
  void Read(Cursor& line, uav_info::Kind* member) {
    *member = static_cast<uav_info::Kind>(line.Number() & 3);
  }
  void Read(Cursor& line, RelOp* member) {
    const std::string_view word = line.Word();
    for (int i = 0; i < RelNone; ++i)
      if (word == RelOpStr(i)) return void(*member = static_cast<RelOp>(i));
    if (word != "none") Fail("no relation '" + std::string(word) + "'");
    *member = RelNone;
  }
  void Read(Cursor& line, RegType* member) { *member = RegTypeByName(line.Word()); }
  void Read(Cursor& line, SwizzleOrMaskInfo* member) { *member = ParseSwizzle(line); }
  void Read(Cursor& line, Konst* member) { *member = ParseKonst(line); }
  void Read(Cursor& line, Block** member) { *member = BlockRef(line); }
  void Read(Cursor& line, ComponentSemantic* member) {
    line.Expect("(");
    member->usage = static_cast<uint8_t>(line.Number());
    line.Expect(",");
    member->usageIndex = static_cast<uint16_t>(line.Number());
    line.Expect(",");
    member->absent = static_cast<uint8_t>(line.Number());
    line.Expect(")");
  }
  template <class T, int N>
  void Read(Cursor& line, T (*member)[N]) {
    line.Expect("(");
    for (int i = 0; i < N; ++i) {
      if (i) line.Expect(",");
      Read(line, &(*member)[i]);
    }
    line.Expect(")");
  }

  CFG* cfg_;
  std::vector<std::string_view> lines_;
  size_t number_ = 0;
  std::map<int, Block*> blocks_;
  std::vector<BlockLine> order_;
  std::map<int, IRInst*> insts_;
  std::map<size_t, std::pair<IRInst*, size_t>> byLine_;
};

}  // namespace

std::string ParseIR(std::string_view text, CFG* cfg) { return Parser(text, cfg).Run(); }

}  // namespace ilc
