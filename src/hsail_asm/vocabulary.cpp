/*
 * Finds the longest HSAIL word at the start of a text by walking a tree of characters built at
 * compile time. A list class gives token kinds to the enumerations it covers and may add words of
 * its own; growTree runs the texts of brig_enums.def through the list and stores the accepted ones
 * in a WordTree. The match functions differ in the tree they hand to longestWord, which keeps the
 * last complete word it passes. The trees are constants, so lookups share no mutable state and
 * need no set-up call.
 */
#include "hsail_asm/vocabulary.h"

#include <array>
#include <cstdint>

#include "hsail_asm/scanner.h"

namespace HSAIL_ASM {
namespace {

// ---- the lists ----
// A list says which kind of token the texts of an enumeration are, kNoWord for those that it leaves out, and
// adds the words that stand for no number of BRIG.

constexpr ETokens kNoWord = ETokens(0);
constexpr int kNoValue = WordMatch::kNoValue;

// One hand-written entry of a list. The value stays kNoValue where the kind says enough;
// "normalized" and "unnormalized" share a kind and are told apart by 1 and 0.
struct ExtraWord {
  std::string_view text;
  ETokens kind;
  int value = kNoValue;
};

// growTree calls kindOf with the values of the enumerations, and overload resolution gives the
// answer: an exact overload beats the template, so an enumeration without one is left out.
struct TokenWords {
  template <class Other>
  static constexpr ETokens kindOf(Other) {
    return kNoWord;
  }
  static constexpr ETokens kindOf(BrigSamplerBoundaryMode) { return EBoundaryModeWord; }
  static constexpr ETokens kindOf(BrigSamplerFilter) { return EFilterModeWord; }
  static constexpr ETokens kindOf(BrigLinkage) { return ELinkageWord; }
  static constexpr ETokens kindOf(BrigControlDirective) { return EControlWord; }
  static constexpr ETokens kindOf(BrigSegment segment) {
    return segment == BRIG_SEGMENT_EXTSPACE0 ? kNoWord : ESegmentWord;  // region is a suffix only
  }
  static constexpr ETokens kindOf(BrigOpcode opcode) {
    switch (opcode) {
      case BRIG_OPCODE_COMBINE:
      case BRIG_OPCODE_EXPAND:
      case BRIG_OPCODE_LD:
      case BRIG_OPCODE_ST:
      case BRIG_OPCODE_QRNLD:
      case BRIG_OPCODE_QRNST:
        return EMnemonicVx;
      default:
        return EMnemonic;
    }
  }

  // A word here must differ from the enumeration texts that kindOf accepts, or add stops the
  // build. "width" may stand in SuffixWords as well, because each list has its own tree.
  static constexpr ExtraWord kExtra[] = {
      {"version", EWordVersion},
      {"kernel", EWordKernel},
      {"function", EWordFunction},
      {"pragma", EWordPragma},
      {"section", EWordSection},
      {"rti", EWordRti},
      {"loc", EWordLoc},
      {"const", EWordConst},
      {"align", EWordAlign},
      {"extension", EWordExtension},
      {"file", EWordFile},
      {"width", EWordWidth},
      {"height", EWordHeight},
      {"depth", EWordDepth},
      {"format", EWordFormat},
      {"order", EWordOrder},
      {"boundaryU", EWordBoundaryU},
      {"boundaryV", EWordBoundaryV},
      {"boundaryW", EWordBoundaryW},
      {"coord", EWordCoord},
      {"filter", EWordFilter},
      {"unnormalized", ECoordModeWord, 0},
      {"normalized", ECoordModeWord, 1},
      {"block", EWordBlock},
      {"blocknumeric", EWordBlockNumeric},
      {"blockstring", EWordBlockString},
      {"endblock", EWordEndBlock},
      {"fbar", EWordFbar},
      {"labeltargets", EWordLabelTargets},
      {"signature", EWordSignature},
      {"all", EWordAll},
      {"fbarrier", EWordFbarrier},
      {"flat", ESegmentWord, BRIG_SEGMENT_FLAT},
      {"WAVESIZE", EWordWavesize},
  };
};

struct SuffixWords {
  template <class Other>
  static constexpr ETokens kindOf(Other) {
    return kNoWord;
  }
  static constexpr ETokens kindOf(BrigTypeX) { return EModDataType; }
  static constexpr ETokens kindOf(BrigPack) { return EModPacking; }
  static constexpr ETokens kindOf(BrigMemoryOrder) { return EModMemoryOrder; }
  static constexpr ETokens kindOf(BrigMemoryScope) { return EModMemoryScope; }
  static constexpr ETokens kindOf(BrigAtomicOperation) { return EModAtomicOp; }
  static constexpr ETokens kindOf(BrigSegment) { return EModSegment; }
  static constexpr ETokens kindOf(BrigRound) { return EModRounding; }
  static constexpr ETokens kindOf(BrigCompareOperation) { return EModCompare; }
  static constexpr ETokens kindOf(BrigImageGeometry) { return EModGeometry; }
  static constexpr ETokens kindOf(BrigMemoryFence) { return EModFenceSegments; }

