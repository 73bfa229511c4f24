// Lays the table of reflected types out as one block of records, and writes both as text.
#include "e2l/reflection/records.h"

#include <llvm/Support/raw_ostream.h>

#include <cstdlib>
#include <cstring>
#include <new>

namespace diz2llvm {
namespace {

using llvm::raw_ostream;

// The block holds, in this order: types, members, kernels, the pointers of attribute lists and of parameter
// lists, and the names.
class BlockWriter {
 public:
  // Counted once, because size() and fill() must agree on the number of pointers.
  explicit BlockWriter(const OclType& table) : table_(table) {
    for (const auto& list : table.attrLists) pointers_ += list.size();
    for (const auto& [kernel, parameters] : table.kernelParams) pointers_ += parameters.size();
  }

  // In whole types, with some room to spare.
  uint64_t size() const {
    // Adding 108 and rounding down to a multiple of 88 still leaves at least 21 bytes more than
    // needed: 200 bytes give 308 / 88 = 3 types, or 264 bytes. An empty table gives 88, so there
    // is a block even then.
    constexpr uint64_t kSpare = 108;
    uint64_t bytes = sizeof(cl_type_info) * table_.types.size() +
                     sizeof(cl_type_member) * table_.members.size() +
                     sizeof(cl_kernel_info) * table_.kernelNames.size() + sizeof(char*) * pointers_;
    for (const NameTable* names :
         {&table_.attrNames, &table_.memberNames, &table_.kernelNames, &table_.typeNames})
      for (const std::string& name : names->names) bytes += name.size() + 1;
    return (bytes + kSpare) / sizeof(cl_type_info) * sizeof(cl_type_info);
  }

  // Returns where the kernels lie.
  cl_kernel_info* fill(cl_type_info* types) {
    // The parts follow each other without gaps. The records and the pointers have sizes in
    // multiples of 8, so each part stays aligned; the names need no alignment and come last. The
    // block has to be size() bytes long and zeroed.
    auto* members = reinterpret_cast<cl_type_member*>(types + table_.types.size());
    auto* kernels = reinterpret_cast<cl_kernel_info*>(members + table_.members.size());
    nextPointer_ = reinterpret_cast<const char**>(kernels + table_.kernelNames.size());
    nextText_ = reinterpret_cast<char*>(nextPointer_ + pointers_);
    const Names attrNames = exportNames(table_.attrNames), memberNames = exportNames(table_.memberNames);
    const Names kernelNames = exportNames(table_.kernelNames), typeNames = exportNames(table_.typeNames);
    // Indexed by type identifier, with a null at 0 for no type; a type without a name gets a null
    // as well.
    Names namesOfTypes = {nullptr};
    for (const RefType& type : table_.types) namesOfTypes.push_back(typeNames[type.name]);

    std::vector<const char**> attrLists;
    for (const auto& list : table_.attrLists) attrLists.push_back(exportList(list, attrNames));
    // kernelParams may lack a kernel, so the names go in first; the loop below then replaces the
    // record of a kernel that has an entry.
    for (uint32_t id = 1; id <= table_.kernelNames.size(); ++id) kernels[id - 1].name = kernelNames[id];
    for (const auto& [id, parameters] : table_.kernelParams)
      kernels[id - 1] = {kernelNames[id], parameters.size(), exportList(parameters, namesOfTypes)};
    // A member of type 0, such as an enum's constant, gets its null type name from entry 0.
    for (size_t i = 0; i < table_.members.size(); ++i)
      members[i] = {memberNames[table_.members[i].name], namesOfTypes[table_.members[i].type],
                    table_.members[i].value};
    for (const RefType& type : table_.types) {
      cl_type_info& info = *types++;
      exportType(type, namesOfTypes[type.baseType], members, info);
      info.name = typeNames[type.name];
      if (type.attrList) info.attrs = attrLists[type.attrList - 1];
    }
    return kernels;
  }

