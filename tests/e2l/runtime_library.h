// The functions of the library that programs without OpenCL are linked with, as far as the tests need them.
#pragma once

#include <cstddef>
#include <cstdlib>

namespace runtime_library {

struct TypeInfo;
struct BaseClass {
  const TypeInfo* type;
  short offset;  // of a virtual base: where the pointer to it lies
  unsigned char flags;
};
struct TypeInfo {
  void* table;
  const char* name;
  void* id;
  const BaseClass* bases;
};
// Units that are linked have their own descriptions of one type.
inline bool isSameType(const TypeInfo* a, const TypeInfo* b) { return a == b || (a->id && a->id == b->id); }

struct TableEntry {
  short distance, index;
  const void* function;
};

constexpr int isVirtual = 1, isLast = 2, isPublic = 4;

// The different parts of the class that the object has, up to two.
struct Search {
  const TypeInfo* wanted;
  char* found = nullptr;
  bool isAmbiguous = false;

  void visit(const TypeInfo* type, char* object) {
    if (isSameType(type, wanted)) {
      isAmbiguous |= found && found != object;
      found = object;
      return;
    }
    for (const BaseClass* base = type->bases; base; base = base->flags & isLast ? nullptr : base + 1) {
      char* part = object + base->offset;
      if (base->flags & isPublic)
        visit(base->type, base->flags & isVirtual ? *reinterpret_cast<char**>(part) : part);
    }
  }
};

inline void* dynamicCast(char* place, const TableEntry* table, const TypeInfo* wanted, void*,
                         const TypeInfo*) {
  char* whole = place + table[0].distance;
  if (!wanted) return whole;
  Search search{wanted};
  search.visit(static_cast<const TypeInfo*>(table[0].function), whole);
  return search.isAmbiguous ? nullptr : search.found;
}

struct NeededDestruction {
  NeededDestruction* next;
  void* object;
  void (*destructor)(void*, int);
};
inline NeededDestruction* neededDestructions = nullptr;  // the newest first
inline void recordNeededDestruction(NeededDestruction* record) {
  record->next = neededDestructions;
  neededDestructions = record;
}
inline void destroyStaticObjects() {
  for (; neededDestructions; neededDestructions = neededDestructions->next)
    neededDestructions->destructor(neededDestructions->object, 2);
}

inline void fail() { std::abort(); }

}  // namespace runtime_library
