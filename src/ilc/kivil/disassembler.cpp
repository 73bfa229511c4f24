// Writes token streams as text: an instruction's line is its keyword, its modifiers as their table tells, and
// its operands. A few instructions have lines of their own.
#include "ilc/kivil/disassembler.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <map>

#include "ilc/kivil/lanes.h"
#include "ilc/kivil/modifiers.h"
#include "ilc/kivil/operand_text.h"
#include "support/text.h"

namespace ilc::kivil {
namespace {

constexpr const char* kStages[] = {"vs", "ps", "gs", "cs", "hs", "ds"};
constexpr const char kChannels[] = "xyzw";

// How an instruction moves the lines from itself on, and those behind it.
struct Indentation {
  int before, after;
};

Indentation indentationOf(Opcode opcode) {
  switch (opcode) {
    case il_else:
    case il_func:
    case il_case:
    case il_default:
      return {-1, 1};
    case il_endif:
    case il_endloop:
    case il_ret:
    case il_endswitch:
    case il_endfunc:
    case il_endphase:
      return {-1, 0};
    case il_ifc:
    case il_ifnz:
    case il_loop:
    case il_if_logicalz:
    case il_if_logicalnz:
    case il_whileloop:
    case il_switch:
      return {0, 1};
    default:
      return {0, 0};
  }
}

class Disassembler {
 public:
  Disassembler(const uint32_t* tokens, size_t count, const std::function<void(const std::string&)>& print)
      : reader_(tokens, count), print_(print) {}

  void run() {
    const std::optional<size_t> program = reader_.findProgram();
    // Without a program there may still be macros.
    printStatements(0, program.value_or(reader_.size()));
    if (!program) return;
    const Version version(reader_.tokens()[*program + 1]);
    isPixelProgram_ = version.stage == Version::Pixel;
    const char* stage =
        version.stage < std::size(kStages) ? kStages[version.stage] : "!!!invalidShaderType!!!";
    add("il_%s_%d_%d", stage, version.major, version.minor);
    endLine();
    isInProgram_ = true;
    printStatements(*program + 2, reader_.size());
  }

 private:
  void printStatements(size_t position, size_t end) {
    while (position < end) {
      const std::optional<size_t> next = reader_.read(position, statement_);
      if (next) {
        printStatement();
        if (isInProgram_ && statement_.opcode == il_end) return;
        position = *next;
      } else if (!info(statement_.opcode).name) {
        printUnknown(statement_.opcode);
        ++position;
      } else {
        line_ = std::string("!!!") + reader_.fault() + "!!!";
        return endLine();
      }
    }
  }

  void printUnknown(uint32_t opcode) {
    if (opcode >= 1 && opcode < kOpcodeCount) {
      add("missed: %d", opcode);
      endLine();
    }
    line_ += "!!!unknownOpcode!!!";
    endLine();
    precise_ = 0;
  }

  // ---- lines ----

  __attribute__((format(printf, 2, 3))) void add(const char* format, ...) {
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    line_ += text;
  }

  void endLine() {
    line_ += '\n';
    print_(line_);
    line_.clear();
  }

  void printStatement() {
    switch (statement_.opcode) {
      case il_prec:
        precise_ = statement_.field(16, 4);
        return;
      case il_comment:
        return printComment();
      default:
        break;
    }
    const Indentation indentation = indentationOf(statement_.opcode);
    level_ = std::max(0, level_ + indentation.before);
    checkArena();
    indent(level_);
    if (statement_.isImmediateBuffer()) return printImmediateBuffer();
    line_ += keyword();
    printPrecision();
    printModifiers();
    printOperands();
    endLine();
    level_ += indentation.after;
    noteDeclaration();
  }

  // Texts may be nested deep, and their lines are indented by as much.
  void indent(int level) { line_.append(4 * (level % 192), ' '); }

  const char* keyword() const {
    switch (statement_.opcode) {
      case il_dcl_input_custom:
        return "dcl_input";
      case il_init_shared_registers_2:
        return "init_shared_registers";
      case il_semaphore_wait:
        return "op_semaphore_wait";
      default:
        return info(statement_.opcode).name;
    }
  }

  void printPrecision() {
    if (precise_ == 0) return;
    line_ += "_prec";
    if (precise_ != 15) {
      line_ += '(';
      addChannels(precise_);
      line_ += ')';
    }
    precise_ = 0;
  }

  void addChannels(uint32_t channels) {
    for (int channel = 0; channel < 4; ++channel)
      if (channels >> channel & 1) line_ += kChannels[channel];
  }

  void printComment() {
    if (statement_.tokenCount <= 2) return;
    indent(level_);
    line_ += ';';
    line_ += statement_.comment;
    endLine();
  }

