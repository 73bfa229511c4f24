#pragma once
#include "sc/ir/cfg.h"
#include "sc/opt/memory/memory_location.h"

namespace sc {

struct SCRefineMemoryGroupState;

// A definition of memory. There is one for each token, and where a load's way back leads through a phi of
// tokens, one more for that phi and the load's location alone: a child phi.
struct SCRefineMemoryData {
  enum class Kind : uint8_t { Generic, Store, ChildPhi };

  SCRefineMemoryData(Arena* arena, SCOperand* token) : token(token), defs(arena), phiRefined(arena) {}

  SCInst* inst() const { return token->Def(); }
  // Whether it holds exactly these bytes, rather than somehow touching them.
  bool Defines(const SCMemoryLocation& bytes) const { return kind != Kind::Generic && location == bytes; }
  // The definition that it stands for: another one if it is a child phi that merges only one.
  SCRefineMemoryData* FindDefParent();

  SCOperand* const token;
  Kind kind = Kind::Generic;
  SCMemoryLocation location;  // unless generic

  // Of stores.
  SCRefineMemoryGroupState* group = nullptr;
  uint32_t place = 0;        // in the group, from 1 on
  bool overwritten = false;  // before any load but those that are tied to it exactly could see it

  // Of phis.
  Vector<SCRefineMemoryData*> defs;        // a child's, by predecessor
  Vector<SCRefineMemoryData*> phiRefined;  // the children
  SCRefineMemoryData* same = nullptr;      // see FindDefParent

  uint32_t id = 0;  // its place among all definitions
};

struct SCPreciseLoad {
  SCInst* inst;
  uint32_t tokenSrc;
  SCMemoryLocation location;
  SCRefineMemoryData* def;
};

// Which definition reaches each precise load of one kind of memory. It takes a graph with regions whose
// accesses are still chained one to the other, and changes nothing. Everything lies in the pass arena.
class SCReachingStores {
 public:
  SCReachingStores(SCCFG* cfg, SCRegType memory);

  SCRefineMemoryData* DataOf(SCOperand* token);

  Vector<SCPreciseLoad> loads;
  Vector<SCRefineMemoryData*> all;       // by id
  Vector<SCRefineMemoryData*> written;   // those of instructions, in the layout's order
  Vector<SCRefineMemoryData*> children;  // those that merge several definitions
  Vector<SCRefineMemoryData*> exposed;   // somebody may read any byte of these states

 private:
  // A byte of a group of stores, or a location of a phi.
  struct Key {
    const void* owner;
    SCMemoryLocation location;

    static uint32_t Hash(const Key& key) {
      return SimpleHash(key.owner) ^ SimpleHash(key.location.base) ^ HashInt32(key.location.offset);
    }
    static bool Equal(const Key& a, const Key& b) { return a.owner == b.owner && a.location == b.location; }
  };

  SCRefineMemoryData* NewRefineMemoryData(SCOperand* token);
  void ProcessInst(SCInst* inst);
  void AddLoad(SCInst* inst, uint32_t tokenSrc, const SCMemoryLocation& location);
  void AddStore(SCRefineMemoryData* store, SCRefineMemoryData* before, const SCMemoryLocation& location);
  void Expose(SCRefineMemoryData* state);

  SCRefineMemoryData* FindDef(SCRefineMemoryData* state, const SCMemoryLocation& location);
  SCRefineMemoryData* FindFixedDef(const SCRefineMemoryGroupState* group,
                                   const SCMemoryLocation& location) const;
  SCRefineMemoryData* FindOrCreateChild(SCRefineMemoryData* phi, const SCMemoryLocation& location);
  void CompleteChildren();
  void SimplifyChildren();

  Arena* const arena_;
  const SCRegType memory_;
  InternalAssociatedList<const SCOperand*, SCRefineMemoryData*> byToken_;
  InternalAssociatedList<Key, SCRefineMemoryData*, Key> byLocation_;
  uint64_t stepsLeft_ = 0;
};

}  // namespace sc
