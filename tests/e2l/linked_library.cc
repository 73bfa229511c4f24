// The library as a file of its own, for programs that are written as C.
#include "exception_library.h"

using namespace runtime_library;

extern "C" {
// Ends the process with std::abort, since a pure virtual slot has no body that could run.
void __pure_virtual_called() { fail(); }
void __record_needed_destruction(NeededDestruction* record) {
  // The test has to come before the record is added. The list is empty at the first record, so one
  // walk at exit is registered for the whole list and not one for each object.
  if (!neededDestructions) std::atexit(destroyStaticObjects);
  recordNeededDestruction(record);
}
// The last two arguments belong to the signature, but dynamicCast doesn't read them. It gives null
// if the wanted class isn't among the public bases or lies at two different places, and the whole
// object if `wanted` is null.
void* __dynamic_cast(char* place, TableEntry* table, TypeInfo* wanted, void* id, TypeInfo* type) {
  return dynamicCast(place, table, wanted, id, type);
}
void* __dynamic_cast_ref(char* place, TableEntry* table, TypeInfo* wanted, void* id, TypeInfo* type) {
  return dynamicCast(place, table, wanted, id, type);
}
const TypeInfo* __get_typeid(const TableEntry* table) { return typeOfObject(table); }
void* __throw_setup(const TypeInfo* type, std::size_t size, int shape) {
  return throwSetup(type, size, shape);
}
void* __throw_setup_ptr(const TypeInfo* type, std::size_t size, const unsigned char* shapes) {
  return throwSetupPointer(type, size, shapes);
}
void* __throw_setup_dtor(const TypeInfo* type, std::size_t size, int shape, void (*destructor)(void*, int)) {
  return throwSetupDestructor(type, size, shape, destructor);
}
void __throw() { throwIt(); }
void __rethrow() { rethrow(); }
void __exception_started() {}
void __exception_caught() {}

// `operator new` and `operator delete`, unless the program has its own.
__attribute__((weak)) void* __nw__FUl(std::size_t size) { return std::malloc(size); }
__attribute__((weak)) void __dl__FPv(void* memory) { std::free(memory); }
}
