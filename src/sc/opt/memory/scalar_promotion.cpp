// Moves private variables into registers. The stores and child phis of a location that reach common loads
// form a web, which is promoted as a whole: stores and loads become copies, child phis become phis of
// registers, and what a loop finds in memory at its start is loaded once before it.
#include "sc/opt/memory/scalar_promotion.h"

#include "sc/ir/builder.h"
#include "sc/ir/shader_info.h"
#include "sc/opt/induction_vars.h"

namespace sc {
namespace {

using Data = RefineMemoryData;
using Kind = Data::Kind;

constexpr uint32_t kDataSrc = 1;  // of a store

// The last source that is a state of private memory.
SCOperand* ScratchTokenOf(const SCInst* inst) {
  SCOperand* token = nullptr;
  for (const SCInst::src_desc& source : inst->Srcs())
    if (source.operand->kind == SCMEM_SCRATCH) token = source.operand;
  return token;
}

SCInst* Locate(SCInst* inst, const SCInst* like) {
  inst->location = like->location;
  return inst;
}

class ScalarPromotion {
 public:
  ScalarPromotion(SCCFG* cfg, ReachingStores& stores)
      : cfg_(cfg),
        stores_(stores),
        b_(cfg->compiler),
        notes_(&cfg->compiler->passArena),
        scratchWords_(cfg->compiler->shaderInfo ? cfg->compiler->shaderInfo->GetTotalScratchSize() : 0) {
    notes_.Assign(stores.all.size(), {});
  }

  bool Run() {
    FindVisibleStores();
    BuildWebs();
    JudgeWebs();
    ScalarPromote();
    RemoveUnreadStores();
    return changed_;
  }

 private:
  struct Notes {
    bool visible;        // to an access that doesn't ask for exactly its location
    Data* joined;        // another member of its web, nearer to the one that speaks for all
    SCOperand* value;    // the register that holds it
    SCOperand* instead;  // the state that those read who read a removed store's

    // Of the member that speaks for a web.
    const PreciseLoad* load;  // one of its loads; null: it has none
    bool refused;
  };

  Notes& NotesOf(const Data* data) { return notes_[data->id]; }

  // ---- what stays in memory ----

  // Who may read any byte of a state may see all the writes that lead to it.
  void FindVisibleStores() {
    Vector<Data*>& open = stores_.exposed;
    while (!open.empty()) {
      const Data* state = open.pop_back();
      if (std::exchange(NotesOf(state).visible, true) || !state->inst()) continue;
      for (const SCInst::src_desc& source : state->inst()->Srcs())
        if (source.operand->kind == SCMEM_SCRATCH) open.push_back(stores_.DataOf(source.operand));
    }
  }

  bool IsVisible(const Data* store) { return NotesOf(store).visible && !store->overwritten; }

  // ---- webs ----

  Data* FindSpeaker(Data* member) {
    while (Data* next = NotesOf(member).joined) {
      if (Data* further = NotesOf(next).joined) NotesOf(member).joined = further;
      member = next;
    }
    return member;
  }
  Notes& WebOf(Data* member) { return NotesOf(FindSpeaker(member)); }

  void BuildWebs() {
    for (Data* child : stores_.children)
      for (Data* def : child->defs) {
        if (!def->Defines(child->location)) continue;
        if (Data* speaker = FindSpeaker(child); speaker != FindSpeaker(def)) WebOf(def).joined = speaker;
      }
    for (const PreciseLoad& load : stores_.loads) {
      if (!load.def->Defines(load.location)) continue;
      Notes& web = WebOf(load.def);
      web.load = &load;
      web.refused |= load.location.size > 4 || !load.inst->Dst()->IsVector();
    }
  }

  // A store that has to stay holds its register for longer. That is in vain where the memory is small enough
  // to move into registers as a whole, behind their allocation.
  void JudgeWebs() {
    constexpr uint32_t kMostWordsInRegisters = 255;
    for (Data* data : stores_.written)
      if (data->kind == Kind::Store && IsVisible(data) && scratchWords_ <= kMostWordsInRegisters)
        WebOf(data).refused = true;
    for (Data* child : stores_.children)
      for (uint32_t i = 0; i < child->defs.size(); ++i)
        if (!child->defs[i]->Defines(child->location) && !CanLoadInPreheader(child, i))
          WebOf(child).refused = true;
  }

