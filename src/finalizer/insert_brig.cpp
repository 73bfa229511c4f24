#include <cstring>
#include <optional>
#include <sstream>
#include <vector>

#include "finalizer/brig_walk.h"
#include "finalizer/hsail_stage.h"
#include "finalizer/loader_map.h"
#include "finalizer/metadata.h"
#include "frame/bif/bif.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/stage.h"
#include "hsail_asm/brig_io.h"
#include "hsail_asm/debug_info.h"
#include "hsail_asm/parser.h"
#include "hsail_asm/validator.h"
#include "kcl_kivil_text.h"
#include "support/text.h"

// From HSAIL text, or from a code generator's BRIG, to what a binary holds of a program.
namespace kivcl::HSAIL {
namespace {

using namespace HSAIL_ASM;

// Reports begin and end with lines of their own, which the log has already.
bool fail(const CompilerStage& stage, std::string_view message) {
  while (!message.empty() && message.front() == '\n') message.remove_prefix(1);
  while (!message.empty() && message.back() == '\n') message.remove_suffix(1);
  kcl::appendLogToCL(stage.compiler, message);
  return false;
}

// ---- metadata ----

// Collects the metadata that a code generator writes behind each kernel, as a block of lines, and stores the
// records made of them.
class MetadataCollector {
 public:
  explicit MetadataCollector(const CompilerStage& stage, std::string_view kernel = {})
      : stage_(stage), kernel_(kernel) {}

  // False when the block isn't metadata or can't be stored.
  bool visit(const Directive& directive);
  bool hasStored() const { return hasStored_; }

 private:
  void startKernel(std::string_view name);
  void addLine(std::string_view line);
  bool storeBlock();
  bool refuse(const std::string& reason = "") const;

