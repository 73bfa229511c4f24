// What sets the kinds of registers apart.
#include <initializer_list>

#include "ilc/ir/cfg.h"

namespace ilc {

namespace {

// Writes instructions in SSA form at the start of the program, where all that it loads is defined already.
class EntryWriter {
 public:
  explicit EntryWriter(CFG* cfg) : cfg_(cfg) {}

  IRInst* Load(RegType type) {
    IRInst* load = NewIRInst(IrLoadTemp, cfg_);
    load->SetDest(type, 0);
    cfg_->InsertLoad(load);
    return load;
  }

  // Numbers of the client, four in each element.
  IRInst* LoadConstants(int32_t buffer, int32_t element) {
    if (buffer < 0) cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "the size of a work-group isn't known");
    IRInst* memory = NewIRInst(IrMemInit, cfg_);
    memory->SetDest(Regcb, buffer);
    cfg_->InsertLoad(memory);
    IRInst* load = Place(NewIRInst(IrCbLoad, cfg_));
    load->Data<MemoryPayload>().buffer = buffer;
    load->SetParm(1, memory);
    SetConstArg(load, 2, element);
    return load;
  }

  struct Part {
    IRInst* value;  // null: the number
    int channel = 0;
    int32_t number = 0;
    bool isNegative = false;
  };
  // One channel of a value, whose others are those of `before`.
  IRInst* Compute(Op op, int channel, Part a, Part b, IRInst* before = nullptr) {
    return Compute(op, channel, {a, b}, before);
  }
  IRInst* Compute(Op op, int channel, std::initializer_list<Part> parts, IRInst* before = nullptr) {
    IRInst* inst = Place(NewIRInst(op, cfg_));
    inst->mask = ScalarMask[channel];
    int i = 0;
    for (const Part& part : parts) {
      inst->In(++i).swizzle = ScalarSwizzle[part.channel];
      inst->In(i).negate = part.isNegative;
      part.value ? inst->SetParm(i, part.value) : SetConstArg(inst, i, part.number);
    }
    if (before) inst->SetPWInput(before);
    return inst;
  }

 private:
  IRInst* Place(IRInst* inst) {
    inst->SetDest(RegR, inst->id);
    last_ ? cfg_->entry->InsertAfter(last_, inst) : cfg_->InsertLoad(inst);
    return last_ = inst;
  }

  CFG* cfg_;
  IRInst* last_ = nullptr;
};

// The same for chips that count items and groups without dimensions.
class FlatThreadInfo {
 public:
  explicit FlatThreadInfo(CFG* cfg) : cfg_(cfg), write_(cfg) {
    ComputeInfo& compute = cfg->compute;
    if (!compute.readsOneId && !compute.readsThreeIds)
      (WantsOneId(cfg) ? compute.readsOneId : compute.readsThreeIds) = true;
  }

  IRInst* Find(RegType type) {
    const ComputeInfo& compute = cfg_->compute;
    switch (type) {
      case RegI_TIDF:
        return write_.Compute(IrMovFloat, 0, {Item()});
      case RegA_TIDF:
        return write_.Compute(IrMovFloat, 0, {ItemOfAll()});
      case RegT_BIDF:
        return write_.Compute(IrMovFloat, 0, {WorkGroup()});
      case RegI_TID:
        return Unfold(Item(), compute.groupSize, 1);
      case RegT_BID:
        return Unfold(WorkGroup(), compute.gridSize, 0);
      case RegA_TID: {
        IRInst* group = Unfold(WorkGroup(), compute.gridSize, 0);
        IRInst* item = Unfold(Item(), compute.groupSize, 1);
        IRInst* sizes = Sizes(compute.groupSize, 1);
        IRInst* id = nullptr;
        for (int dim = 0; dim < 3; ++dim) {
          IRInst* before =
              write_.Compute(IrMulLowUInt, dim, {group, dim}, {sizes, dim, compute.groupSize[dim]});
          id = write_.Compute(IrAddInt, dim, {before, dim}, {item, dim}, id);
        }
        return id;
      }
      default:
        return write_.Load(type);
    }
  }

 private:
  using Part = EntryWriter::Part;

  // One number is there sooner, but to compute the others keeps registers, and they may be spilled.
  static bool WantsOneId(const CFG* cfg) {
    constexpr int32_t kShort = 600;
    const sc::CompilerBase& compiler = *cfg->compiler;
    if (cfg->compute.flatGroupSize == 0) return false;
    if (compiler.OptFlagIsOn(sc::SCFLAG_ONE_ID)) return true;
    return cfg->numInsts < kShort && !compiler.OptFlagIsOn(sc::SCFLAG_THREE_IDS);
  }

  // The chip's numbers are an item's in x: in the group, or, if it is the only one, among the lanes of all
  // groups. The others are in y an item's among all, and in w the group's.
  Part Given(int channel) { return {write_.Load(RegI_TIDF), channel}; }
  // Each group begins with a wave of its own.
  Part Lanes() const {
    const int32_t wave = cfg_->chip->facts.wavefrontSize;
    return {nullptr, 0, (cfg_->compute.flatGroupSize + wave - 1) / wave * wave};
  }

