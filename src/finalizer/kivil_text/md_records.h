#pragma once
#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

// The lines of a kernel's metadata block, each as a record of its kind.
namespace llvm {
inline namespace kivil {

class MDType {
 public:
  explicit MDType(std::string recordName) : name(std::move(recordName)) {}
  virtual ~MDType() = default;

  // The record as that kind or one derived from it, else null.
  template <class Kind>
  const Kind* as() const {
    return dynamic_cast<const Kind*>(this);
  }

  // The number of the record's kind, and how dumps call it.
  virtual unsigned typeID() const { return 13; }
  static const char* typeIDToName(unsigned typeID);

  // With its semicolon (";uniqueid"), except for constant arguments, reflections and memory flags: theirs is
  // the text behind the number or the keyword.
  std::string name;
};

#define MD_KIND(Base, number) \
  using Base::Base;           \
  unsigned typeID() const override { return number; }

struct MDStrings : MDType {
  MD_KIND(MDType, 0)
  std::string value;
};
struct MDIntList : MDType {
  MD_KIND(MDType, 1)
  std::vector<uint32_t> values;
};
struct MDMemory : MDType {
  MD_KIND(MDType, 2)
  std::string memory;  // "hwlocal"
  uint32_t size = 0;
};
struct MDFlag : MDType {
  MD_KIND(MDType, 3)
};
struct MDInt : MDType {
  MD_KIND(MDType, 4)
  uint32_t value = 0;
};
struct MDPrintf : MDIntList {
  MD_KIND(MDIntList, 5)
  std::string format;
};
struct MDArg : MDType {
  MD_KIND(MDType, 6)
  std::string argName;
};
struct MDCBArg : MDArg {
  MD_KIND(MDArg, 7)
  uint32_t constantBuffer = 0;
  uint32_t offset = 0;
};
struct MDSampler : MDArg {
  MD_KIND(MDArg, 8)
  uint32_t id = 0;
  bool negatedFlag = false;  // the line says the opposite
  uint32_t value = 0;
};
struct MDImage : MDCBArg {
  MD_KIND(MDCBArg, 9)
  std::string dimension;  // "2DA"
  std::string access;     // "RO"
  uint32_t id = 0;
};
struct MDCounter : MDCBArg {
  MD_KIND(MDCBArg, 10)
  uint32_t width = 0;  // in bits
  uint32_t id = 0;
};
struct MDValue : MDCBArg {
  MD_KIND(MDCBArg, 11)
  std::string type;  // "i32"
  uint32_t elements = 0;
};
struct MDPointer : MDValue {
  MD_KIND(MDValue, 12)
  std::string memory;  // "uav"
  uint32_t buffer = 0;
  uint32_t alignment = 0;
  std::string access = "RW";
  uint32_t isVolatile = 0;
  uint32_t isRestrict = 0;
};
struct MDSemaphore : MDCBArg {
  MD_KIND(MDCBArg, 14)
  uint32_t id = 0;
};
struct MDReflection : MDInt {
  MD_KIND(MDInt, 15)
};
struct MDConstArg : MDInt {
  MD_KIND(MDInt, 16)
};
#undef MD_KIND

// The record as its line, in the form of its own kind.
std::ostream& operator<<(std::ostream& out, const MDType& record);

}  // namespace kivil
}  // namespace llvm