  void printImmediateBuffer() {
    add("dcl_immed_cbcount = %zu ", statement_.values.size());
    endLine();
    for (const uint32_t value : statement_.values) {
      indent(level_ + 1);
      add(" 0x%x ", value);
      endLine();
    }
  }

  // ---- UAVs ----

  // An atomic on an arena is told from others by its declaration alone.
  void checkArena() {
    if (!isInProgram_ || info(statement_.opcode).group != Group::UavAtomic || !statement_.field(31, 1))
      return;
    const uint32_t uav = statement_.field(16, 10);
    if (uavs_.count(uav) != 0 || statement_.isIndirect()) return;
    add("!!!UAV id %d is not declared!!!", uav);
    endLine();
  }

  void noteDeclaration() {
    uint32_t uav = 0;
    switch (statement_.opcode) {
      case il_dcl_uav:
        uav = statement_.field(16, 4);
        break;
      case il_dcl_raw_uav:
      case il_dcl_struct_uav:
        uav = statement_.control();
        break;
      case il_dcl_arena_uav:
      case il_dcl_typed_uav:
      case il_dcl_typeless_uav:
        uav = statement_.field(16, 10);
        break;
      default:
        return;
    }
    const bool isArena = statement_.opcode == il_dcl_arena_uav;
    if (uav > 1023) {
      add("!!!UAV id %d not in range [0 - 1023]!!!", uav);
      endLine();
    } else if (uavs_.emplace(uav, isArena).first->second != isArena) {
      add("!!!UAV id %d declared as both arena and non-arena!!!", uav);
      endLine();
    }
  }

  // ---- modifiers ----

  void printModifiers() {
    for (const Modifier* const* modifier = modifiersOf(info(statement_.opcode).group); *modifier; ++modifier)
      if (const std::optional<uint32_t> value = valueOf(**modifier, statement_))
        printModifier(**modifier, *value);
    if (statement_.opcode == il_dcl_input_custom) line_ += "_interp(custom)";
  }

  bool isLeftOut(const Modifier& modifier, uint32_t value) const {
    if (modifier.flags & Modifier::Unwritten) return true;
    if (value != 0) return false;
    if (modifier.flags & Modifier::Direct) return statement_.isIndirect();
    if (!(modifier.flags & Modifier::IfSet)) return false;
    // A word of modifiers that is there without saying anything shows by a name for 0, if there is one.
    return modifier.place != Modifier::Primary || *statement_.primary != 0 ||
           modifier.names->nameOf(0)->empty();
  }

  void printModifier(const Modifier& modifier, uint32_t value) {
    if (isLeftOut(modifier, value)) return;
    const std::string text(modifier.text, strcspn(modifier.text, "/"));
    const auto addNumber = [&](const char* format, auto number) {
      line_ += text;
      add(format, number);
    };
    switch (modifier.form()) {
      case Modifier::Flag:
        if (value != 0) line_ += text;
        return;
      case Modifier::Number:
        return addNumber("(%u)", value);
      case Modifier::Hex:
        return addNumber("(0x%x)", value);
      case Modifier::Name:
      case Modifier::CompareWith:
        line_ += text + '(' + nameOf(modifier, value) + ')';
        return;
      case Modifier::Kind: {
        const char* suffix = statement_.field(31, 1) ? ",unnorm)" : ")";
        line_ += text + '(' + nameOf(modifier, value) + suffix;
        return;
      }
      case Modifier::Word:
        if (statement_.opcode == il_dcl_lds_sharing_mode) line_ += ' ';
        if (const std::optional<std::string_view> name = modifier.names->nameOf(value); !name)
          line_ += modifier.names->mark;
        else if (!name->empty())
          line_ += '_' + std::string(*name);
        return;
      case Modifier::Fixed71:
        return addFixed(text, value, 7, 1);
      case Modifier::Fixed34:
        return addFixed(text, value, 3, 4);
      case Modifier::TexelOffsets:
        line_ += text + '(' + fixed(value & 0xFF, 7, 1) + ',' + fixed(value >> 8 & 0xFF, 7, 1) + ',' +
                 fixed(value >> 16 & 0xFF, 7, 1) + ')';
        return;
      case Modifier::Unroll:
        if ((value & 0xFFF) != 0) addNumber("(%u)", value == 0x1FFF ? 0 : value & 0xFFF);
        return;
      case Modifier::Arena:
        if (value != 0 && !statement_.primary) line_ += text;
        return;
      case Modifier::Address64:
        if (value != 0) line_ += text + "(64)";
        return;
      case Modifier::LanePattern:
        line_ += textOfLanes(statement_);
        return;
      case Modifier::InitialValue:
        return add(" %di", value);
      case Modifier::GlobalFlags:
        return printGlobalFlags(modifier, value);
      default:
        return;
    }
  }

