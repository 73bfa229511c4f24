#pragma once
#include <new>

#include "sc/dump/dump.h"

namespace sc {

// Where a dump's text goes.
struct DumpOutput {
  void* user;
  DumpPrintFunc print;
};

// The tag lets the client tell texts apart. It is empty nearly everywhere.
void SHPrint(const DumpOutput& out, const char* tag, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
void DumpPrint(const DumpOutput& out, const char* format, ...) __attribute__((format(printf, 2, 3)));

// Runs a dump that takes memory. The client is built apart from the shader compiler and must not see
// exceptions.
template <class Dump>
void DumpGuarded(const DumpOutput& out, Dump dump) {
  try {
    dump();
  } catch (const std::bad_alloc&) {
    DumpPrint(out, "There isn't enough memory to print the rest.\n");
  }
}

}  // namespace sc
