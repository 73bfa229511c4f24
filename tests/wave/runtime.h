#pragma once
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "kernels/library.h"
#include "runtime_images.h"
#include "wave.h"

// Plays the OpenCL runtime: compiles a program through the library's interface, loads its variables and
// launches its kernels in the wave executor. Whatever is refused or goes wrong is thrown, with the build log.
//
//   wave::Executable program(wave::Language::OpenCl, source, {wave::Chip::Vessa, "-O0"});
//   std::vector<float> x(100), y(100);
//   program.run("saxpy", {{100}, {64}}, {y, x, 2.0f, 100});
namespace wave {

enum class Language : uint8_t { Hsail, LlvmIr, Spir, OpenCl };

// By the ending of a file's name.
std::optional<Language> languageOf(std::string_view fileName);

struct Build {
  Chip chip = Chip::Sabrel;
  std::string options = {};         // for every phase
  std::optional<Model> model = {};  // by default the program's own, and the large one for OpenCL C
  uint64_t firstAddress = 0;        // of the device's memory, if not the machine's usual one
};

// It has as many dimensions as `items` has numbers.
struct Launch {
  std::vector<uint32_t> items;
  std::vector<uint32_t> group;
  std::vector<uint32_t> offset = {};
};

struct Argument {
  enum Kind : uint8_t { Value, Buffer, Local, Null, Image, SamplerState };

  template <class T, class = std::enable_if_t<std::is_arithmetic_v<T>>>
  Argument(T number) : Argument(value(number)) {}
  // A buffer, which the kernel reads and writes in place.
  template <class T>
  Argument(std::vector<T>& elements) : Argument(buffer(elements.data(), elements.size() * sizeof(T))) {}
  Argument(const Sampler& sampler) : Argument(value(objectOf(sampler))) { kind = SamplerState; }
  Argument(std::nullptr_t) : Argument(Null, 0) {}

  // A number, vector or struct as the host has it in memory: a vector of three has four elements.
  template <class T>
  static Argument value(const T& object) {
    return bytes(&object, sizeof object);
  }
  static Argument bytes(const void* data, size_t size);
  static Argument buffer(void* data, size_t size, std::string name = "an argument");
  static Argument local(size_t size) { return {Local, size}; }
  // `texels` is a buffer with just the image's bytes.
  static Argument image(ImageShape shape, Argument texels);

  Kind kind;
  size_t size;
  std::vector<uint8_t> content;  // of a value or sampler
  void* data = nullptr;          // of a buffer or image
  std::string name;              // of a buffer or image, for faults
  ImageShape shape = {};

 private:
  Argument(Kind kind, size_t size) : kind(kind), size(size) {}
};

class Executable {
 public:
  // `program` is text or bitcode. Every kernel becomes device code.
  Executable(Language language, std::string_view program, const Build& build = {});

  // A kernel's name is that in the source, or with "&" that in HSAIL. An empty one means the first kernel.
  void run(const std::string& kernel, const Launch& launch, const std::vector<Argument>& arguments);
  Kernel deviceCode(const std::string& kernel);
  std::string symbolOf(const std::string& kernel);  // as `kclQueryInfo` wants it

  LibraryProgram& library() { return *library_; }
  Model model() const { return model_; }

  std::string log;            // warnings, and whatever else the compiler tells
  std::string printed;        // by `printf`, in all runs
  uint64_t instructions = 0;  // that all waves of the last run executed

 private:
  void keepLog();
  void loadVariables();
  std::vector<kclArgument> parametersOf(const std::string& symbol);

  Language language_;
  Chip chip_;
  Model model_;
  uint64_t firstAddress_;
  std::string firstKernel_;
  std::unique_ptr<LibraryProgram> library_;
  std::vector<uint8_t> variables_;
};

// Runs device code as it is. With `parameters`, the arguments are laid out
// as a kernel of OpenCL expects them, behind the global offsets. Gives the instructions that were executed.
uint64_t launchKernel(Machine& machine, Kernel kernel, const Launch& launch,
                      const std::vector<Argument>& arguments, const std::vector<kclArgument>* parameters);

}  // namespace wave
