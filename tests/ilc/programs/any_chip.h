// Programs on any chip: the executor of its family runs them.
#pragma once
#include <optional>
#include <regex>

#include "wave/runtime_older_shader.h"
#include "wave/runtime_shader.h"

namespace ilc {

// Holds a chip of either family in one value and runs a program's text on it through the runtime
// that fits. A constructor of the chip fills one of its two optionals, and the shader made from
// that chip fills one of its own two in the same way. Later calls go to whichever shader is there,
// so tests can loop over the chips without asking for the family. Memory is bound first and run
// after that.
struct AnyChip {
  AnyChip(wave::Chip chip) : newer(chip) {}
  AnyChip(sc::TargetChip chip) : older(chip) {}

  std::string Name() const { return newer ? std::string(wave::nameOf(*newer)) : sc::FactsOf(*older).name; }
  // An empty optional equals no chip, so an older chip gives false here and true for !=.
  bool operator==(wave::Chip chip) const { return newer == chip; }
  bool operator!=(wave::Chip chip) const { return newer != chip; }
  // Such a chip has one UAV, and only plain ways to fetch.
  bool IsPlain() const { return older && *older < sc::SCCHIP_LARROW; }

  // Just one of the two has a value. Name and IsPlain rely on this when they read the other one
  // unasked.
  std::optional<wave::Chip> newer;
  std::optional<sc::TargetChip> older;  // before the PD family
};

inline const AnyChip kAllChips[] = {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel,
                                    sc::SCCHIP_DRALL,  sc::SCCHIP_TARSK,   sc::SCCHIP_LARROW,
                                    sc::SCCHIP_ZINDAR};

class AnyShader {
 public:
  AnyShader(const std::string& text, const wave::ShaderClient& client)
      : newer_(std::in_place, text, client) {}
  AnyShader(const std::string& text, const AnyChip& chip) {
    if (chip.newer)
      newer_.emplace(text, wave::ShaderClient{*chip.newer});
    else
      older_.emplace(InOlderWords(text), wave::OlderShaderClient{*chip.older});
  }

  void bind(SCUserDataClass kind, uint32_t number, void* data, size_t size) {
    Visit([&](auto& shader) { shader.bind(kind, number, data, size); });
  }
  void bindImage(SCUserDataClass kind, uint32_t number, const wave::ImageShape& shape, void* texels) {
    Visit([&](auto& shader) { shader.bindImage(kind, number, shape, texels); });
  }
  void bindSampler(uint32_t number, const wave::Sampler& sampler) {
    Visit([&](auto& shader) { shader.bindSampler(number, sampler); });
  }
  void run(const std::vector<uint32_t>& items) {
    Visit([&](auto& shader) { shader.run(items); });
  }
  std::string disassembly() const { return newer_ ? newer_->disassembly() : older_->disassembly(); }

 private:
  static std::string InOlderWords(const std::string& text) {
    return std::regex_replace(text, std::regex("dcl_typed_uav"), "dcl_uav");
  }

  // Both branches are compiled whichever shader is there, so f must accept either type, as a
  // generic lambda does.
  template <class F>
  void Visit(F&& f) {
    newer_ ? f(*newer_) : f(*older_);
  }

  std::optional<wave::Shader> newer_;
  std::optional<wave::OlderShader> older_;
};

}  // namespace ilc
