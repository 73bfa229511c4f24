#pragma once
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

// Cuts the text of a KIVIL compile unit into tokens. What is a token depends on where in the text it stands.
namespace llvm {
inline namespace kivil {

struct KIVILToken {
  // The characters ";", ":" and "#" are tokens, too, with their own code as the kind.
  enum Kind : int {
    INVALID = -1,  // from a character that can't stand where it does; the last token
    END_OF_INPUT = 0,
    NUMBER = 258,
    TEXT,
    VALUE,
    SAMPLER,
    MEMORY,
    COUNTER,
    INT_ITEM,
    INTLIST_ITEM,
    POINTER,
    IMAGE,
    PRINTF,
    STRING_ITEM,
    FLAG_ITEM,
    SEMAPHORE,
    REFLECTION,
    CONSTARG,
    MESSAGE_ITEM,
    ARGSTART,
    ARGEND,
    MAINSTART,
    FUNC,
    ENDFUNC,
    ENDMAIN,
    MDEF,
    MEND,
    DEBUGSTART,
    DEBUGEND,
    DATASTART,
    DATAEND,
  };
  int kind = END_OF_INPUT;
  std::string_view text;  // as it stands in the input
};

class KIVILMDScanner {
 public:
  // The text outlives the scanner and its tokens.
  explicit KIVILMDScanner(std::string_view text) : rest_(text) {}

  KIVILToken yylex();

 private:
  enum Mode : uint8_t {
    INITIAL,
    IL_BODY,      // lines of a function
    FUNC_HEAD,    // a function's first or last line, up to its semicolon
    FUNC_NAME,    // and behind it
    MACRO_BODY,   // with the rest of the macro's first line
    DEBUG_HEAD,   // the rest of a debug section's first line
    DEBUG_BODY,   // and the others
    ARG_ITEMS,    // lines of a metadata block
    ITEM_FIELDS,  // the rest of such a line
    BLOCK_HEAD,   // the rest of the block's first or last line
    DATA_BODY,    // lines of a data section
    DATA_TAIL,    // the rest of its last one
  };
  struct Rules;
  struct Start;
  struct Keyword;
  static const Rules kRules[];
  static const Start kStarts[];
  static const Keyword kItems[];

  void push(Mode mode) { modes_.push_back(mode); }
  void pop() { modes_.pop_back(); }
  std::string_view take(size_t length);
  KIVILToken take(int kind, size_t length) { return {kind, take(length)}; }

  // For each mode. They give a token, or an empty one that stands for skipped text.
  KIVILToken scanTopLevel();
  KIVILToken scanFunctionLine();
  KIVILToken scanFunctionHead();
  KIVILToken scanMacroLine();
  KIVILToken scanDebugHead();
  KIVILToken scanDebugLine();
  KIVILToken scanItem();
  KIVILToken scanField();
  KIVILToken scanBlockName();
  KIVILToken scanData();
  KIVILToken scanDataTail();
  KIVILToken scanWord();

  std::string_view rest_;
  std::vector<Mode> modes_{INITIAL};
};

// The number that a whole text is, in decimal; none when it is anything else or needs more than 32 bits.
std::optional<uint32_t> getAsUnsignedInteger(std::string_view text);

}  // namespace kivil
}  // namespace llvm