  const CompilerStage& stage_;
  const kcl::oclBIFSymbolStruct& symbol_ = kcl::bifSymbol(kcl::BIF_SYMBOL_KERNEL_METADATA);
  std::string kernel_;
  std::string lines_;
  std::string uniqueId_ = "0";
  bool hasStored_ = false;
};

bool MetadataCollector::visit(const Directive& directive) {
  if (const DirectiveExecutable executable = directive) startKernel(executable.name());
  if (BlockStart(directive)) lines_.clear();
  if (const BlockString line = directive) addLine(line.string());
  if (BlockEnd(directive)) return storeBlock();
  return !BlockNumeric(directive) || refuse();
}

// What an earlier program of that name left behind goes. A kernel without a block gets its metadata when it
// is compiled.
void MetadataCollector::startKernel(std::string_view name) {
  kernel_ = name;
  lines_.clear();
  stage_.compiler->cl.removeSymbol(stage_.compiler, stage_.binary, symbol_.gpuSection,
                                   symbol_.name(kernel_).c_str());
}

void MetadataCollector::addLine(std::string_view line) {
  constexpr std::string_view idKey = "uniqueid:";
  if (kcl::startsWith(line, idKey)) uniqueId_ = line.substr(idKey.size());
  lines_.append(";").append(line).append("\n");
}

// The lines belong to a function's text, so they get one around them. Programs may have blocks of other
// kinds.
bool MetadataCollector::storeBlock() {
  if (!kcl::startsWith(lines_, ";ARGSTART")) return true;
  const llvm::CompUnit unit("func " + uniqueId_ + "; __OpenCL_dummy_kernel\nret\n" +
                            "endfunc ; __OpenCL_dummy_kernel\n" + lines_);
  if (!unit.syntaxError().empty()) return refuse(unit.syntaxError() + ".\n");
  if (unit.empty()) return refuse();
  const std::vector<uint8_t> record = serializeMetadata(stage_.binary->target, unit.getKernelMDStruct(0));
  hasStored_ =
      stage_.compiler->cl.insertSymbol(stage_.compiler, stage_.binary, record.data(), record.size(),
                                       symbol_.gpuSection, symbol_.name(kernel_).c_str()) == KCL_SUCCESS;
  return hasStored_ || refuse();
}

bool MetadataCollector::refuse(const std::string& reason) const {
  return fail(stage_, reason + "Error inserting IL metadata into ELF for " + kernel_ + ".");
}

// ---- sections ----

// Variables have their places by their directives, and their values besides, which another program doesn't
// share.
void forgetPlacesOfOtherProgram(const CompilerStage& stage, const BrigContainer& program) {
  for (const BrigSectionId id : {BRIG_SECTION_STRING, BRIG_SECTION_DIRECTIVE}) {
    const BrigSectionImpl& section = *program.sectionById(id);
    const BrigContainer::Bytes stored = storedBrigSection(stage.compiler, stage.binary, id);
    if (stored.size == section.size() && std::memcmp(stored.data, section.data(), stored.size) == 0) continue;
    stage.compiler->cl.removeSymbol(stage.compiler, stage.binary, kLoaderMapSection, kLoaderMapSymbol);
    return;
  }
}

bool insertSection(const CompilerStage& stage, BrigSectionId section, const void* data, size_t size) {
  const BrigSymbol symbol = brigSymbol(section);
  return stage.compiler->cl.insertSymbol(stage.compiler, stage.binary, data, size, symbol.section,
                                         symbol.name.c_str()) == KCL_SUCCESS;
}

bool insertDebugData(const CompilerStage& stage, const BrigContainer& program) {
  std::vector<char> debugData;
  program.ExtractDebugInformationToVector(debugData);
  if (debugData.empty()) debugData = {4, 0, 0, 0};  // a section without items
  return insertSection(stage, BRIG_SECTION_DEBUG, debugData.data(), debugData.size());
}

// Debuggers look for the text under the name that a dump of it has. A program runs without them, too.
void addDebugInfo(const CompilerStage& stage, BrigContainer& program) {
  auto debugInfo =
      BrigDebug::BrigDwarfGenerator::Create("HSAILAsm", "", stage.options->dumpFileRoot + ".txt");
  std::ostringstream errors;
  if (debugInfo.generate(program, errors))
    debugInfo.storeInBrig(program);
  else
    fail(stage, errors.str());
}

}  // namespace

std::optional<bool> insertMetadata(const CompilerStage& stage, const DirectiveKernel& kernel) {
  MetadataCollector metadata(stage, kernel.name());
  const auto next = [&](const Directive& item) {
    return kernel.container()->directives().at(item.brigEnd());
  };
  for (Directive item = next(kernel); item && !DirectiveExecutable(item); item = next(item))
    if (!BlockNumeric(item) && !metadata.visit(item)) return false;
  return metadata.hasStored() ? std::optional<bool>(true) : std::nullopt;
}

bool insertBRIG(CompilerStage& stage, const BrigContainer& program) {
  MetadataCollector metadata(stage);
  bool isStored = true;
  const bool isWhole = walkItems(
      program.directives(), [&](const Directive& directive) { return isStored = metadata.visit(directive); });
  if (!isWhole) return fail(stage, "Error inserting BRIG into ELF: the program is damaged.");
  if (!isStored) return false;
  forgetPlacesOfOtherProgram(stage, program);
  for (const BrigSectionId id :
       {BRIG_SECTION_STRING, BRIG_SECTION_DIRECTIVE, BRIG_SECTION_CODE, BRIG_SECTION_OPERAND}) {
    const BrigSectionImpl& section = *program.sectionById(id);
    isStored = isStored && insertSection(stage, id, section.data(), section.size());
  }
  isStored = isStored && insertDebugData(stage, program);
  return isStored || fail(stage, "Error inserting BRIG into ELF.");
}

bool insertBRIG(CompilerStage& stage, const std::string& image) {
  std::ostringstream errors;
  BrigContainer program;
  const auto from = BrigIO::memoryReadingAdapter(image.data(), image.size(), errors);
  if (BrigIO::load(program, FILE_FORMAT_PLAIN, *from) != 0) return fail(stage, errors.str());
  return insertBRIG(stage, program);
}

bool assemble(CompilerStage& stage, std::string_view text) {
  BrigContainer program;
  std::string report;
  if (!HSAIL_ASM::assemble(text, program, &report)) return fail(stage, report);
  Validator validator(program);
  if (!validator.validate()) return fail(stage, validator.getErrorMsg(text));
  if (stage.options && stage.options->boolean("g")) addDebugInfo(stage, program);
  return insertBRIG(stage, program);
}

}  // namespace kivcl::HSAIL
