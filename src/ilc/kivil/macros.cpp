// Copies a program statement by statement. A macro's call moves its sources to temporaries, copies the
// macro's statements with temporaries and literals of their own, and moves the results to the call's
// destinations. An outline macro becomes a function, whose call stands between the moves.
#include "ilc/kivil/macros.h"

#include <algorithm>
#include <map>
#include <optional>
#include <unordered_map>

#include "ilc/kivil/statement.h"

namespace ilc::kivil {
namespace {

constexpr int kMaxDepth = 64;
constexpr size_t kMaxRepeatedSteps = 1 << 20;
constexpr size_t kMaxStepsOfFunctions = 1 << 15;

struct Broken {};
struct TooLong {};  // with functions in the place of their calls

// The numbers of a macro's registers in the place where it is copied.
struct Scope {
  int32_t inputs, outputs, temps, literals;
};

struct Macro {
  uint32_t inputs, outputs;
  bool isOutline;
  size_t begin, end = 0;                                 // positions of the statements
  std::unordered_map<int32_t, int32_t> temps, literals;  // in order of their first use
  std::optional<Scope> scope;                            // of an outline macro
  uint32_t function = 0;
};

struct Function {
  size_t begin, end = 0;
  bool returnsWithin = false;  // from an if, a loop or a switch
  bool isOpen = false;         // its statements are being copied
};

class MacroExpander {
 public:
  MacroExpander(const uint32_t* tokens, size_t count, bool copiesFunctions)
      : reader_(tokens, count), copiesFunctions_(copiesFunctions) {}

  MacroExpansion run() {
    try {
      expand();
    } catch (const Broken&) {
      result_.status = MacroExpansion::Broken;
    }
    return std::move(result_);
  }

 private:
  void expand() {
    const std::optional<size_t> program = reader_.findProgram();
    if (!program) throw Broken();
    const size_t begin = *program + 2;
    scan(0, *program);
    scan(begin, reader_.size());
    maxSteps_ = reader_.size() + kMaxRepeatedSteps;

    put(reader_.tokens()[*program]);
    put(reader_.tokens()[*program + 1]);
    copy(begin, reader_.size(), nullptr, nullptr, 0);
    if (!hasEndMain_ && functions_.empty()) put(il_endmain);
    // The newest come first.
    for (auto number = order_.rbegin(); number != order_.rend(); ++number) putFunction(macros_.at(*number));
    put(il_end);
  }

  void put(uint32_t word) { result_.tokens.push_back(word); }

  size_t read(size_t position, Statement& statement) {
    const std::optional<size_t> next = reader_.read(position, statement);
    if (!next) throw Broken();
    return *next;
  }

  // ---- what there is ----

  void scan(size_t position, size_t end) {
    Statement statement;
    Macro* macro = nullptr;
    while (position < end) {
      const size_t start = position;
      position = read(position, statement);
      if (statement.opcode == il_mend) {
        if (!macro) throw Broken();
        macro->end = start;
        behindMacro_[macroStart_] = position;
        macro = nullptr;
      } else if (statement.opcode == il_mdef) {
        if (macro) throw Broken();
        macroStart_ = start;
        macro = &addMacro(statement, position);
      } else if (macro) {
        forEachRegister(statement, [&](const Operand& operand) { note(operand, *macro); });
      } else {
        forEachRegister(statement, [&](const Operand& operand) { note(operand); });
        scanFlow(statement, start, position);
        if (statement.opcode == il_end) return;
      }
    }
    if (macro) throw Broken();
  }

  Macro& addMacro(const Statement& definition, size_t begin) {
    const uint32_t number = definition.control(), counts = definition.values[0];
    const Macro macro{counts & 0xFF, counts >> 8 & 0xFF, (counts >> 16 & 1) != 0, begin, 0, {}, {}, {}, 0};
    const auto [place, isNew] = macros_.emplace(number, macro);
    if (isNew) {
      order_.push_back(number);
      return place->second;
    }
    repeated_ = macro;  // the first definition holds
    return repeated_;
  }

  static void note(const Operand& operand, Macro& macro) {
    auto* numbers = operand.file == RegisterFile::Temp      ? &macro.temps
                    : operand.file == RegisterFile::Literal ? &macro.literals
                                                            : nullptr;
    if (numbers) numbers->emplace(operand.number(), static_cast<int32_t>(numbers->size()));
  }

