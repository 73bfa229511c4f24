// The types of the kernels' parameters as a graph that stands without the front end. Its entries name each
// other by identifiers, which count from 1; 0 is "none".
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "kcl_reflection.h"

namespace fe {
struct a_type;
}
namespace llvm {
class raw_ostream;
}

namespace diz2llvm {

std::string categoryName(int32_t category);
// "$G$c" for global and const.
std::string langAttrText(uint32_t attributes);

struct RefType {
  uint32_t name = 0;
  cl_type_category category = CL_TYPE_VOID;
  uint64_t bitSize = 0;
  uint64_t bitAlign = 0;
  uint32_t langAttrs = 0;
  uint32_t attrList = 0;
  uint32_t baseType = 0;     // of a pointer, array or typedef
  uint32_t firstMember = 0;  // the members of one type follow each other
  uint64_t memberCount = 0;

  bool hasBase() const {
    return category == CL_TYPE_ARRAY || category == CL_TYPE_POINTER || category == CL_TYPE_TYPEDEF;
  }
  bool hasMembers() const {
    return category == CL_TYPE_STRUCT || category == CL_TYPE_ENUM || category == CL_TYPE_UNION;
  }
};

struct RefMember {
  uint32_t name = 0;
  uint32_t type = 0;  // none for an enumerator
  int64_t value = 0;  // a field's offset, an enumerator's value
};

// Each text once.
struct NameTable {
  uint32_t add(std::string_view name);
  const std::string& operator[](uint32_t id) const { return names[id - 1]; }
  uint32_t size() const { return static_cast<uint32_t>(names.size()); }

  std::vector<std::string> names;
  std::map<std::string, uint32_t, std::less<>> ids;
};

class OclType {
 public:
  // ---- from the IL ----

  void addKernel(std::string_view name) { kernelParams[kernelNames.add(name)]; }
  void addKernelParamType(std::string_view kernel, const fe::a_type* type);
  // Behind the last kernel: puts the types in their order, and names those that have no name.
  void prepareExport();

  // ---- as a bitstream ----

  // Appends to `output`. False when a parameter's type has an identifier beyond the format's eight bits.
  bool exportToBinary(std::string& output) const;
  // Into an empty table. True when the stream is rejected.
  bool importFromBinary(std::string_view bytes);

  void print(llvm::raw_ostream& out, unsigned indentation) const;

  const RefType& type(uint32_t id) const { return types[id - 1]; }

  std::vector<RefType> types;
  std::vector<RefMember> members;
  std::vector<std::vector<uint32_t>> attrLists;            // of attribute names
  std::map<uint32_t, std::vector<uint32_t>> kernelParams;  // types, by the kernel's name
  NameTable attrNames, memberNames, typeNames, kernelNames;

 private:
  uint32_t transType(const fe::a_type* type);
  RefType transNewType(const fe::a_type* type);
  void transMembers(const fe::a_type* type, RefType& entry);
  uint32_t deriveName(uint32_t id, unsigned& unnamed);

  std::map<const fe::a_type*, uint32_t> typeMap;
  std::vector<unsigned> useCounts;  // of each type
};

// Checks a stream in a file: true, with a line on standard error, unless it is read and written again as
// `expected`.
bool importFromBinary(const std::string& path, const std::string& expected, bool print);

}  // namespace diz2llvm
