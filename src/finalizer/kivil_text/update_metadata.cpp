#include <algorithm>
#include <iterator>

#include "finalizer/kivil_text/md_records.h"
#include "finalizer/metadata.h"
#include "support/text.h"

// From the lines of a metadata block to what a runtime may ask.
namespace llvm {
inline namespace kivil {
namespace {

using kcl::startsWith;

// ---- codes ----

struct Code {
  std::string_view text;
  uint32_t code;
};

template <size_t count>
uint32_t codeOf(const Code (&codes)[count], std::string_view text, uint32_t others = 0) {
  const auto* found = std::find_if(std::begin(codes), std::end(codes),
                                   [text](const Code& each) { return each.text == text; });
  return found == std::end(codes) ? others : found->code;
}

constexpr Code kAccess[] = {{"RO", KCL_ACCESS_READ}, {"WO", KCL_ACCESS_WRITE}, {"RW", KCL_ACCESS_READ_WRITE}};

constexpr Code kMemories[] = {{"g", 1},
                              {"p", 2},
                              {"l", KCL_MEMORY_LOCAL},
                              {"uav", KCL_MEMORY_GLOBAL},
                              {"c", KCL_MEMORY_CONSTANT},
                              {"r", 6},
                              {"hl", 7},
                              {"hp", 8},
                              {"hc", 9},
                              {"hr", 10},
                              {"up", 11},
                              {"uc", 12},
                              {"flat", 13}};

// Anything else has three.
constexpr Code kDimensions[] = {{"2D", KCL_IMAGE_2D},
                                {"2DA", KCL_IMAGE_ARRAY},
                                {"1D", KCL_IMAGE_1D},
                                {"1DA", KCL_IMAGE_ARRAY},
                                {"1DB", KCL_IMAGE_1D_BUFFER}};

// Types may go on behind these names.
constexpr Code kTypes[] = {
    {"i8", KCL_DATA_I8},       {"i16", KCL_DATA_I16},       {"i32", KCL_DATA_I32},
    {"i64", KCL_DATA_I64},     {"u8", KCL_DATA_U8},         {"u16", KCL_DATA_U16},
    {"u32", KCL_DATA_U32},     {"u64", KCL_DATA_U64},       {"half", KCL_DATA_HALF},
    {"float", KCL_DATA_FLOAT}, {"double", KCL_DATA_DOUBLE}, {"struct", KCL_DATA_STRUCT},
    {"union", KCL_DATA_UNION}, {"event", KCL_DATA_EVENT},   {"opaque", KCL_DATA_OPAQUE}};

// ---- fields ----

template <class Field>
struct Row {
  std::string_view name;  // with which the line's begins
  Field KIVILMetadata::*field;
};

constexpr Row<uint32_t> kNumbers[] = {
    {";uavid", &KIVILMetadata::uavId},       {";privateid", &KIVILMetadata::privateId},
    {";printfid", &KIVILMetadata::printfId}, {";cbid", &KIVILMetadata::cbId},
    {";lws", &KIVILMetadata::lws},
};
constexpr Row<uint32_t> kSizes[] = {
    {"local", &KIVILMetadata::localSize},          {"region", &KIVILMetadata::regionSize},
    {"private", &KIVILMetadata::privateSize},      {"hwprivate", &KIVILMetadata::hwPrivateSize},
    {"uavprivate", &KIVILMetadata::hwPrivateSize}, {"hwregion", &KIVILMetadata::hwRegionSize},
    {"hwlocal", &KIVILMetadata::hwLocalSize},
};
constexpr Row<bool> kFlags[] = {
    {"compilerwrite", &KIVILMetadata::compilerWrite},
    {"datareqd", &KIVILMetadata::dataReqd},
    {"packedreg", &KIVILMetadata::packedReg},
    {"gws", &KIVILMetadata::gws},
    {"swgws", &KIVILMetadata::swGws},
    {"64bitABI", &KIVILMetadata::abi64},
};
constexpr Row<std::set<std::string>> kMessages[] = {{";error", &KIVILMetadata::errors},
                                                    {";warning", &KIVILMetadata::warnings}};

template <class Field, size_t count>
Field* findField(const Row<Field> (&rows)[count], std::string_view name, KIVILMetadata& metadata) {
  for (const Row<Field>& row : rows)
    if (startsWith(name, row.name)) return &(metadata.*row.field);
  return nullptr;
}

// ---- lines ----

// Lists that are too short leave the rest as it is.
void copyThree(const MDIntList& record, std::array<uint32_t, 3>& to) {
  std::copy_n(record.values.begin(), std::min(record.values.size(), to.size()), to.begin());
}

// Adds one line after the other to what is known. Lines that it doesn't know add nothing.
class Updater {
 public:
  explicit Updater(KIVILMetadata& metadata) : metadata_(metadata) {}

  void add(const MDType& record) {
    visitRecord(record, [this](const auto& kind) { addLine(kind); });
  }
  void finish();

 private:
  void addLine(const MDStrings& record);
  void addLine(const MDMemory& record);
  void addLine(const MDFlag& record);
  void addLine(const MDReflection& record) { metadata_.reflection[record.value] = record.name; }
  void addLine(const MDConstArg& record) { metadata_.constArgs[record.name] = record.value; }
  void addLine(const MDInt& record);
  void addLine(const MDPrintf& record);
  void addLine(const MDIntList& record);

  void addLine(const MDSampler& record);
  void addLine(const MDImage& record);
  void addLine(const MDCounter& record);
  void addLine(const MDSemaphore& record);
  void addLine(const MDValue& record);
  void addLine(const MDPointer& record);
  argTypeRec& addArgument(uint32_t kind, const MDArg& record);

  KIVILMetadata& metadata_;
};

void Updater::addLine(const MDStrings& record) {
  if (startsWith(record.name, ";device")) metadata_.device = record.value;
  if (auto* messages = findField(kMessages, record.name, metadata_)) messages->insert(record.value);
}

void Updater::addLine(const MDMemory& record) {
  if (uint32_t* size = findField(kSizes, record.memory, metadata_)) *size += record.size;
}

void Updater::addLine(const MDFlag& record) {
  if (bool* flag = findField(kFlags, record.name, metadata_)) *flag = true;
}

void Updater::addLine(const MDInt& record) {
  if (startsWith(record.name, ";uniqueid") && metadata_.uniqueId == 0) metadata_.uniqueId = record.value;
  if (uint32_t* number = findField(kNumbers, record.name, metadata_)) *number = record.value;
}

void Updater::addLine(const MDIntList& record) {
  if (startsWith(record.name, ";version")) copyThree(record, metadata_.version);
  if (startsWith(record.name, ";cws")) {
    metadata_.hasCws = true;
    copyThree(record, metadata_.cws);
  }
  if (startsWith(record.name, ";crs")) {
    metadata_.hasCrs = true;
    copyThree(record, metadata_.crs);
  }
}

// The format's id and the number of arguments stand before their sizes.
void Updater::addLine(const MDPrintf& record) {
  const std::vector<uint32_t>& values = record.values;
  printfFmtRec& format = metadata_.printfs.emplace_back();
  if (!values.empty()) format.id = values[0];
  for (size_t i = 2; i < values.size(); ++i) format.argSizes.push_back(values[i]);
  format.format = record.format;
}

// ---- arguments ----

argTypeRec& Updater::addArgument(uint32_t kind, const MDArg& record) {
  argTypeRec& argument = metadata_.args.emplace_back();
  argument.argKind = kind;
  argument.argName = record.argName;
  return argument;
}

void Updater::addLine(const MDSampler& record) {
  addArgument(KCL_ARGUMENT_SAMPLER, record).info.sampler = {{record.id, record.negatedFlag, record.value}};
}

void Updater::addLine(const MDImage& record) {
  addArgument(KCL_ARGUMENT_IMAGE, record).info.image = {record.id, record.constantBuffer, record.offset,
                                                        codeOf(kAccess, record.access),
                                                        codeOf(kDimensions, record.dimension)};
}

void Updater::addLine(const MDCounter& record) {
  addArgument(KCL_ARGUMENT_COUNTER, record).info.counter = {record.width == 32, record.id,
                                                            record.constantBuffer, record.offset};
}

void Updater::addLine(const MDSemaphore& record) {
  addArgument(KCL_ARGUMENT_SEMAPHORE, record).info.semaphore = {record.id, record.constantBuffer,
                                                                record.offset};
}

void Updater::addLine(const MDValue& record) {
  addArgument(KCL_ARGUMENT_VALUE, record).info.value = {record.elements, record.constantBuffer, record.offset,
                                                        typeCodeOf(record.type)};
}

void Updater::addLine(const MDPointer& record) {
  auto& pointer = addArgument(KCL_ARGUMENT_POINTER, record).info.pointer;
  pointer.elements = 1;
  pointer.constantBuffer = record.constantBuffer;
  pointer.offset = record.offset;
  pointer.buffer = record.buffer;
  pointer.alignment = record.alignment;
  pointer.dataType = typeCodeOf(record.type);
  pointer.memory = codeOf(kMemories, record.memory);
  pointer.access = codeOf(kAccess, record.access, KCL_ACCESS_READ_WRITE);
  pointer.isVolatile = record.isVolatile != 0;
  pointer.isRestrict = record.isRestrict != 0;
}

// Some lines tell more of arguments whose own lines may come later.
void Updater::finish() {
  std::vector<argTypeRec>& arguments = metadata_.args;
  for (argTypeRec& argument : arguments)
    if (metadata_.constArgs.count(argument.argName) != 0) argument.isConst = true;
  for (const auto& [index, typeName] : metadata_.reflection)
    if (index < arguments.size()) arguments[index].typeName = typeName;
}

}  // namespace

uint32_t typeCodeOf(std::string_view type) {
  if (type == "i1") return KCL_DATA_I1;
  for (const Code& each : kTypes)
    if (startsWith(type, each.text)) return each.code;
  return 0;
}

void MDBlock::updateMetadata(KIVILMetadata& metadata) const {
  Updater updater(metadata);
  for (const std::unique_ptr<MDType>& record : records) updater.add(*record);
  updater.finish();
}

}  // namespace kivil
}  // namespace llvm