  void note(const Operand& operand) {
    if (operand.file == RegisterFile::Temp) nextTemp_ = std::max(nextTemp_, operand.number() + 1);
    if (operand.file == RegisterFile::Literal) nextLiteral_ = std::max(nextLiteral_, operand.number() + 1);
  }

  void scanFlow(const Statement& statement, size_t start, size_t next) {
    switch (statement.opcode) {
      case il_ifc:
      case il_ifnz:
      case il_if_logicalz:
      case il_if_logicalnz:
      case il_loop:
      case il_whileloop:
      case il_switch:
        ++openFlow_;
        return;
      case il_endif:
      case il_endloop:
      case il_endswitch:
        --openFlow_;
        return;
      case il_func:
        openFlow_ = 0;
        function_ = &functions_[statement.values[0]];
        *function_ = {next};
        nextFunction_ = std::max(nextFunction_, statement.values[0] + 1);
        return;
      case il_ret_dyn:
      case il_ret_logicalz:
      case il_ret_logicalnz:
        if (function_) function_->returnsWithin = true;
        return;
      case il_ret:
      case il_endfunc:
        if (!function_) return;
        function_->returnsWithin |= openFlow_ != 0;
        if (function_->end == 0 && openFlow_ == 0) function_->end = start;
        return;
      default:
        return;
    }
  }

  // Calls `action` with every operand, and with those that index others.
  template <class Action>
  static void forEachRegister(const Statement& statement, Action action) {
    for (const Destination& destination : statement.destinations) forEachRegister(destination, action);
    for (const Source& source : statement.sources) forEachRegister(source, action);
  }

  template <class Action>
  static void forEachRegister(const Operand& operand, Action action) {
    action(operand);
    for (const Index* index : {&operand.index, &operand.second})
      if (index->baseRegister) forEachRegister(*index->baseRegister, action);
  }

  // ---- copying ----

  // `macro` and `scope` tell where the statements come from; null for the program's own.
  void copy(size_t position, size_t end, const Macro* macro, const Scope* scope, int depth) {
    if (depth == kMaxDepth) throw Broken();
    Statement statement;
    while (position < end) {
      if (++steps_ > maxSteps_) throw Broken();
      const size_t start = position;
      position = read(position, statement);
      switch (statement.opcode) {
        case il_mdef:
          position = behindMacro_.at(start);
          break;
        case il_mcall:
          expandCall(statement, macro, scope, depth);
          break;
        case il_call:
          copyCall(statement, macro, scope, depth);
          break;
        case il_end:
          return;
        case il_endmain:
          hasEndMain_ = true;
          [[fallthrough]];
        default:
          copyWords(statement, 0, statement.tokenCount, macro, scope);
      }
    }
  }

  // Copies some of a statement's words. Their registers get the numbers that they have in the scope.
  void copyWords(const Statement& statement, size_t begin, size_t end, const Macro* macro,
                 const Scope* scope) {
    const size_t start = result_.tokens.size();
    result_.tokens.insert(result_.tokens.end(), statement.tokens + begin, statement.tokens + end);
    if (!macro) return;
    forEachRegister(statement, [&](const Operand& operand) {
      if (begin <= operand.position && operand.position < end)
        renumber(operand, result_.tokens[start + operand.position - begin], *macro, *scope);
    });
  }

  static void renumber(const Operand& operand, uint32_t& word, const Macro& macro, const Scope& scope) {
    constexpr uint32_t kFileAndNumber = 0x3FFFFF, kNegative = 1 << 27;
    RegisterFile file = RegisterFile::Temp;
    int32_t number = operand.number();
    switch (operand.file) {
      case RegisterFile::Temp:
        number = scope.temps + macro.temps.at(number);
        break;
      case RegisterFile::Literal:
        number = scope.literals + macro.literals.at(number);
        file = RegisterFile::Literal;
        break;
      case RegisterFile::MacroInput:
        number += scope.inputs;
        break;
      case RegisterFile::MacroOutput:
        number += scope.outputs;
        break;
      default:
        return;
    }
    if (number > 0xFFFF) throw Broken();
    word = (word & ~(kFileAndNumber | kNegative)) | static_cast<uint32_t>(file) << 16 | number;
  }

