// Puts the numbers of resources and samplers that a program computes into the registers that choose them.
#include "ilc/asm/addresses.h"
#include "ilc/asm/assembler.h"
#include "ilc/chip/usage.h"

namespace ilc {
namespace {

class ResourceChooser {
 public:
  explicit ResourceChooser(CFG* cfg) : cfg_(cfg) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (inst->Has<FetchPayload>() && inst->Data<FetchPayload>().indexedAccess)
          ChooseForFetch(inst);
        else if (inst->Has<UavPayload>() && inst->Data<UavPayload>().resourceInRegister)
          ChooseForUav(inst);
  }

 private:
  // The last operand is the sampler's number if the fetch reads one, and the resource's stands
  // before it; without a sampler the resource's is last. Hence the step back after the first
  // choice.
  void ChooseForFetch(IRInst* fetch) {
    if (cfg_->chip->facts.generation < Generation::Marb)
      cfg_->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip can't choose among resources");
    int input = fetch->OperationInputs();
    if (ReadsSampler(fetch)) Choose(fetch, input--, kSamplerIndex);
    IRInst* choice = Choose(fetch, input, kResourceIndex);
    const FetchPayload& how = fetch->Data<FetchPayload>();
    if (how.uavResource) FindResource(choice, how.resource, false);
  }

  // Stores take the program's number as it is. Other accesses go through a resource, whose numbers
  // may be spaced differently, so theirs is converted.
  void ChooseForUav(IRInst* access) {
    IRInst* choice = Choose(access, access->OperationInputs() + 1, kResourceIndex);
    const UavPayload& how = access->Data<UavPayload>();
    if (access->Is(Attr::UavStore)) return;
    const bool isReturned = access->op() == IrRbufLoad;
    if (isReturned && cfg_->compiler->OptFlagIsOn(sc::SCFLAG_GLOBAL_RETURN_BUFFER))
      SetConstArg(choice, 1, 0);  // all have the same one
    else
      FindResource(choice, how.uav, how.cachedResourceLoad);
  }

  // Puts a write of the index register right in front of the access and makes it the access's
  // operand, in place of the computed number. The caller may still change what is written.
  IRInst* Choose(IRInst* access, int input, int32_t number) {
    IRInst* choice = InsertScalar(access, IrSetCFIndex);
    choice->SetDest(RegCF_INDEX, number);
    choice->CopyOperand(1, access->In(input));
    choice->In(1).swizzle = ScalarSwizzle[access->In(input).swizzle[0] & 3];
    access->SetParm(input, choice);
    return choice;
  }

  // The resources through which UAVs are read stand in a row, but for some. `first` is the one to whose
  // number the program adds.
  void FindResource(IRInst* choice, int32_t first, bool isCached) {
    // The neighbour gives the row's step. The divisor is 1 or -1, so nothing is rounded. Should
    // the neighbour itself stand outside the row, the result stays right, but more UAVs need a
    // selection below.
    const auto resourceOf = [&](int32_t uav) { return ResourceOfUav(cfg_, uav, isCached); };
    const int32_t other = first == 0 ? 1 : first - 1;
    const int32_t distance = (resourceOf(other) - resourceOf(first)) / (other - first);
    IRInst* number = choice->GetParm(1);
    uint8_t channel = choice->In(1).swizzle[0];
    const auto compute = [&](Op op, int32_t last) {
      IRInst* inst = InsertScalar(choice, op);
      inst->CopyOperand(1, choice->In(1));
      inst->SetParm(1, number);
      inst->In(1).swizzle = ScalarSwizzle[channel];
      SetConstArg(inst, 2, last);
      return inst;
    };
    // Null means that the program's number serves unchanged, as with a step of 1.
    IRInst* result = distance == 1 ? nullptr : compute(IrMulLowInt, distance);
    for (int32_t uav = 0; uav < kUavs; ++uav) {
      const int32_t index = uav - first, resource = resourceOf(uav) - resourceOf(first);
      const bool isDeclared = cfg_->uavs.Get(uav).kind != uav_info::NotDeclared;
      // Only declared UAVs off the row cost instructions. `first` is never among them, as both of
      // its distances are 0.
      if (!isDeclared || resource == index * distance) continue;
      IRInst* isOther = compute(IrSetNEInt, index);
      // Takes the constant where the comparison gave 0, that is, where the number equals this
      // index, and else the result so far. With `first` 1 and resources 10, 11, 12 and 20 for UAVs
      // 0 to 3, the step is 1, and only the number 2 is replaced, by 9.
      IRInst* chosen = InsertScalar(choice, IrCndEInt);
      chosen->SetParm(1, isOther);
      chosen->In(1).swizzle = ScalarSwizzle[0];
      SetConstArg(chosen, 2, resource);
      chosen->SetParm(3, result ? result : number);
      chosen->In(3).swizzle = ScalarSwizzle[result ? 0 : channel];
      result = chosen;
    }
    if (!result) return;
    // Only now, because each comparison above copies its operand from the choice and has to see
    // the program's own number.
    choice->SetParm(1, result);
    choice->In(1).swizzle = ScalarSwizzle[0];
    choice->In(1).negate = choice->In(1).absolute = false;
  }

  static constexpr int32_t kUavs = 12;
  CFG* const cfg_;
};

}  // namespace

void ChooseResources(CFG* cfg) { ResourceChooser(cfg).Run(); }

}  // namespace ilc
