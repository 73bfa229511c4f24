#pragma once
#include <cstring>

#include "sc/dump/older/decode.h"
#include "sc/dump/older/disassemble.h"
#include "sc/dump/older/group.h"
#include "sc/dump/older/text.h"

namespace sc::older {

// The code with its bounds.
class Program {
 public:
  Program(const void* bytes, uint64_t length) : bytes_(static_cast<const uint8_t*>(bytes)), length_(length) {}

  uint64_t length() const { return length_; }
  bool Has(uint64_t offset, uint64_t size) const { return offset <= length_ && size <= length_ - offset; }

  uint32_t WordAt(uint64_t offset) const {
    uint32_t word;
    std::memcpy(&word, bytes_ + offset, sizeof word);
    return word;
  }
  CodeWord CodeAt(uint64_t offset) const { return {WordAt(offset), WordAt(offset + 4)}; }
  FetchWord FetchAt(uint64_t offset) const {
    return {WordAt(offset), WordAt(offset + 4), WordAt(offset + 8)};
  }

 private:
  const uint8_t* const bytes_;
  const uint64_t length_;
};

// What the parts of a listing share: its text, the way to report an error, and what is known of the program.
struct Listing {
  Listing(const DumpOutput& out, const ChipFacts& chipFacts, const CodeToList& list, CodeStatistics* counts)
      : chip(chipFacts), code(list), program(list.words, list.byteLength), text(out), statistics(*counts) {}

  const ChipFacts& chip;
  const CodeToList& code;
  const Program program;
  LineWriter text;
  CodeStatistics& statistics;

  bool hasError = false;
  std::string indent;
  uint32_t cfNumber = 0;
  // Groups and fetches share a count.
  uint32_t instNumber = 0;
  uint32_t groupsBySlots[5] = {};  // [k]: groups with more than k
  bool readsMemory = false;        // from where shaders write

  bool IsMarbOrLater() const { return chip.generation >= SCGEN_MARB; }

  // An error on a line of its own.
  void Report(const std::string& message) {
    text.PrintOnOwnLine(message);
    hasError = true;
  }
  // One that ends the line.
  void ReportHere(const std::string& message) {
    text.EndLine(message);
    hasError = true;
  }

  // "  03 "
  void StartCfLine() { text.Print("%s%02d ", indent.c_str(), cfNumber); }
  // Reports a clause that doesn't lie in the program.
  bool IsClauseInside(uint64_t offset, uint32_t slots, uint32_t slotSize);

  // True if there is one.
  bool PrintCondition(Condition condition);
  void PrintIndex(Relative relative);
  void PrintRegister(uint32_t gpr, Relative relative);
  void PrintMask(Select select);
  void PrintMasks(const Select (&selects)[4]);
};

bool AreInOrder(const Select (&selects)[4]);

// Clauses. False ends the listing.
bool ListAluClause(Listing& list, const CfAlu& cf, const CfAlu* extension);
bool ListTexClause(Listing& list, const CfInst& cf);
bool ListVtxClause(Listing& list, const CfInst& cf);
bool ListGdsClause(Listing& list, const CfInst& cf);

}  // namespace sc::older
