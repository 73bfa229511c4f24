#pragma once
#include <vector>

#include "ilc/chip/hw_limits.h"
#include "ilc/encoders/encoder.h"

namespace ilc {

// A program for the chips that issue groups: a list of control-flow words, some of which start clauses. Words
// name clauses by their places in the lists below, until Join puts the lists into one image.
struct Code {
  std::vector<words::CFWord> flow;
  std::vector<words::AluWord> alu;  // operations and literals
  std::vector<words::FetchWord> fetches;
};

struct CodeImage {
  std::vector<uint32_t> words;  // between the sections stand zeros
  // Where the sections end, in bytes. 0: there is none.
  uint32_t flowEnd = 0;
  uint32_t aluEnd = 0;
  uint32_t fetchEnd = 0;
};

// How often a word of the control flow can pop the execution mask when it jumps.
int MostPops(const words::CFWord& word, const words::Encoder& encode, const GroupFacts& groups);

CodeImage Join(Code code, const words::Encoder& encode, const GroupFacts& groups);

}  // namespace ilc
