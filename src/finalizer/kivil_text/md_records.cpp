#include "finalizer/kivil_text/md_records.h"

#include <iostream>
#include <iterator>

// Metadata records as the lines that they came from.
namespace llvm {
inline namespace kivil {
namespace {

// Prints values with colons between them.
template <class First, class... Others>
std::ostream& join(std::ostream& out, const First& first, const Others&... others) {
  out << first;
  ((out << ':' << others), ...);
  return out;
}

void print(std::ostream& out, const MDStrings& record) { join(out, record.name, record.value) << '\n'; }
void print(std::ostream& out, const MDMemory& record) {
  join(out, record.name, record.memory, record.size) << '\n';
}
// Those that a line of memory tells have no sign of their own, or are this one.
void print(std::ostream& out, const MDFlag& record) {
  if (record.name.compare(0, 1, ";") != 0 || record.name == ";limitworkgroupsize") out << ";memory:";
  out << record.name << '\n';
}
void print(std::ostream& out, const MDReflection& record) {
  join(out, ";reflection", record.value, record.name) << '\n';
}
void print(std::ostream& out, const MDConstArg& record) {
  join(out, ";constarg", record.value, record.name) << '\n';
}
void print(std::ostream& out, const MDInt& record) { join(out, record.name, record.value) << '\n'; }

void printNumbers(std::ostream& out, const MDIntList& record) {
  out << record.name;
  for (const uint32_t value : record.values) out << ':' << value;
}
void print(std::ostream& out, const MDIntList& record) {
  printNumbers(out, record);
  out << '\n';
}
void print(std::ostream& out, const MDPrintf& record) {
  printNumbers(out, record);
  out << ':' << record.format << '\n';
}

void print(std::ostream& out, const MDSampler& record) {
  join(out, record.name, record.argName, record.id, !record.negatedFlag, record.value) << '\n';
}
void print(std::ostream& out, const MDImage& record) {
  join(out, record.name, record.argName, record.dimension, record.access, record.id, record.constantBuffer,
       record.offset)
      << '\n';
}
void print(std::ostream& out, const MDCounter& record) {
  join(out, record.name, record.argName, record.width, record.id, record.constantBuffer, record.offset)
      << '\n';
}
void print(std::ostream& out, const MDSemaphore& record) {
  join(out, record.name, record.argName, record.id, record.constantBuffer, record.offset) << '\n';
}
std::ostream& printValue(std::ostream& out, const MDValue& record) {
  return join(out, record.name, record.argName, record.type, record.elements, record.constantBuffer,
              record.offset);
}
void print(std::ostream& out, const MDValue& record) { printValue(out, record) << '\n'; }
void print(std::ostream& out, const MDPointer& record) {
  join(printValue(out, record) << ':', record.memory, record.buffer, record.alignment, record.access,
       record.isVolatile, record.isRestrict)
      << '\n';
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const MDType& record) {
  if (visitRecord(record, [&out](const auto& kind) { print(out, kind); })) return out;
  if (const MDCBArg* argument = record.getMDCBArg())
    return join(out << ':', argument->constantBuffer, argument->offset) << '\n';
  if (const MDArg* argument = record.getMDArg()) return join(out, argument->name, argument->argName);
  return out;
}

void MDType::dump() const {
  if (getMDCBArg() || visitRecord(*this, [](const MDType&) {}))
    std::cerr << *this;
  else
    std::cerr << "Node = " << name << " Type(" << typeID() << ") " << typeIDToName(typeID()) << '\n';
}

const char* MDType::typeIDToName(unsigned typeID) {
  static constexpr const char* kNames[] = {"String",     "IntegerList", "Memory",  "Flag",    "Integer",
                                           "Printf",     "GenericArg",  "ArgWCB",  "Sampler", "Image",
                                           "Counter",    "Value",       "Pointer", "Default", "Semaphore",
                                           "Reflection", "ConstArg"};
  return typeID < std::size(kNames) ? kNames[typeID] : "unknown";
}

}  // namespace kivil
}  // namespace llvm