  void copyCall(const Statement& call, const Macro* macro, const Scope* scope, int depth) {
    const auto function = functions_.find(call.values[0]);
    const bool staysCall = !copiesFunctions_ || function == functions_.end() ||
                           function->second.returnsWithin || function->second.end == 0 ||
                           function->second.isOpen;
    if (staysCall) return copyWords(call, 0, call.tokenCount, macro, scope);
    if (steps_ > reader_.size() + kMaxStepsOfFunctions) throw TooLong();
    function->second.isOpen = true;
    copy(function->second.begin, function->second.end, nullptr, nullptr, depth + 1);
    function->second.isOpen = false;
  }

  // ---- macros ----

  Scope takeScope(const Macro& macro) {
    const auto inputs = static_cast<int32_t>(macro.inputs), outputs = static_cast<int32_t>(macro.outputs);
    const Scope scope{nextTemp_, nextTemp_ + inputs, nextTemp_ + inputs + outputs, nextLiteral_};
    nextTemp_ = scope.temps + static_cast<int32_t>(macro.temps.size());
    nextLiteral_ += static_cast<int32_t>(macro.literals.size());
    return scope;
  }

  const Scope& outlineScope(Macro& macro) {
    if (!macro.scope) {
      macro.scope = takeScope(macro);
      macro.function = nextFunction_++;
    }
    return *macro.scope;
  }

  void refuse(const Statement& call, MacroExpansion::Status status, const Macro* macro, const Scope* scope) {
    result_.status = status;
    result_.macro = call.control();
    copyWords(call, 0, call.tokenCount, macro, scope);
  }

  // `caller` and `scope` say what the operands' registers are.
  void expandCall(const Statement& call, const Macro* caller, const Scope* scope, int depth) {
    const auto found = macros_.find(call.control());
    if (found == macros_.end()) return refuse(call, MacroExpansion::UndefinedMacro, caller, scope);
    Macro& macro = found->second;
    if (call.sources.size() != macro.inputs || call.destinations.size() != macro.outputs)
      return refuse(call, MacroExpansion::WrongCounts, caller, scope);

    const Scope inner = macro.isOutline ? outlineScope(macro) : takeScope(macro);
    for (size_t i = 0; i < call.sources.size(); ++i) {
      const bool isLast = i + 1 == call.sources.size();
      put(il_mov);
      putTemp(inner.inputs + i);
      copyWords(call, call.sources[i].position, isLast ? call.tokenCount : call.sources[i + 1].position,
                caller, scope);
    }
    if (macro.isOutline) {
      put(il_call);
      put(macro.function);
    } else {
      copy(macro.begin, macro.end, &macro, &inner, depth + 1);
    }
    for (size_t i = 0; i < call.destinations.size(); ++i) {
      const size_t end = i + 1 < call.destinations.size() ? call.destinations[i + 1].position
                         : !call.sources.empty()          ? call.sources[0].position
                                                          : call.tokenCount;
      put(il_mov);
      copyWords(call, call.destinations[i].position, end, caller, scope);
      putTemp(inner.outputs + i);
    }
  }

  void putTemp(size_t number) {
    if (number > 0xFFFF) throw Broken();
    put(static_cast<uint32_t>(RegisterFile::Temp) << 16 | static_cast<uint32_t>(number));
  }

  void putFunction(Macro& macro) {
    if (!macro.isOutline) return;
    const Scope& scope = outlineScope(macro);
    put(il_func);
    put(macro.function);
    copy(macro.begin, macro.end, &macro, &scope, 0);
    put(il_ret_dyn);
    put(il_endfunc);
  }

  TokenReader reader_;
  const bool copiesFunctions_;
  MacroExpansion result_;
  std::map<uint32_t, Macro> macros_;
  std::vector<uint32_t> order_;  // of their definitions
  Macro repeated_;
  size_t macroStart_ = 0;
  std::unordered_map<size_t, size_t> behindMacro_;  // by the definition's position
  std::unordered_map<uint32_t, Function> functions_;
  Function* function_ = nullptr;  // the one that is being scanned
  int openFlow_ = 0;
  int32_t nextTemp_ = 0, nextLiteral_ = 0;
  uint32_t nextFunction_ = 1;
  bool hasEndMain_ = false;
  size_t steps_ = 0, maxSteps_ = 0;
};

}  // namespace

MacroExpansion expandMacros(const uint32_t* tokens, size_t count) {
  try {
    return MacroExpander(tokens, count, true).run();
  } catch (const TooLong&) {
    return MacroExpander(tokens, count, false).run();
  }
}

}  // namespace ilc::kivil
