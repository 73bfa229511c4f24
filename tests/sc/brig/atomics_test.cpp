#include <gtest/gtest.h>

#include "sc/brig/hsail.h"

using namespace sc;

namespace {

// What an operation leaves in memory.
template <class T>
T Result(const std::string& operation, T old, T a, T b) {
  using U = std::make_unsigned_t<T>;
  if (operation == "add") return static_cast<T>(static_cast<U>(old) + static_cast<U>(a));
  if (operation == "sub") return static_cast<T>(static_cast<U>(old) - static_cast<U>(a));
  if (operation == "and") return old & a;
  if (operation == "or") return old | a;
  if (operation == "xor") return old ^ a;
  if (operation == "min") return std::min(old, a);
  if (operation == "max") return std::max(old, a);
  if (operation == "inc") return old >= a ? 0 : old + 1;
  if (operation == "dec") return old == 0 || old > a ? a : old - 1;
  if (operation == "cas") return old == a ? b : old;
  return operation == "ld" ? old : a;  // exch and st
}

struct Operation {
  const char* name;
  const char* types;  // b, s and u
  uint32_t operands;
  bool hasResult = true;
  bool mayHaveNone = true;
};
constexpr Operation kOperations[] = {
    {"add", "su", 1},
    {"sub", "su", 1},
    {"min", "su", 1},
    {"max", "su", 1},
    {"and", "b", 1},
    {"or", "b", 1},
    {"xor", "b", 1},
    {"inc", "u", 1},
    {"dec", "u", 1},
    {"cas", "b", 2},
    {"exch", "b", 1, true, false},
    {"ld", "b", 0, true, false},
    {"st", "b", 1, false, true},
};

struct Case {
  int64_t old, a, b;
};
constexpr Case kCases[] = {{5, 7, 9}, {-3, 2, 1}, {6, 6, -1}, {0, 4, 4}, {int64_t{1} << 33 | 1, -8, 3}};

struct Place {
  const char* segment;
  const char* address;
};

// Runs an operation on a place whose value is the first of three at $d0. The result and then the new value go
// to $d1.
template <class T>
void ExpectOperation(const Place& place, const Operation& operation, char type, bool hasResult) {
  const std::string reg = sizeof(T) == 8 ? "$d" : "$s";
  const std::string ending = "_" + std::string(1, type) + std::to_string(8 * sizeof(T)) + " ";
  const std::string plain = "_u" + std::to_string(8 * sizeof(T)) + " ";
  const std::string address = place.address;
  std::string text = R"(
      kernel &k(kernarg_u64 %in, kernarg_u64 %out) {
        align 16 group_u64 %group[4];
        ld_kernarg_u64 $d0, [%in];
        ld_kernarg_u64 $d1, [%out];
        lda_group_u32 $s1, [%group][16];
        stof_group_u64_u32 $d2, $s1;
      )";
  text += "ld_v3_global" + plain + "(" + reg + "4, " + reg + "5, " + reg + "6), [$d0];\n";
  text += "st" + std::string(place.segment) + plain + reg + "4, " + address + ";\n";
  text += std::string(hasResult ? "atomic_" : "atomicnoret_") + operation.name + place.segment + ending;
  if (hasResult) text += reg + "7, ";
  text += address;
  for (uint32_t i = 0; i < operation.operands; ++i) text += ", " + reg + std::to_string(5 + i);
  text += ";\n";
  if (hasResult) text += "st_global" + plain + reg + "7, [$d1];\n";
  text += "ld" + std::string(place.segment) + plain + reg + "4, " + address + ";\n";
  text += "st_global" + plain + reg + "4, [$d1+8];\n};";
  SCOPED_TRACE(text);

  HsailProgram program(text);
  for (const Case& values : kCases) {
    const T old = static_cast<T>(values.old);
    const T a = static_cast<T>(values.a);
    const T b = static_cast<T>(values.b);
    const uint64_t out = program.memory.Allocate(128);
    program.Run({}, program.memory.Put(std::vector<T>{old, a, b}), out);
    EXPECT_EQ(program.memory.Get<T>(out), hasResult ? old : 0);
    EXPECT_EQ(program.memory.Get<T>(out + 8), Result(operation.name, old, a, b));
  }
}

void ExpectAllTypes(const Place& place, const Operation& operation, bool hasResult) {
  for (const char type : std::string(operation.types)) {
    if (type == 's') {
      ExpectOperation<int32_t>(place, operation, type, hasResult);
      ExpectOperation<int64_t>(place, operation, type, hasResult);
    } else {
      ExpectOperation<uint32_t>(place, operation, type, hasResult);
      ExpectOperation<uint64_t>(place, operation, type, hasResult);
    }
  }
}

TEST(BrigAtomics, ChangeMemoryAsTheHostDoes) {
  constexpr Place kPlaces[] = {
      {"_global", "[$d1+16]"}, {"_group", "[%group]"}, {"", "[$d1+16]"}, {"", "[$d2]"}};
  for (const Place& place : kPlaces) {
    for (const Operation& operation : kOperations) {
      if (operation.hasResult) ExpectAllTypes(place, operation, true);
      if (operation.mayHaveNone) ExpectAllTypes(place, operation, false);
    }
  }
}

}  // namespace
