#include "sc/brig/hsail.h"

#include "hsail_asm/parser.h"
#include "sc/brig/passes.h"
#include "sc/ir/print.h"

namespace {

HSAIL_ASM::DirectiveKernel FirstKernel(const HSAIL_ASM::BrigContainer& program) {
  for (HSAIL_ASM::Directive d : program.directives())
    if (HSAIL_ASM::DirectiveKernel kernel = d) return kernel;
  return {};
}

}  // namespace

HsailProgram::HsailProgram(std::string_view text, SCTargetChip chip, const uint32_t* clientOptions)
    : compiler_(chip, clientOptions) {
  const bool hasVersion = text.find("version ") != std::string_view::npos;
  std::string errors;
  if (!HSAIL_ASM::assemble((hasVersion ? "" : "version 0:95:$full:$large;\n") + std::string(text), brig_,
                           &errors))
    throw std::runtime_error(errors);
  translator_ =
      compiler_->passArena.New<BrigTranslator>(brig_, FirstKernel(brig_).brigOffset(), compiler_.get());
  translator_->Translate();
}

void HsailProgram::BuildGraph(bool structured) {
  SCInlineAllCalls(*translator_);
  SCBuildCFG(&cfg());
  SCRefuseUnsupported(&cfg());
  cfg().structured = structured && SCAnalyzeStructure(&cfg());
  SCBuildSSA(&cfg());
}

std::string HsailProgram::Text() const { return ToText(*compiler_.compiler.cfg); }
