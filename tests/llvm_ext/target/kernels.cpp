/*
 * Turns snippets of LLVM IR into kernels and compiles them, either by the whole library (compile)
 * or by the code generator alone (generate and generateImage). Both ways pass the text through
 * withDeclarations, so tests may call intrinsics and built-ins without declaring them. The
 * generator's way goes through productOf, which sets up a context and the option words for one
 * compilation. substitute and kernel only build text and come before that.
 */
#include "kernels.h"

#include <set>
#include <sstream>

#include "llvm/IR/Module.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/modules.h"
#include "llvm_ext/support/options.h"
#include "llvm_ext/target/codegen.h"

namespace target_test {
namespace {

// "(float %a, <2 x i32> <i32 1, i32 2>)" gives "float, <2 x i32>".
std::string typesOf(llvm::StringRef arguments) {
  // The text starts at its opening bracket, and the last blank before the value ends the type. In
  // the example the comma at 9 finds lastBlank at 6 and gives "float"; the blanks inside <2 x i32>
  // lie at depth 2 and don't count. "()" has no blank and gives nothing.
  std::string types;
  size_t depth = 0, begin = 1, lastBlank = 0;
  for (size_t i = 0; i == 0 || depth > 0; ++i) {
    const char c = arguments[i];
    if (depth == 1 && c == ' ') lastBlank = i;
    if (depth == 1 && (c == ',' || c == ')') && lastBlank > begin) {
      types += arguments.slice(begin, lastBlank).str() + (c == ',' ? "," : "");
      begin = i + 1;
    }
    depth += llvm::StringRef("(<[{").contains(c) - llvm::StringRef(")>]}").contains(c);
  }
  return types;
}

llvm::HSAIL::Product productOf(const std::string& text, bool is64Bit, bool asText,
                               std::vector<std::string> words) {
  // The context comes first, so that it is destroyed after the module that lives in it.
  // settingsFromOptions reads the words, so options must still be in scope there.
  const llvm::OwnedContext context = llvm::createContext();
  const llvm::OptionScope options(std::move(words));
  std::string log = options.refusal();
  const auto module = llvm::readModule(withDeclarations(text), *context, log);
  if (!log.empty()) throw std::runtime_error(log);
  llvm::HSAIL::Settings settings = llvm::HSAIL::settingsFromOptions();
  settings.is64Bit = is64Bit;
  settings.asText = asText;
  return llvm::HSAIL::generateCode(*module, settings);
}

}  // namespace

std::string withDeclarations(const std::string& text) {
  llvm::SmallVector<llvm::StringRef, 0> lines;
  llvm::StringRef(text).split(lines, '\n');
  const auto nameIn = [](llvm::StringRef line) { return line.split('@').second.split('(').first; };
  // The names point into text, which is why the declarations go to a copy. All definitions are
  // collected before any call is looked at, so a function may be defined behind its first call.
  std::set<llvm::StringRef> known;
  for (const llvm::StringRef line : lines)
    if (line.ltrim().startswith("define") || line.ltrim().startswith("declare")) known.insert(nameIn(line));
  std::string whole = text;
  for (const llvm::StringRef line : lines) {
    const llvm::StringRef call = line.split("call ").second, name = nameIn(call);
    if (!name.empty() && known.insert(name).second)
      whole += "\ndeclare " + call.split('@').first.str() + "@" + name.str() + "(" +
               typesOf(call.substr(name.end() - call.begin())) + ")";
  }
  return whole + "\n";
}

// The search goes on behind each inserted value, so a value that contains its own name can't loop.
// Names later in the list are still replaced inside it.
std::string substitute(std::string text, const std::vector<std::pair<std::string, std::string>>& values) {
  for (const auto& [name, value] : values)
    for (size_t at = 0; (at = text.find("$" + name, at)) != std::string::npos; at += value.size())
      text.replace(at, name.size() + 1, value);
  return text;
}

// The ret gets a line of its own, so a body may end with a label such as "done:". Phis in a body
// call the first block %entry.
std::string kernel(const std::string& parameters, const std::string& body) {
  return "define void @__OpenCL_k_kernel(" + parameters +
         ") {\nentry:\n%id = call i32 @__hsail_get_global_id(i32 0)\n" + body + "\nret void\n}\n";
}

wave::Executable compile(const std::string& text, const wave::Build& build) {
  return wave::Executable(wave::Language::LlvmIr, withDeclarations(text), build);
}

// A failure of the generator is returned, while refused words or text throw.
Generated generate(const std::string& text, bool is64Bit, std::vector<std::string> words) {
  auto [bytes, failure] = productOf(text, is64Bit, /*asText=*/true, std::move(words));
  return {std::move(bytes), std::move(failure)};
}

std::string generateImage(const std::string& text, bool is64Bit) {
  auto [bytes, failure] = productOf(text, is64Bit, /*asText=*/false, {});
  if (!failure.empty()) throw std::runtime_error(failure);
  return bytes;
}

size_t countOf(const std::string& text, const std::string& part) { return llvm::StringRef(text).count(part); }

std::vector<wave::Build> everyBuild() {
  using wave::Chip, wave::Model;
  // Four of the eight combinations, in which any two settings still meet in all four ways: -O3,
  // for example, comes with both chips and with both models.
  return {{Chip::Vessa, "-O0", Model::Large},
          {Chip::Vessa, "-O3", Model::Small},
          {Chip::Sabrel, "-O0", Model::Small},
          {Chip::Sabrel, "-O3", Model::Large}};
}

std::string nameOf(const testing::TestParamInfo<wave::Build>& build) {
  const wave::Build& how = build.param;
  return wave::nameOf(how.chip) + how.options.substr(1) +
         (how.model == wave::Model::Large ? "Large" : "Small");
}

}  // namespace target_test