  // The load runs even if the loop's own never would, and needs the registers that those read.
  bool CanLoadInPreheader(Data* child, uint32_t edge) {
    const SCBlock* header = child->inst()->block;
    const PreciseLoad* load = WebOf(child).load;
    if (!header->IsLoopHeader() || edge != kEntryEdge || !load) return false;
    if (child->location.offset / 4 >= scratchWords_) return false;
    for (const SCInst::src_desc& source : load->inst->Srcs())
      if (source.operand->IsScalar() && !IsKnownFromStart(source.operand->Def())) return false;
    return true;
  }

  static bool IsKnownFromStart(const SCInst* def) { return def && def->block && def->block->IsFuncEntry(); }

  bool ShouldScalarPromote(Data* member) { return WebOf(member).load && !WebOf(member).refused; }

  // ---- registers in place of memory ----

  void ScalarPromote() {
    for (Data* child : stores_.children)
      if (ShouldScalarPromote(child)) AddRegisterPhi(child);
    for (Data* child : stores_.children)
      if (ShouldScalarPromote(child)) FillRegisterPhi(child);
    for (const PreciseLoad& load : stores_.loads)
      if (load.def->Defines(load.location) && ShouldScalarPromote(load.def)) ReplaceLoad(load);
  }

  void AddRegisterPhi(const Data* child) {
    NotesOf(child).value = b_.add(b_.Before(child->inst()).run(op::phi), SCREG_VTEMP, 4);
  }

  void FillRegisterPhi(Data* child) {
    SCInst* phi = NotesOf(child).value->Def();
    for (const Data* def : child->defs) {
      SCOperand* value =
          def->Defines(child->location) ? FindPromotedOperand(def) : LoadInPreheader(child, def);
      phi->SetSrcOperand(phi->NumSrcs(), value);
    }
  }

  SCOperand* FindPromotedOperand(const Data* def) {
    SCOperand*& value = NotesOf(def).value;
    SCInst* store = def->inst();
    if (!value) value = Locate(b_.Before(store).vop(op::v_mov_b32, SCSource(store, kDataSrc)), store)->Dst();
    return value;
  }

  SCOperand* LoadInPreheader(Data* child, const Data* state) {
    const PreciseLoad* model = WebOf(child).load;
    SCInst* load = model->inst->Clone(&cfg_->compiler->instArena, cfg_->compiler);
    load->SetSrcOperand(model->tokenSrc, state->token);
    MakePreheader(child->inst()->block->region->AsWhileLoop())->Append(load);
    return load->Dst();
  }

  void ReplaceLoad(const PreciseLoad& load) {
    SCInst* inst = load.inst;
    SCOperand* value = FindPromotedOperand(load.def);
    const SCOpcode extract =
        inst->Is(op::buffer_load_sbyte, op::buffer_load_sshort) ? op::v_bfe_i32 : op::v_bfe_u32;
    b_.Before(inst);
    Locate(load.location.size == 4 ? b_.into(inst->Dst(), op::v_mov_b32, value)
                                   : b_.into(inst->Dst(), extract, value, 0, 8 * load.location.size),
           inst);
    inst->RemoveAndDelete();
    changed_ = true;
  }

  // ---- stores without readers ----

  bool IsUnreadStore(Data* data) {
    const SCInst* inst = data->inst();
    if (!inst->IsStore() || cfg_->IsInRootSet(inst) || IsVisible(data)) return false;
    return !WebOf(data).load || ShouldScalarPromote(data);
  }

  SCOperand* FindLastingState(SCOperand* token) {
    SCOperand* instead = NotesOf(stores_.DataOf(token)).instead;
    return instead ? instead : token;
  }

  void RemoveUnreadStores() {
    bool removed = false;
    for (Data* data : stores_.written) {
      if (!IsUnreadStore(data)) continue;
      SCOperand* before = FindLastingState(ScratchTokenOf(data->inst()));
      NotesOf(data).instead = before;
      data->inst()->RemoveAndDelete();
      removed = true;
    }
    if (removed) UpdateUsage();
    changed_ |= removed;
  }

  void UpdateUsage() {
    for (const SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
          if (SCOperand* token = inst->GetSrcOperand(i); token->kind == SCMEM_SCRATCH)
            inst->ReplaceSrcOperand(i, FindLastingState(token));
  }

  SCCFG* const cfg_;
  ReachingStores& stores_;
  SCBuilder b_;
  Vector<Notes> notes_;  // by definition
  const uint32_t scratchWords_;
  bool changed_ = false;
};

}  // namespace

bool PromoteScratchMemory(SCCFG* cfg, ReachingStores& stores) { return ScalarPromotion(cfg, stores).Run(); }

}  // namespace sc