 private:
  using Names = std::vector<const char*>;  // by identifier

  Names exportNames(const NameTable& table) {
    Names placed = {nullptr};
    for (const std::string& name : table.names) {
      placed.push_back(static_cast<char*>(std::memcpy(nextText_, name.data(), name.size())));
      // The copy has no terminator; the step past it leaves one of the block's zero bytes in that
      // place.
      nextText_ += name.size() + 1;
    }
    return placed;
  }

  const char** exportList(const std::vector<uint32_t>& ids, const Names& names) {
    // An empty list takes no slot and gives null. Otherwise the slots point at names placed
    // before, so lists share their text.
    const char** first = ids.empty() ? nullptr : nextPointer_;
    for (const uint32_t id : ids) *nextPointer_++ = names[id];
    return first;
  }

  // Turns bits into bytes and identifiers into addresses; name and attrs are left to fill().
  void exportType(const RefType& type, const char* base, cl_type_member* members, cl_type_info& info) const {
    info.category = type.category;
    info.lang_attrs = type.langAttrs;
    info.num_attrs = type.attrList ? table_.attrLists[type.attrList - 1].size() : 0;
    info.size = type.bitSize / 8;
    info.alignment = type.bitAlign / 8;
    info.basetype = base;
    // An array of 320 bits with elements of 32 gives 10. Without a base, or with an element of
    // size 0, the count is 0 instead of a division by zero.
    const uint64_t elementBits =
        type.category == CL_TYPE_ARRAY && type.baseType ? table_.type(type.baseType).bitSize : 0;
    info.num_ele = elementBits ? type.bitSize / elementBits : 0;
    info.num_members = type.memberCount;
    // Members count from 1, so a first member of 5 lies at members + 4.
    info.members = type.memberCount ? members + (type.firstMember - 1) : nullptr;
  }