  static constexpr ExtraWord kExtra[] = {
      {"width", EModWidth},        {"equiv", EModEquiv},      {"ftz", EModFtz},
      {"v2", EModVectorSize, 2},   {"v3", EModVectorSize, 3}, {"v4", EModVectorSize, 4},
      {"aligned", EModAligned, 1},
  };
};

struct TargetOptions {
  template <class Other>
  static constexpr ETokens kindOf(Other) {
    return kNoWord;
  }
  static constexpr ETokens kindOf(BrigMachineModel) { return EMachineModelOption; }
  static constexpr ETokens kindOf(BrigProfile) { return EProfileOption; }
  // An empty std::array, since a plain array can't have size 0 and growTree still loops over
  // kExtra.
  static constexpr std::array<ExtraWord, 0> kExtra{};
};

// The words of one enumeration.
template <class Enum, ETokens Kind>
struct WordsOf {
  template <class Other>
  static constexpr ETokens kindOf(Other) {
    return std::is_same_v<Enum, Other> ? Kind : kNoWord;
  }
  static constexpr std::array<ExtraWord, 0> kExtra{};
};

// ---- a list as a tree of characters ----

// One character after others. Nodes 0 to 127 are the first characters of words, by their codes; the nodes of
// later characters follow. No word begins with NUL, so 0 means none.
struct Node {
  char character = 0;
  // Eight bits wide, and add casts to it, so an ETokens value above 255 would be cut off silently.
  uint8_t kind = kNoWord;  // of the word that ends here
  // Children form a linked list through nextSibling. The 16-bit indices limit a tree to 65536
  // nodes.
  uint16_t firstChild = 0;
  uint16_t nextSibling = 0;
  int32_t value = kNoValue;
};
constexpr size_t kFirstCharacters = 128;

// Returns 0 when no child has the character, which callers take as the end of the path.
constexpr size_t childOf(const Node* nodes, size_t parent, char character) {
  size_t child = nodes[parent].firstChild;
  while (child && nodes[child].character != character) child = nodes[child].nextSibling;
  return child;
}

// Notes each complete word on the way and goes on, so a later, longer one replaces it. Of "block"
// and "blocknumeric", the text "blocknum" yields "block" with length 5: the path goes on to the
// "m" but completes no second word.
WordMatch longestWord(const Node* nodes, std::string_view text) {
  WordMatch match;
  size_t node = text.empty() ? 0 : static_cast<unsigned char>(text[0]);
  // A byte of 128 or more would land on a node of some later character. Empty text gives node 0,
  // which skips the loop and returns length 0.
  if (node >= kFirstCharacters) return match;
  for (size_t length = 1; node; ++length) {
    if (nodes[node].kind != kNoWord) match = {length, nodes[node].kind, nodes[node].value};
    // Stops before text[length] would read past the end.
    if (length == text.size()) break;
    node = childOf(nodes, node, text[length]);
  }
  return match;
}

template <size_t Capacity>
struct WordTree {
  std::array<Node, Capacity> nodes{};
  size_t size = kFirstCharacters;

  // Puts the new node at the front of the parent's list, so siblings stand in reverse order of
  // arrival.
  constexpr size_t addChild(size_t parent, char character) {
    nodes[size].character = character;
    nodes[size].nextSibling = nodes[parent].firstChild;
    nodes[parent].firstChild = static_cast<uint16_t>(size);
    return size++;
  }

  // Follows the path that earlier words share and adds nodes from the first missing character on.
  // The word must not be empty, and its first character must be ASCII, as it is used directly as
  // an index.
  constexpr void add(std::string_view word, ETokens kind, int value) {
    size_t node = static_cast<size_t>(word[0]);
    for (char character : word.substr(1)) {
      const size_t child = childOf(nodes.data(), node, character);
      node = child ? child : addChild(node, character);
    }
    // The tree is a constant expression, so reaching this throw is a compile error. It also
    // catches a word added twice with the same meaning.
    if (nodes[node].kind != kNoWord) throw "two meanings of one word";
    nodes[node].kind = static_cast<uint8_t>(kind);
    nodes[node].value = value;
  }
};

template <class List, size_t Capacity>
constexpr WordTree<Capacity> growTree() {
  WordTree<Capacity> tree;
  const auto addText = [&tree](auto value, const char* text) {
    const ETokens kind = List::kindOf(value);
    // Texts that are null or empty are skipped, since add reads word[0].
    if (kind != kNoWord && text && *text) tree.add(text, kind, value);
  };
// The .def file expands to one addText call for each BRIG_VALUE; the type of the value selects the
// kindOf overload.
#define BRIG_ENUM(name, type)
#define BRIG_VALUE(name, number, text) addText(Brig::name, text);
#define BRIG_ENUM_END(name)
#include "hsail_asm/brig_enums.def"
  for (const ExtraWord& word : List::kExtra) tree.add(word.text, word.kind, word.value);
  return tree;
}

// Grown twice, the second time to its exact size.
template <class List>
constexpr auto kTree = growTree<List, growTree<List, 2048>().size>();

}  // namespace

WordMatch matchWord(std::string_view text) { return longestWord(kTree<TokenWords>.nodes.data(), text); }
WordMatch matchSuffix(std::string_view text) { return longestWord(kTree<SuffixWords>.nodes.data(), text); }
WordMatch matchTargetOption(std::string_view text) {
  return longestWord(kTree<TargetOptions>.nodes.data(), text);
}
WordMatch matchImageOrder(std::string_view text) {
  return longestWord(kTree<WordsOf<BrigImageOrder, EWordOrder>>.nodes.data(), text);
}
WordMatch matchImageFormat(std::string_view text) {
  return longestWord(kTree<WordsOf<BrigImageFormat, EWordFormat>>.nodes.data(), text);
}

}  // namespace HSAIL_ASM