  Part Item() {
    const Part number = Given(0);
    return cfg_->compute.readsOneId ? Part{Remainder(number, Lanes())} : number;
  }
  Part WorkGroup() { return cfg_->compute.readsOneId ? Part{Quotient(Given(0), Lanes())} : Given(3); }
  Part ItemOfAll() {
    if (!cfg_->compute.readsOneId) return Given(1);
    const int32_t size = cfg_->compute.flatGroupSize;
    if (size == Lanes().number) return Given(0);
    IRInst* before = write_.Compute(IrMulLowUInt, 0, {WorkGroup(), {nullptr, 0, size}});
    return {write_.Compute(IrAddInt, 0, {{before}, Item()})};
  }

  IRInst* Sizes(const int32_t* known, int32_t element) {
    return known[0] == 0 ? write_.LoadConstants(cfg_->buffers.groupInfo, element) : nullptr;
  }

  IRInst* Unfold(Part number, const int32_t* known, int32_t element) {
    IRInst* sizes = Sizes(known, element);
    // Dimensions behind the last one that has a size are 0.
    int last = 2;
    while (!sizes && last > 0 && known[last] <= 1) --last;
    IRInst* id = nullptr;
    Part rest = number;
    for (int dim = 0; dim < last; ++dim) {
      const Part size = {sizes, dim, known[dim]};
      if (sizes) {
        IRInst* quotient = Divide(rest, size);
        IRInst* whole = write_.Compute(IrMulLowUInt, 0, {quotient}, size);
        id = write_.Compute(IrSubInt, dim, rest, {whole}, id);
        rest = {quotient};
      } else {
        id = Remainder(rest, size, dim, id);
        rest = {Quotient(rest, size)};
      }
    }
    id = write_.Compute(IrMovFloat, last, {rest}, id);
    for (int dim = last + 1; dim < 3; ++dim) id = write_.Compute(IrMovFloat, dim, {{nullptr, 0, 0}}, id);
    return id;
  }

  // There are shorter ways to divide by a number that the program tells.
  IRInst* Quotient(Part a, Part known) {
    return write_.Compute(IrUDivPreVn, 0, {a, known, {Divide(a, known)}});
  }
  IRInst* Remainder(Part a, Part known, int channel = 0, IRInst* before = nullptr) {
    IRInst* whole = write_.Compute(IrMulLowUInt, 0, {Divide(a, known)}, known);
    IRInst* remainder = write_.Compute(IrSubInt, 0, a, {whole});
    return write_.Compute(IrUModPreVn, channel, {a, known, {remainder}}, before);
  }

  // The reciprocal is corrected by what it errs, and then the quotient by one at most.
  IRInst* Divide(Part a, Part b) {
    const auto compute = [this](Op op, std::initializer_list<Part> parts) {
      return write_.Compute(op, 0, parts);
    };
    const auto choose = [&](IRInst* test, IRInst* ifZero, IRInst* other) {
      return compute(IrCndEInt, {{test}, {ifZero}, {other}});
    };
    IRInst* reciprocal = compute(IrRecipUInt, {b});
    IRInst* low = compute(IrMulLowUInt, {{reciprocal}, b});
    IRInst* high = compute(IrMulHiUInt, {{reciprocal}, b});
    low = choose(high, compute(IrSubInt, {{nullptr, 0, 0}, {low}}), low);
    IRInst* error = compute(IrMulHiUInt, {{low}, {reciprocal}});
    reciprocal =
        choose(high, compute(IrAddInt, {{reciprocal}, {error}}), compute(IrSubInt, {{reciprocal}, {error}}));
    IRInst* quotient = compute(IrMulHiUInt, {{reciprocal}, a});
    IRInst* product = compute(IrMulLowUInt, {{quotient}, b});
    IRInst* isEnough = compute(IrSetGEUint, {a, {product}});
    IRInst* isTooSmall = compute(IrSetGEUint, {{compute(IrSubInt, {a, {product}})}, b});
    IRInst* larger = compute(IrAddInt, {{quotient}, {nullptr, 0, 1}});
    IRInst* smaller = compute(IrAddInt, {{quotient}, {nullptr, 0, -1}});
    return choose(isEnough, smaller, choose(isTooSmall, quotient, larger));
  }

  CFG* cfg_;
  EntryWriter write_;
};

// The numbers of work-items and groups. The chip supplies them for each dimension.
class ThreadInfo {
 public:
  explicit ThreadInfo(CFG* cfg) : cfg_(cfg), write_(cfg) {}

