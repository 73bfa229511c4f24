// Lays a kernel's arguments out and starts it.
#include <algorithm>
#include <deque>

#include "runtime.h"
#include "wave_state.h"

namespace wave {
namespace {

constexpr size_t offsetCount = 3;       // the global offsets lead the parameters
constexpr size_t localAlignment = 128;  // of the widest vector

// By the metadata's number for a type.
constexpr uint8_t elementSizes[] = {0, 1, 1, 2, 4, 8, 1, 2, 4, 8, 2, 4, 8};

size_t roundUp(size_t value, size_t unit) { return (value + unit - 1) / unit * unit; }

class Layout {
 public:
  Layout(Machine& machine, Kernel& kernel) : machine_(machine), kernel_(kernel) {}

  void addAddress(uint64_t address) {
    const size_t size = kernel_.model == Model::Small ? sizeof(uint32_t) : sizeof(uint64_t);
    addBytes(&address, size, size);
  }

  // A value without a parameter is one number.
  void add(const Argument& argument, const kclArgument* parameter) {
    switch (argument.kind) {
      case Argument::Value:
        if (parameter) return addValue(argument, *parameter);
        return addBytes(argument.content.data(), argument.size, argument.size);
      case Argument::Buffer:
        return addAddress(machine_.addBuffer(argument.data, argument.size, argument.name));
      case Argument::Local:
        return addLocal(argument.size);
      case Argument::Null:
        return addAddress(0);
      case Argument::Image:
        return addImage(argument);
      case Argument::SamplerState:
        return addBytes(argument.content.data(), argument.size, objectAlignment);
    }
  }

  std::vector<uint8_t> bytes;

 private:
  void addBytes(const void* data, size_t size, size_t alignment) {
    const auto* from = static_cast<const uint8_t*>(data);
    bytes.resize(roundUp(bytes.size(), std::max<size_t>(alignment, 1)));
    bytes.insert(bytes.end(), from, from + size);
  }

  void addImage(const Argument& image) {
    const ImageObject object = objectOf(image.shape, machine_.addBuffer(image.data, image.size, image.name));
    addBytes(&object, sizeof object, objectAlignment);
  }

  // Offset 0 would be the null pointer.
  void addLocal(size_t size) {
    const size_t offset = roundUp(std::max<size_t>(kernel_.groupBytes, 1), localAlignment);
    kernel_.groupBytes = static_cast<uint32_t>(std::min<size_t>(offset + size, UINT32_MAX));
    addAddress(offset);
  }

  void addValue(const Argument& argument, const kclArgument& parameter) {
    if (parameter.kind != KCL_ARGUMENT_VALUE)
      return addBytes(argument.content.data(), argument.size, argument.size);
    const auto& value = parameter.info.value;
    if (value.dataType == KCL_DATA_STRUCT || value.dataType == KCL_DATA_UNION) {
      std::vector<uint8_t>& copy = copies_.emplace_back(argument.content);
      return addAddress(machine_.addBuffer(copy.data(), copy.size(), "a struct that is passed by value"));
    }
    const size_t held = value.elements == 3 ? 4 : std::max(value.elements, 1u);
    const bool isKnown = value.dataType < std::size(elementSizes) && elementSizes[value.dataType];
    const size_t element = isKnown ? elementSizes[value.dataType] : argument.size / held;
    const size_t size = element * value.elements;
    if (argument.size != element * held && argument.size != size)
      throw std::runtime_error("an argument of " + std::to_string(argument.size) +
                               " bytes doesn't fit its parameter of " + std::to_string(element * held));
    addBytes(argument.content.data(), size, element);
  }

  Machine& machine_;
  Kernel& kernel_;
  std::deque<std::vector<uint8_t>> copies_;
};

Grid gridOf(const Launch& launch) {
  Grid grid{{1, 1, 1}, {1, 1, 1}, static_cast<uint32_t>(launch.items.size())};
  std::copy_n(launch.items.begin(), std::min(launch.items.size(), grid.items.size()), grid.items.begin());
  std::copy_n(launch.group.begin(), std::min(launch.group.size(), grid.group.size()), grid.group.begin());
  return grid;
}

void checkCount(size_t given, const std::vector<kclArgument>& parameters) {
  const auto mayBeLiteral = [](const kclArgument& record) { return record.kind == KCL_ARGUMENT_SAMPLER; };
  const size_t used = offsetCount + given;
  if (used > parameters.size() || !std::all_of(parameters.begin() + used, parameters.end(), mayBeLiteral))
    throw std::runtime_error("the kernel takes " + std::to_string(parameters.size() - offsetCount) +
                             " arguments, not " + std::to_string(given));
}

}  // namespace

Argument Argument::bytes(const void* data, size_t size) {
  Argument argument(Value, size);
  argument.content.assign(static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + size);
  return argument;
}

Argument Argument::buffer(void* data, size_t size, std::string name) {
  Argument argument(Buffer, size);
  argument.data = data;
  argument.name = std::move(name);
  return argument;
}

Argument Argument::image(ImageShape shape, Argument texels) {
  if (texels.kind != Buffer || texels.size != shape.bytes())
    throw std::runtime_error("the image needs a buffer of " + std::to_string(shape.bytes()) + " bytes");
  texels.kind = Image;
  texels.shape = std::move(shape);
  return texels;
}

uint64_t launchKernel(Machine& machine, Kernel kernel, const Launch& launch,
                      const std::vector<Argument>& arguments, const std::vector<kclArgument>* parameters) {
  Layout layout(machine, kernel);
  if (parameters) {
    checkCount(arguments.size(), *parameters);
    for (size_t d = 0; d < offsetCount; ++d)
      layout.addAddress(d < launch.offset.size() ? launch.offset[d] : 0);
  }
  for (size_t i = 0; i < arguments.size(); ++i)
    layout.add(arguments[i], parameters ? &(*parameters)[offsetCount + i] : nullptr);
  // Scalar loads take whole words.
  layout.bytes.resize(roundUp(layout.bytes.size(), sizeof(uint32_t)));

  uint64_t instructions = 0;
  machine.onEnd = [&](Wave& wave) { instructions += wave.steps; };
  machine.run(kernel, gridOf(launch), layout.bytes);
  machine.onEnd = nullptr;
  return instructions;
}

}  // namespace wave
