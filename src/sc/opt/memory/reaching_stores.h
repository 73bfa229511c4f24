#pragma once
#include "sc/ir/cfg.h"
#include "sc/opt/memory/memory_location.h"

namespace sc {

struct RefineMemoryGroupState;
struct RefineMemoryPath;

// A definition of memory. There is one for each token, and where a load's path back leads through a phi of
// tokens, one more for that phi and the load's location alone: a child phi.
struct RefineMemoryData {
  enum class Kind : uint8_t { Generic, Store, ChildPhi };

  RefineMemoryData(Arena* arena, SCOperand* token) : token(token), defs(arena), phiRefined(arena) {}

  SCInst* inst() const { return token->Def(); }
  // Whether it holds exactly these bytes, rather than somehow touching them.
  bool Defines(const MemoryLocation& bytes) const { return kind != Kind::Generic && location == bytes; }
  // The definition that it stands for: another one if it is a child phi that merges only one.
  RefineMemoryData* FindDefParent();

  SCOperand* const token;
  Kind kind = Kind::Generic;
  MemoryLocation location;  // unless generic

  // Of stores.
  RefineMemoryGroupState* group = nullptr;
  uint32_t place = 0;        // in the group, from 1 on
  bool overwritten = false;  // before any load but those that are tied to it exactly could see it

  // Of phis.
  Vector<RefineMemoryData*> defs;        // a child's, by predecessor
  Vector<RefineMemoryData*> phiRefined;  // the children
  RefineMemoryData* same = nullptr;      // see FindDefParent

  uint32_t id = 0;                   // its place among all definitions
  RefineMemoryPath* path = nullptr;  // back from here, once all blocks have been seen
};

struct PreciseLoad {
  SCInst* inst;
  uint32_t tokenSrc;
  MemoryLocation location;
  RefineMemoryData* def;
};

// Which definition reaches each precise load of one kind of memory. It takes a graph with regions whose
// accesses are still chained one to the other, and changes nothing. Everything lies in the pass arena.
class ReachingStores {
 public:
  ReachingStores(SCCFG* cfg, SCRegType memory);

  RefineMemoryData* DataOf(SCOperand* token);

  Vector<PreciseLoad> loads;
  Vector<RefineMemoryData*> all;       // by id
  Vector<RefineMemoryData*> written;   // those of instructions, in the layout's order
  Vector<RefineMemoryData*> children;  // those that merge several definitions
  Vector<RefineMemoryData*> exposed;   // somebody may read any byte of these states

 private:
  // A byte of a group of stores, or a location of a phi.
  struct Key {
    const void* owner;
    MemoryLocation location;

    static uint32_t Hash(const Key& key) {
      return SimpleHash(key.owner) ^ SimpleHash(key.location.base) ^ HashInt32(key.location.offset);
    }
    static bool Equal(const Key& a, const Key& b) { return a.owner == b.owner && a.location == b.location; }
  };

  RefineMemoryData* NewRefineMemoryData(SCOperand* token);
  void ProcessInst(SCInst* inst);
  void AddLoad(SCInst* inst, uint32_t tokenSrc, const MemoryLocation& location);
  void AddStore(RefineMemoryData* store, RefineMemoryData* before, const MemoryLocation& location);
  void Expose(RefineMemoryData* state);

  RefineMemoryData* FindDef(RefineMemoryData* state, const MemoryLocation& location);
  RefineMemoryData* FindFixedDef(const RefineMemoryGroupState* group, const MemoryLocation& location) const;
  RefineMemoryData* FindOrCreateChild(RefineMemoryData* phi, const MemoryLocation& location);

  void FindPaths();
  RefineMemoryPath* MakePath(RefineMemoryData* state);
  RefineMemoryData* FindCommonState(const SCInst* join, RefineMemoryPath& path);
  void CloseLoop(RefineMemoryData* header);

  void CompleteChildren();
  void SimplifyChildren();

  Arena* const arena_;
  const SCRegType memory_;
  InternalAssociatedList<const SCOperand*, RefineMemoryData*> byToken_;
  InternalAssociatedList<Key, RefineMemoryData*, Key> byLocation_;
  uint64_t stepsLeft_ = 0;
};

}  // namespace sc