  const OclType& table_;
  uint64_t pointers_ = 0;
  const char** nextPointer_ = nullptr;
  char* nextText_ = nullptr;
};

const char* orNothing(const char* text) { return text ? text : ""; }
std::string_view nameIn(const NameTable& names, uint32_t id) { return id ? names[id].c_str() : ""; }

template <class Record>
void dump(const Record* records, uint64_t count) {
  // The address goes to the stream, which picks the overload for that kind of record.
  for (uint64_t i = 0; i < count; ++i) llvm::errs() << "\nID" << i + 1 << ":\n" << records + i;
}

void printType(raw_ostream& out, unsigned depth, const RefType& type, const OclType& table) {
  out.indent(depth) << "Name=" << nameIn(table.typeNames, type.name) << " " << type.name << "\n";
  out.indent(depth) << "Cat=" << categoryName(type.category) << " " << int32_t{type.category} << "\n";
  out.indent(depth) << "BitSize=" << type.bitSize << "\n";
  out.indent(depth) << "BitAlign=" << type.bitAlign << "\n";
  if (type.baseType) out.indent(depth) << "BaseTypeID=" << type.baseType << "\n";
  if (type.langAttrs) out.indent(depth) << "Language Attributes = : " << langAttrText(type.langAttrs) << "\n";
  if (type.attrList) {
    out.indent(depth) << "Attributes=:";
    for (const uint32_t name : table.attrLists[type.attrList - 1]) out << " " << table.attrNames[name];
    out << "\n";
  }
  if (type.memberCount) out.indent(depth) << "Members=:\n";
  for (uint64_t i = 0; i < type.memberCount; ++i) {
    const RefMember& member = table.members[type.firstMember - 1 + i];
    out.indent(depth + 3) << "Name=" << nameIn(table.memberNames, member.name) << "\n";
    if (member.type) out.indent(depth + 3) << "MemberTypeID=" << member.type << "\n";
    out.indent(depth + 3) << "Value=" << member.value << "\n";
  }
}

}  // namespace

// ---- text ----

raw_ostream& operator<<(raw_ostream& out, const cl_type_member* member) {
  out << orNothing(member->name);
  if (member->type_name) out << ", " << member->type_name;
  // The value is shown unsigned, so -1 appears as 18446744073709551615.
  return out << ", " << static_cast<uint64_t>(member->value);
}

raw_ostream& operator<<(raw_ostream& out, const cl_type_info* type) {
  out << "  Name=" << orNothing(type->name) << "\n  " << int32_t{type->category} << ", " << type->size << ", "
      << type->alignment << "\n";
  // A temporary type with just the category answers whether it is one with members, so that rule
  // needn't be repeated here.
  if (RefType{0, type->category}.hasMembers()) {
    out << "  Members=";
    for (uint64_t i = 0; i < type->num_members; ++i)
      out << static_cast<const cl_type_member*>(type->members + i) << "; ";
  } else if (type->basetype) {
    out << "  Basetype=" << type->basetype;
    if (type->category == CL_TYPE_ARRAY) out << " NumEle=" << type->num_ele;
  }
  if (type->lang_attrs) out << "\n  LangAttrs=" << langAttrText(type->lang_attrs);
  if (type->num_attrs) out << "\n  Attrs=";
  for (uint64_t i = 0; i < type->num_attrs; ++i) out << " " << type->attrs[i];
  return out << "\n";
}

raw_ostream& operator<<(raw_ostream& out, const cl_kernel_info* kernel) {
  out << "  Name=" << orNothing(kernel->name) << "\n    Params=";
  for (uint64_t i = 0; i < kernel->num_params; ++i) out << orNothing(kernel->params[i]) << ", ";
  return out << "\n";
}

void dumpCltype(const cl_type_info* types, uint64_t count) { dump(types, count); }
void dumpClkernel(const cl_kernel_info* kernels, uint64_t count) { dump(kernels, count); }

void OclType::print(raw_ostream& out, unsigned indentation) const {
  for (uint32_t id = 1; id <= types.size(); ++id) {
    out.indent(indentation) << "ID" << id << ":\n";
    printType(out, indentation + 3, type(id), *this);
  }
  out.indent(indentation) << "kernels:\n";
  // Goes by kernelParams, so a kernel without an entry there isn't listed.
  for (const auto& [kernel, parameters] : kernelParams) {
    out.indent(indentation) << "ID" << kernel << ":\n";
    out.indent(indentation + 3) << "Name=" << kernelNames[kernel] << "\n";
    out.indent(indentation + 3) << "Params=";
    for (const uint32_t id : parameters) out << id << " " << nameIn(typeNames, type(id).name) << ", ";
    out << "\n";
  }
}

// Returns true on failure, and then none of the results is written. On success types, members,
// kernels and names share one block from calloc: *types is its start, the address that free()
// needs, and *kernels points into it.
bool importReflectedTypes(std::string_view stream, cl_type_info** types, uint64_t* typeCount,
                          uint64_t* blockSize, cl_kernel_info** kernels, uint64_t* kernelCount) {
  OclType table;
  if (table.importFromBinary(stream)) return true;
  // The writer only refers to the table, but the names are copied into the block, which can thus
  // outlive the table.
  BlockWriter writer(table);
  // The memory must be zeroed: fill() writes no terminators and leaves absent attributes
  // untouched.
  auto* block = static_cast<cl_type_info*>(std::calloc(1, writer.size()));
  if (!block) return true;
  cl_kernel_info* firstKernel = writer.fill(block);
  if (typeCount) *typeCount = table.types.size();
  if (blockSize) *blockSize = writer.size();
  if (kernels) *kernels = firstKernel;
  if (kernelCount) *kernelCount = table.kernelNames.size();
  // With no one to take the block it is freed. A caller that asks only for the kernels gets a
  // pointer into the block, so the block stays.
  if (types)
    *types = block;
  else if (!kernels)
    std::free(block);
  return false;
}

}  // namespace diz2llvm