  IRInst* Find(RegType type) {
    const ComputeInfo& compute = cfg_->compute;
    switch (type) {
      case RegA_TID:
        return FindInGrid();
      case RegI_TIDF:
        return Flatten(write_.Load(RegI_TID), compute.groupSize, 1);
      case RegT_BIDF:
        return Flatten(write_.Load(RegT_BID), compute.gridSize, 0);
      case RegA_TIDF: {
        IRInst* group = Find(RegT_BIDF);
        IRInst* item = Find(RegI_TIDF);
        IRInst* size = nullptr;
        if (compute.groupSize[0] == 0) {
          size = write_.LoadConstants(cfg_->buffers.groupInfo, 1);
          size = write_.Compute(IrMulLowUInt, 3, {size, 0}, {size, 1}, size);
          size = write_.Compute(IrMulLowUInt, 3, {size, 2}, {size, 3}, size);
        }
        IRInst* before = write_.Compute(IrMulLowUInt, 0, {group}, {size, 3, compute.flatGroupSize});
        return write_.Compute(IrAddInt, 0, {before}, {item});
      }
      default:
        return write_.Load(type);
    }
  }

 private:
  IRInst* FindInGrid() {
    const int32_t* size = cfg_->compute.groupSize;
    IRInst* group = write_.Load(RegT_BID);
    IRInst* item = write_.Load(RegI_TID);
    IRInst* sizes = size[0] == 0 ? write_.LoadConstants(cfg_->buffers.groupInfo, 1) : nullptr;
    IRInst* id = nullptr;
    for (int dim = 0; dim < 3; ++dim) {
      IRInst* before = write_.Compute(IrMulLowUInt, dim, {group, dim}, {sizes, dim, size[dim]});
      id = write_.Compute(IrAddInt, dim, {before, dim}, {item, dim}, id);
    }
    return id;
  }

  // x + size.x * (y + size.y * z). Where the size is 1, the number is 0.
  IRInst* Flatten(IRInst* id, const int32_t* size, int32_t element) {
    IRInst* sizes = size[0] == 0 ? write_.LoadConstants(cfg_->buffers.groupInfo, element) : nullptr;
    IRInst* flat = nullptr;
    for (int dim = 2; dim >= 0; --dim) {
      if (!sizes && size[dim] == 1) continue;
      if (flat) flat = write_.Compute(IrMulLowUInt, 0, {flat}, {sizes, dim, size[dim]});
      flat =
          flat ? write_.Compute(IrAddInt, 0, {flat}, {id, dim}) : write_.Compute(IrMovFloat, 0, {{id, dim}});
    }
    return flat ? flat : write_.Compute(IrMovFloat, 0, {{nullptr}});
  }

  CFG* cfg_;
  EntryWriter write_;
};

// Temporaries may begin with numbers that the program chose.
IRInst* LoadDefault(CFG* cfg) {
  IRInst* load = NewIRInst(IrLoadConst, cfg);
  for (int c = 0; c < 4; ++c)
    load->Data<LiteralPayload>().value[c] = Konst::OfFloat(cfg->tempDefault[c] == 2 ? 1.0f : 0.0f);
  return load;
}

// A place in a triangle has a third coordinate, which is what the others leave of 1.
IRInst* LoadDomainLocation(CFG* cfg) {
  EntryWriter write(cfg);
  IRInst* place = write.Load(RegDOMAIN);
  IRInst* sum = write.Compute(IrAddFloat, 2, {place, 0}, {place, 1}, place);
  constexpr int32_t kOne = 0x3F800000;
  return write.Compute(IrAddFloat, 2, {sum, 2, 0, true}, {nullptr, 0, kOne}, sum);
}

IRInst* LoadImmediate(CFG* cfg, int32_t element) {
  IRInst* load = NewIRInst(IrLoadConst, cfg);
  for (int c = 0; c < 4; ++c)
    load->Data<LiteralPayload>().value[c] = {
        Konst::Integer, element < 0 ? 0
                                    : cfg->immediateBuffer.Get(4 * static_cast<uint32_t>(element) +
                                                               static_cast<uint32_t>(c))};
  return load;
}

}  // namespace

IRInst* GenerateInitializationCode(VRegInfo* reg, CFG* cfg) {
  if (reg->kind() == RegKind::ThreadOrBlockInfo) {
    const bool hasDimensions = cfg->chip->facts.generation >= Generation::Marb;
    return hasDimensions ? ThreadInfo(cfg).Find(reg->type) : FlatThreadInfo(cfg).Find(reg->type);
  }
  if (reg->kind() == RegKind::DomainLocation) return LoadDomainLocation(cfg);
  const int32_t(&defaults)[4] = cfg->tempDefault;
  IRInst* inst;
  switch (reg->kind()) {
    case RegKind::TempValue:
      inst = reg->type == RegR && (defaults[0] | defaults[1] | defaults[2] | defaults[3])
                 ? LoadDefault(cfg)
                 : NewIRInst(IrUndefined, cfg);
      inst->SetDest(reg);
      break;
    case RegKind::ImmedConstBuffer:
      inst = LoadImmediate(cfg, reg->number);
      inst->SetDest(reg);
      break;
    case RegKind::ExportSlot:
      inst = NewIRInst(IrMemInit, cfg);
      inst->SetDest(reg->type, reg->number);
      break;
    default:
      // What the chip supplies keeps its name.
      inst = NewIRInst(IrLoadTemp, cfg);
      inst->SetDest(reg->type, reg->number);
  }
  cfg->InsertLoad(inst);
  return inst;
}

}  // namespace ilc