  static std::string nameOf(const Modifier& modifier, uint32_t value) {
    return std::string(modifier.names->nameOf(value).value_or(modifier.names->mark));
  }

  static std::string fixed(uint32_t value, int integerBits, int fractionBits) {
    const int unused = 32 - integerBits - fractionBits;
    const int32_t number = static_cast<int32_t>(value << unused) >> unused;
    return kcl::ShFloatToString(static_cast<float>(number) / (1 << fractionBits));
  }

  void addFixed(const std::string& text, uint32_t value, int integerBits, int fractionBits) {
    line_ += text + '(' + fixed(value, integerBits, fractionBits) + ')';
  }

  void printGlobalFlags(const Modifier& modifier, uint32_t value) {
    const char* separator = " ";
    for (uint32_t bit = 0; const std::optional<std::string_view> name = modifier.names->nameOf(bit); ++bit)
      if (value >> bit & 1) {
        line_ += separator;
        line_ += *name;
        separator = " | ";
      }
  }

  // ---- operands ----

  void printOperands() {
    const char* operands = info(statement_.opcode).operands;
    switch (statement_.opcode) {
      case il_mcall:
        return printMacroCall();
      case il_dcl_num_icp:
      case il_dcl_num_ocp:
        return add("%u", statement_.values[0]);
      case il_dcl_max_tessfactor:
        line_ += literal(statement_.values[0], true) + 'f';
        return;
      case il_dcl_gws_thread_count:
        return add(" %di", statement_.values[0]);
      default:
        break;
    }
    separator_ = " ";
    if (!statement_.destinations.empty()) line_ += textOfResultModifiers(statement_.destinations[0]);
    for (const Destination& destination : statement_.destinations)
      printNext(textOf(destination, isPixelProgram_));
    for (const Source& source : statement_.sources) printNext(textOf(source, isPixelProgram_));
    printValues(operands);
    if (statement_.opcode == il_dcl_num_thread_per_group) line_ += ' ';
  }

  void printNext(const std::string& text) {
    line_ += separator_ + text;
    separator_ = ", ";
  }

  void printValues(const char* operands) {
    const bool isFloat = statement_.opcode == il_def && !statement_.destinations[0].holdsIntegers();
    size_t next = 0;
    for (; *operands; ++operands) switch (*operands) {
        case 'N':
          printNext(std::to_string(statement_.control()));
          break;
        case 'W':
          ++next;
          break;
        case 'L':
          if (statement_.opcode == il_dcl_interface_ptr)
            add("[%u]", statement_.values[next++]);
          else
            printNext(std::to_string(statement_.values[next++]));
          break;
        case 'X':
          printNext(literal(statement_.values[next++], isFloat));
          break;
        case '#':
          for (const uint32_t value : statement_.values) printNext(std::to_string(value));
          break;
        case '*':
          printList(next);
          break;
      }
  }

  std::string literal(uint32_t value, bool isFloat) const {
    const bool isFinite = (value & 0x7F800000) != 0x7F800000;
    if (isFloat && isFinite) {
      float number;
      std::memcpy(&number, &value, sizeof number);
      return kcl::ShFloatToString(number);
    }
    if (statement_.opcode == il_def && !isFloat) return std::to_string(value);
    char text[16];
    snprintf(text, sizeof text, "0x%08X", value);
    return text;
  }

  void printList(size_t first) {
    line_ += " = { ";
    separator_ = "";
    for (size_t i = first; i < statement_.values.size(); ++i) printNext(std::to_string(statement_.values[i]));
    line_ += " }";
  }

  void printMacroCall() {
    line_ += '(';
    separator_ = "";
    for (const Destination& destination : statement_.destinations) {
      line_ += separator_;
      line_ += textOfResultModifiers(destination);
      line_ += ' ' + textOf(destination, isPixelProgram_);
      separator_ = ",";
    }
    line_ += "),(";
    separator_ = "";
    for (const Source& source : statement_.sources) {
      line_ += separator_ + textOf(source, isPixelProgram_);
      separator_ = ",";
    }
    line_ += ')';
  }

  TokenReader reader_;
  const std::function<void(const std::string&)>& print_;
  Statement statement_;
  std::string line_, separator_;
  bool isPixelProgram_ = false, isInProgram_ = false;
  int level_ = 0;
  uint32_t precise_ = 0;           // channels that the next instruction computes precisely
  std::map<uint32_t, bool> uavs_;  // the declared ones; whether they are arenas
};

}  // namespace

void disassemble(const uint32_t* tokens, size_t count, const std::function<void(const std::string&)>& print) {
  if (tokens && count != 0) Disassembler(tokens, count, print).run();
}

}  // namespace ilc::kivil
