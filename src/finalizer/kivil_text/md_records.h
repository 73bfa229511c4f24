#pragma once
#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

// The lines of a kernel's metadata block, each as a record of its kind.
namespace llvm {
inline namespace kivil {

struct MDStrings;
struct MDMemory;
struct MDFlag;
struct MDInt;
struct MDReflection;
struct MDConstArg;
struct MDIntList;
struct MDArg;
struct MDSampler;
struct MDCBArg;
struct MDPrintf;
struct MDImage;
struct MDSemaphore;
struct MDCounter;
struct MDValue;
struct MDPointer;

class MDType {
 public:
  explicit MDType(std::string recordName) : name(std::move(recordName)) {}
  virtual ~MDType() = default;

  // The record as that kind or one derived from it, else null.
  virtual const MDStrings* getMDStrings() const { return nullptr; }
  virtual const MDMemory* getMDMemory() const { return nullptr; }
  virtual const MDFlag* getMDFlag() const { return nullptr; }
  virtual const MDInt* getMDInt() const { return nullptr; }
  virtual const MDReflection* getMDReflection() const { return nullptr; }
  virtual const MDConstArg* getMDConstArg() const { return nullptr; }
  virtual const MDIntList* getMDIntList() const { return nullptr; }
  virtual const MDArg* getMDArg() const { return nullptr; }
  virtual const MDSampler* getMDSampler() const { return nullptr; }
  virtual const MDCBArg* getMDCBArg() const { return nullptr; }
  virtual const MDPrintf* getMDPrintf() const { return nullptr; }
  virtual const MDImage* getMDImage() const { return nullptr; }
  virtual const MDSemaphore* getMDSemaphore() const { return nullptr; }
  virtual const MDCounter* getMDCounter() const { return nullptr; }
  virtual const MDValue* getMDValue() const { return nullptr; }
  virtual const MDPointer* getMDPointer() const { return nullptr; }

  // The number of the record's kind, and how dumps call it.
  virtual unsigned typeID() const { return 13; }
  static const char* typeIDToName(unsigned typeID);

  // For debugging: to the process's error stream.
  void dump() const;

  // With its semicolon (";uniqueid"), except for constant arguments, reflections and memory flags: theirs is
  // the text behind the number or the keyword.
  std::string name;
};

#define MD_KIND(Class, Base, number)                        \
  using Base::Base;                                         \
  const Class* get##Class() const override { return this; } \
  unsigned typeID() const override { return number; }

struct MDStrings : MDType {
  MD_KIND(MDStrings, MDType, 0)
  std::string value;
};
struct MDIntList : MDType {
  MD_KIND(MDIntList, MDType, 1)
  std::vector<uint32_t> values;
};
struct MDMemory : MDType {
  MD_KIND(MDMemory, MDType, 2)
  std::string memory;  // "hwlocal"
  uint32_t size = 0;
};
struct MDFlag : MDType {
  MD_KIND(MDFlag, MDType, 3)
};
struct MDInt : MDType {
  MD_KIND(MDInt, MDType, 4)
  uint32_t value = 0;
};
struct MDPrintf : MDIntList {
  MD_KIND(MDPrintf, MDIntList, 5)
  std::string format;
};
struct MDArg : MDType {
  MD_KIND(MDArg, MDType, 6)
  std::string argName;
};
struct MDCBArg : MDArg {
  MD_KIND(MDCBArg, MDArg, 7)
  uint32_t constantBuffer = 0;
  uint32_t offset = 0;
};
struct MDSampler : MDArg {
  MD_KIND(MDSampler, MDArg, 8)
  uint32_t id = 0;
  bool negatedFlag = false;  // the line says the opposite
  uint32_t value = 0;
};
struct MDImage : MDCBArg {
  MD_KIND(MDImage, MDCBArg, 9)
  std::string dimension;  // "2DA"
  std::string access;     // "RO"
  uint32_t id = 0;
};
struct MDCounter : MDCBArg {
  MD_KIND(MDCounter, MDCBArg, 10)
  uint32_t width = 0;  // in bits
  uint32_t id = 0;
};
struct MDValue : MDCBArg {
  MD_KIND(MDValue, MDCBArg, 11)
  std::string type;  // "i32"
  uint32_t elements = 0;
};
struct MDPointer : MDValue {
  MD_KIND(MDPointer, MDValue, 12)
  std::string memory;  // "uav"
  uint32_t buffer = 0;
  uint32_t alignment = 0;
  std::string access = "RW";
  uint32_t isVolatile = 0;
  uint32_t isRestrict = 0;
};
struct MDSemaphore : MDCBArg {
  MD_KIND(MDSemaphore, MDCBArg, 14)
  uint32_t id = 0;
};
struct MDReflection : MDInt {
  MD_KIND(MDReflection, MDInt, 15)
};
struct MDConstArg : MDInt {
  MD_KIND(MDConstArg, MDInt, 16)
};
#undef MD_KIND

// Calls `visit` with the record as its own kind. False for the kinds that only serve as bases: no line gives
// them.
template <class Visit>
bool visitRecord(const MDType& record, Visit visit) {
  const auto as = [&visit](const auto* kind) {
    if (kind) visit(*kind);
    return kind != nullptr;
  };
  return as(record.getMDStrings()) || as(record.getMDMemory()) || as(record.getMDFlag()) ||
         as(record.getMDReflection()) || as(record.getMDConstArg()) || as(record.getMDInt()) ||
         as(record.getMDPrintf()) || as(record.getMDIntList()) || as(record.getMDSampler()) ||
         as(record.getMDImage()) || as(record.getMDCounter()) || as(record.getMDSemaphore()) ||
         as(record.getMDPointer()) || as(record.getMDValue());
}

// The record as its line, in the form of its own kind.
std::ostream& operator<<(std::ostream& out, const MDType& record);

}  // namespace kivil
}  // namespace llvm
