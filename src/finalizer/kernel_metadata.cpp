#include "finalizer/kernel_metadata.h"

#include <array>

#include "support/bytes.h"

namespace kcl {
namespace {

// A record of zeros stands behind the last one.
template <class Record>
std::vector<Record> readRecords(ByteReader& reader, uint64_t count) {
  std::vector<Record> records;
  for (uint64_t i = 0; i < count && reader.ok(); ++i) records.push_back(reader.read<Record>());
  reader.skip(sizeof(Record));
  return records;
}

std::vector<uint32_t> readSizes(ByteReader& reader, uint64_t count) {
  std::vector<uint32_t> sizes;
  for (uint64_t i = 0; i < count && reader.ok(); ++i) sizes.push_back(reader.read<uint32_t>());
  return sizes;
}

// Texts end with a zero that their lengths leave out.
std::string readText(ByteReader& reader, uint64_t length) {
  std::string text(reader.readBytes(length));
  reader.skip(1);
  return text;
}

void writeText(ByteWriter& writer, const std::string& text) {
  writer.writeBytes(text.c_str(), text.size() + 1);
}

// Records begin as zeros and get field by field what they need: the bytes between the fields are stored too.
template <class Record>
size_t writeZeros(ByteWriter& writer) {
  const size_t offset = writer.size();
  writer.write(std::array<uint8_t, sizeof(Record)>{});
  return offset;
}

// Where the next byte will be once the whole lies at `place`.
template <class Item>
const Item* nextPlace(const ByteWriter& writer, const void* place) {
  return place ? reinterpret_cast<const Item*>(static_cast<const uint8_t*>(place) + writer.size()) : nullptr;
}

}  // namespace

std::optional<KernelMetadata> deserializeCLMetadata(const void* data, size_t size) {
  ByteReader reader(data, size);
  KernelMetadata metadata;
  metadata.header = reader.read<kclMetadata>();
  const kclMetadata& header = metadata.header;
  if (header.headerSize < sizeof header || !reader.seek(header.headerSize)) return std::nullopt;

  metadata.kernelName = readText(reader, header.kernelNameLength);
  metadata.deviceName = readText(reader, header.deviceNameLength);
  for (const auto& record : readRecords<kclArgument>(reader, header.argumentCount)) {
    std::string name = readText(reader, record.nameLength);
    metadata.arguments.push_back({record, std::move(name), readText(reader, record.typeNameLength)});
  }
  for (const auto& record : readRecords<kclPrintf>(reader, header.printfCount)) {
    std::vector<uint32_t> sizes = readSizes(reader, record.sizeCount);
    metadata.printfs.push_back({record.id, std::move(sizes), readText(reader, record.formatLength)});
  }
  if (!reader.ok()) return std::nullopt;
  return metadata;
}

std::vector<uint8_t> writeArguments(const std::vector<KernelArgument>& arguments, const void* place) {
  ByteWriter writer;
  for (const KernelArgument& argument : arguments) {
    const size_t record = writeZeros<kclArgument>(writer);
    writer.patch(record + offsetof(kclArgument, size), uint64_t{sizeof(kclArgument)});
    writer.patch(record + offsetof(kclArgument, nameLength), uint64_t{argument.name.size()});
    writer.patch(record + offsetof(kclArgument, typeNameLength), uint64_t{argument.typeName.size()});
    writer.patch(record + offsetof(kclArgument, info), argument.record.info);
    writer.patch(record + offsetof(kclArgument, kind), argument.record.kind);
    writer.patch(record + offsetof(kclArgument, isConstant), argument.record.isConstant);
  }
  writeZeros<kclArgument>(writer);
  size_t record = 0;
  for (const KernelArgument& argument : arguments) {
    writer.patch(record + offsetof(kclArgument, name), nextPlace<char>(writer, place));
    writeText(writer, argument.name);
    writer.patch(record + offsetof(kclArgument, typeName), nextPlace<char>(writer, place));
    writeText(writer, argument.typeName);
    record += sizeof(kclArgument);
  }
  return writer.take();
}

std::vector<uint8_t> writePrintfs(const std::vector<KernelPrintf>& printfs, const void* place) {
  ByteWriter writer;
  for (const KernelPrintf& printf : printfs) {
    const size_t record = writeZeros<kclPrintf>(writer);
    writer.patch(record + offsetof(kclPrintf, size), uint64_t{sizeof(kclPrintf)});
    writer.patch(record + offsetof(kclPrintf, id), printf.id);
    writer.patch(record + offsetof(kclPrintf, sizeCount), uint64_t{printf.sizes.size()});
    writer.patch(record + offsetof(kclPrintf, formatLength), uint64_t{printf.format.size()});
  }
  writeZeros<kclPrintf>(writer);
  size_t record = 0;
  for (const KernelPrintf& printf : printfs) {
    writer.patch(record + offsetof(kclPrintf, sizes), nextPlace<uint32_t>(writer, place));
    writer.writeBytes(printf.sizes.data(), printf.sizes.size() * sizeof(uint32_t));
    writer.patch(record + offsetof(kclPrintf, format), nextPlace<char>(writer, place));
    writeText(writer, printf.format);
    record += sizeof(kclPrintf);
  }
  return writer.take();
}

std::vector<uint8_t> writeMetadata(const KernelMetadata& metadata) {
  const std::vector<uint8_t> arguments = writeArguments(metadata.arguments, nullptr);
  const std::vector<uint8_t> printfs = writePrintfs(metadata.printfs, nullptr);
  kclMetadata header = metadata.header;
  header.headerSize = sizeof header;
  header.kernelNameLength = metadata.kernelName.size();
  header.deviceNameLength = metadata.deviceName.size();
  header.totalSize = sizeof header + header.kernelNameLength + 1 + header.deviceNameLength + 1 +
                     arguments.size() + printfs.size();
  header.argumentCount = metadata.arguments.size();
  header.printfCount = metadata.printfs.size();
  header.arguments = nullptr;
  header.printfs = nullptr;
  header.kernelName = header.deviceName = nullptr;

  ByteWriter writer;
  writer.write(header);
  writeText(writer, metadata.kernelName);
  writeText(writer, metadata.deviceName);
  writer.writeBytes(arguments.data(), arguments.size());
  writer.writeBytes(printfs.data(), printfs.size());
  return writer.take();
}

}  // namespace kcl
