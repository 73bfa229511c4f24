// The library's part that throws, as far as the tests need it. What it reads is made by lower/exceptions.cpp.
#pragma once

#include <csetjmp>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "runtime_library.h"

namespace runtime_library {

// Ends each chain of regions; as the current region it says that nothing waits for destruction.
constexpr unsigned short noRegion = 0xffff;
enum RegionFlag { isConditional = 2, freesStorage = 4, isArray = 8, isBasePart = 0x40 };
// One thing to destroy when a function is left by an exception. `next` is the index of the region
// to destroy after it. `handle` picks an entry of the function's `objects`, or of its `arrays` for
// an array. Some regions need a further handle and find it in the `Region` that directly follows
// them in memory.
struct Region {
  void* destructor;
  unsigned short handle, next;
  unsigned char flags;
};
struct GuardedArray {
  unsigned short handle;
  std::size_t elementSize;
  long count;  // negative: a variable has it
};

// The values are bits that combine: 3 is a pointer to const. The last one marks the end of a list,
// which therefore needs no count.
enum TypeShape {
  isPointer = 1,
  toConst = 2,
  toVolatile = 4,
  isReference = 8,
  catchesAll = 0x10,
  isLastType = 0x20
};
// One handler, or one type that an exception specification allows. Lists of these end with the
// element that has `isLastType`; a null list has no elements.
struct CaughtType {
  const TypeInfo* type;
  unsigned char shape;
  const unsigned char* pointerShapes;
};

enum EntryKind : unsigned char { functionEntry = 1, specificationEntry = 2, tryEntry = 5 };
// A stack in linked form, newest first, of the functions, specifications and `try` blocks that are
// being run. `kind` tells which member of the union is valid. Compiled programs make these
// entries, so the order and sizes of members must agree with them.
struct Entry {
  Entry* next;
  EntryKind kind;
  union {
    struct {
      // It is read as the host's std::jmp_buf when a handler is entered, so it must be large
      // enough for one and filled before anything is thrown.
      long buffer[25];
      const CaughtType* types;
      void* info;
      unsigned short region;
    } tryBlock;
    struct {
      const Region* regions;
      void** objects;
      const GuardedArray* arrays;
      // The region that was current in the caller; it becomes current again when this function has
      // been unwound.
      unsigned short savedRegion;
    } function;
    const CaughtType* allowed;
  };
};

// The head of an allocation, with the thrown object directly behind it. On x86-64 the head takes
// 48 bytes, a multiple of 16, so the object is aligned as well as the allocation itself.
struct Exception {
  const TypeInfo* type;
  int shape;
  const unsigned char* pointerShapes;
  void (*destructor)(void*, int);
  int uses;       // by the throw and by handlers
  void* pointer;  // that a handler for pointers to a base gets
  char* object() { return reinterpret_cast<char*>(this + 1); }
};

// The variables that programs know.
inline unsigned short currentRegion asm("__eh_curr_region") = noRegion;
inline Entry* newestEntry asm("__curr_eh_stack_entry") = nullptr;
inline int handlerNumber asm("__catch_clause_number") = 0;
inline void* caughtObject asm("__caught_object_address") = nullptr;

// Set by the setup functions and by `rethrow`, read by `throwIt`. `caught` is a stack: its last
// element is the exception that was caught last.
inline Exception* thrown = nullptr;
inline std::vector<Exception*> caught;

// The last user destroys the object and then frees head and object together, as they are one
// allocation.
inline void release(Exception* exception) {
  if (--exception->uses > 0) return;
  if (exception->destructor) exception->destructor(exception->object(), 2);
  std::free(exception);
}

// Declared apart from its definition because GCC takes no assembler name on a definition.
void destroyExceptionObject() asm("__destroy_exception_object");
inline void destroyExceptionObject() {
  Exception* exception = caught.back();
  // It leaves the stack before its destructor can run, so a handler inside that destructor finds
  // the stack in order.
  caught.pop_back();
  release(exception);
}

// Only makes room and fills the head: the program itself constructs the object at the returned
// address and then calls `throwIt`. The one use counted here passes on to the handler.
inline void* throwSetupAny(const TypeInfo* type, std::size_t size, int shape,
                           const unsigned char* pointerShapes, void (*destructor)(void*, int)) {
  thrown = static_cast<Exception*>(std::malloc(sizeof(Exception) + size));
  *thrown = {type, shape, pointerShapes, destructor, 1, nullptr};
  return thrown->object();
}
inline void* throwSetup(const TypeInfo* type, std::size_t size, int shape) {
  return throwSetupAny(type, size, shape, nullptr, nullptr);
}
// The shape stays 0 here and all levels are in `shapes`. Whoever asks if a pointer was thrown must
// look at both.
inline void* throwSetupPointer(const TypeInfo* type, std::size_t size, const unsigned char* shapes) {
  return throwSetupAny(type, size, 0, shapes, nullptr);
}
inline void* throwSetupDestructor(const TypeInfo* type, std::size_t size, int shape,
                                  void (*destructor)(void*, int)) {
  return throwSetupAny(type, size, shape, nullptr, destructor);
}

// Compares only the number of levels, not their qualifiers: {1, 0x21} and {0x21} differ because
// only the second list ends at its first element. A null list equals nothing but another null
// list.
inline bool sameShapes(const unsigned char* a, const unsigned char* b) {
  if (!a || !b) return a == b;
  while (!(*a & isLastType) && !(*b & isLastType)) ++a, ++b;
  return (*a & isLastType) == (*b & isLastType);
}

// What the handler gets, or null if the type is another.
inline void* objectFor(const CaughtType& caught, Exception& exception) {
  constexpr int qualifiers = toConst | toVolatile;
  // This must come before anything reads `caught.type`.
  if (caught.shape & catchesAll) return exception.object();
  const int shape = caught.shape & ~(isReference | isLastType);
  const bool isVoidPointer = shape & isPointer && !std::strcmp(caught.type->name, "void");
  if (isVoidPointer && (exception.shape & isPointer || exception.pointerShapes)) return exception.object();
  // Two shapes may differ only in qualifiers, and only if the handler adds them. Thrown 1 and
  // caught 3, a pointer to const, go on; thrown 3 and caught 1 leave the bit 2 and are refused.
  if ((shape ^ exception.shape) & ~qualifiers || exception.shape & ~shape & qualifiers ||
      !sameShapes(caught.pointerShapes, exception.pointerShapes))
    return nullptr;
  if (isSameType(caught.type, exception.type)) return exception.object();
  // Pointers with several levels never convert to those of a base, so only the same type would
  // have matched.
  if (exception.pointerShapes) return nullptr;
  char* object = exception.object();
  // For a pointer the search starts at the object it points to, not at the thrown pointer.
  if (shape & isPointer) std::memcpy(&object, exception.object(), sizeof object);
  Search search{caught.type};
  search.visit(exception.type, object);
  if (!search.found || search.isAmbiguous) return nullptr;
  // A handler for pointers gets the address of a pointer, so the converted one needs a place that
  // lasts as long as the exception.
  exception.pointer = search.found;
  return shape & isPointer ? &exception.pointer : exception.pointer;
}

// Handlers are tried in their order and the first that fits wins, even if a later one fits more
// exactly. Numbers start at 1, as 0 says that none fits; `object` is null then.
inline int handlerFor(const CaughtType* types, Exception& exception, void*& object) {
  for (int number = 1; types; ++number, types = types->shape & isLastType ? nullptr : types + 1)
    if ((object = objectFor(*types, exception))) return number;
  return 0;
}

inline void destroyPart(const Entry& entry, const Region& region) {
  const auto& function = entry.function;
  // Steps over the additional regions. A conditional array whose region is number 4 has the handle
  // of its condition in 5 and that of its count in 6; without the condition, the count is in 5.
  const Region* further = &region + 1;
  // The variable is 0 as long as the object has not been made, and then there is nothing to
  // destroy.
  if (region.flags & isConditional && !*static_cast<int*>(function.objects[further++->handle])) return;
  if (region.flags & freesStorage)
    return reinterpret_cast<void (*)(void*)>(region.destructor)(function.objects[region.handle]);
  const auto destructor = reinterpret_cast<void (*)(void*, int)>(region.destructor);
  if (!(region.flags & isArray))
    return destructor(function.objects[region.handle], region.flags & isBasePart ? 0 : 2);
  const GuardedArray& array = function.arrays[region.handle];
  char* first = static_cast<char*>(function.objects[array.handle]);
  // Elements go in reverse order: the test takes one off before the body runs, so a count of 3
  // destroys 2, 1 and 0, and a count of 0 none.
  std::size_t count =
      array.count < 0 ? *static_cast<std::size_t*>(function.objects[further->handle]) : array.count;
  while (count-- > 0) destructor(first + count * array.elementSize, 2);
}

inline void destroyRegions(const Entry& function, unsigned short end) {
  while (currentRegion != end) {
    const Region& region = function.function.regions[currentRegion];
    // Goes on before the destructor is called, so that this region no longer waits whatever
    // happens in there.
    currentRegion = region.next;
    // Such a region stands for a handler that is being left. Its function takes no arguments and
    // no object, so it can't go through `destroyPart`.
    if (region.destructor == reinterpret_cast<void*>(destroyExceptionObject))
      destroyExceptionObject();
    else
      destroyPart(function, region);
  }
}

// Takes entries off the stack until a `try` fits, and destroys what each function on the way still
// has. It leaves by longjmp into the program, or aborts if a specification forbids the type or no
// handler is left.
[[noreturn]] inline void throwIt() {
  Exception* exception = thrown;
  void* object = nullptr;
  for (Entry* entry; (entry = newestEntry); newestEntry = entry->next) {
    if (entry->kind == functionEntry) {
      destroyRegions(*entry, noRegion);
      currentRegion = entry->function.savedRegion;
    } else if (entry->kind == specificationEntry) {
      if (!handlerFor(entry->allowed, *exception, object)) break;
    } else if (const int number = handlerFor(entry->tryBlock.types, *exception, object)) {
      // The nearest function entry behind the `try` is the one that contains it. Only what was
      // made since the `try` began is destroyed, as the rest of the function goes on living.
      const Entry* function = entry;
      while (function->kind != functionEntry) function = function->next;
      destroyRegions(*function, entry->tryBlock.region);
      // The `try` is taken off before its handler starts, so an exception thrown in there goes to
      // those further out.
      newestEntry = entry->next;
      handlerNumber = number;
      caughtObject = object;
      caught.push_back(exception);
      std::longjmp(*reinterpret_cast<std::jmp_buf*>(entry->tryBlock.buffer), 1);
    }
  }
  std::abort();
}

[[noreturn]] inline void rethrow() {
  if (caught.empty()) std::abort();
  thrown = caught.back();
  // The handler that is left gives up its own use while the stack is unwound. Counted up from 1 to
  // 2 here, the exception falls back to 1 and survives until the next handler has ended.
  ++thrown->uses;
  throwIt();
}

inline void nothing() {}

// All that programs may ask for, by name.
struct Symbol {
  const char* name;
  void* address;
};
// The entry's function slot holds the address of the type here. A null table ends the program.
inline const TypeInfo* typeOfObject(const TableEntry* table) {
  if (!table) std::abort();
  return static_cast<const TypeInfo*>(table->function);
}
inline std::vector<Symbol> symbols() {
  // Turns functions of different types into plain addresses, so that they fit into one list with
  // the variables.
  const auto address = [](auto* function) { return reinterpret_cast<void*>(function); };
  return {{"__pure_virtual_called", address(fail)},
          {"__dynamic_cast", address(dynamicCast)},
          {"__dynamic_cast_ref", address(dynamicCast)},
          {"__record_needed_destruction", address(recordNeededDestruction)},
          {"__get_typeid", address(typeOfObject)},
          {"__eh_curr_region", &currentRegion},
          {"__curr_eh_stack_entry", &newestEntry},
          {"__catch_clause_number", &handlerNumber},
          {"__caught_object_address", &caughtObject},
          {"__throw_setup", address(throwSetup)},
          {"__throw_setup_ptr", address(throwSetupPointer)},
          {"__throw_setup_dtor", address(throwSetupDestructor)},
          {"__throw", address(throwIt)},
          {"__rethrow", address(rethrow)},
          {"__exception_started", address(nothing)},
          {"__exception_caught", address(nothing)},
          {"__destroy_exception_object", address(destroyExceptionObject)},
          {"__nw__FUl", address(std::malloc)},
          {"__dl__FPv", address(std::free)}};
}

}  // namespace runtime_library
