/*
 * Joins a program's control flow, ALU words and fetches into one image, in that order. The
 * sections are laid out first, since clause addresses can only be moved once the starts are known.
 * Then jumps are shortened, which changes words in place but removes none, so that the layout
 * stays valid. Last, the words are copied to their places.
 */
#include "ilc/asm/code.h"

#include <algorithm>

namespace ilc {
namespace {

using namespace words;

constexpr uint32_t kWordBytes = 8, kFetchBytes = 16;

// To be asked before CFInst is read, as ALU clauses keep their instruction in another field,
// CFAInst.
bool IsAluClause(const CFWord& word, const Encoder& encode) { return encode.Get(word, CFEncoding) >= 2; }

}  // namespace

// How many levels the word can pop by itself. 0 also tells Shorten to leave the word alone.
int MostPops(const CFWord& word, const Encoder& encode, const GroupFacts& groups) {
  if (IsAluClause(word, encode)) return 0;
  const int32_t inst = encode.Get(word, CFInst);
  return inst == CfElse ? 1 : inst == CfPush || inst == CfPop || inst == CfJump ? groups.mostPops : 0;
}

namespace {

class Joiner {
 public:
  Joiner(Code& code, const Encoder& encode, const GroupFacts& groups)
      : code_(code), encode_(encode), groups_(groups) {}

  CodeImage Run() {
    LayOut();
    for (CFWord& word : code_.flow) Relocate(word);
    // From the last to the first, so that a target further on is already shortened and its final
    // address is taken over in one step.
    for (size_t i = code_.flow.size(); i-- > 0;) Shorten(code_.flow[i]);
    return Write();
  }

 private:
  // Five words of control flow end at byte 40, so ALU words start at 256; three of them end at
  // 280, and fetches start at 384. An empty section takes no room and leaves its start at 0.
  void LayOut() {
    constexpr uint32_t kAluAlignment = 256, kFetchAlignment = 128;
    const auto align = [](uint32_t at, uint32_t to) { return (at + to - 1) / to * to; };
    image_.flowEnd = kWordBytes * Count(code_.flow);
    uint32_t end = image_.flowEnd;
    if (!code_.alu.empty()) {
      aluStart_ = align(end, kAluAlignment);
      end = image_.aluEnd = aluStart_ + kWordBytes * Count(code_.alu);
    }
    if (!code_.fetches.empty()) {
      fetchStart_ = align(end, kFetchAlignment);
      end = image_.fetchEnd = fetchStart_ + kFetchBytes * Count(code_.fetches);
    }
    image_.words.resize(end / sizeof(uint32_t));
  }

  // Clauses are found by their distance from the image's start, in words of 64 bits.
  void Relocate(CFWord& word) const {
    if (IsAluClause(word, encode_)) {
      if (encode_.Get(word, CFAInst) != ClauseExtended)
        encode_.Set(word, AluAddr, encode_.Get(word, AluAddr) + static_cast<int32_t>(aluStart_ / kWordBytes));
      return;
    }
    // Other addresses count control-flow words, which start the image, and are right already. A
    // fetch clause's address counts fetches of two 64-bit words each: with fetches from byte 384,
    // number 3 becomes 48 + 2 * 3 = 54.
    const int32_t inst = encode_.Get(word, CFInst);
    if (inst == CfTex || inst == encode_.codes.cfVertexFetch || inst == encode_.codes.cfGds)
      encode_.Set(word, Addr,
                  static_cast<int32_t>(fetchStart_ / kWordBytes) +
                      static_cast<int32_t>(kFetchBytes / kWordBytes) * encode_.Get(word, Addr));
  }

  // Null if the address lies behind the control flow or at an ALU clause, where there is nothing
  // to take over.
  const CFWord* TargetOf(const CFWord& word) const {
    const auto target = static_cast<uint32_t>(encode_.Get(word, Addr));
    return target < code_.flow.size() && !IsAluClause(code_.flow[target], encode_) ? &code_.flow[target]
                                                                                   : nullptr;
  }

  // What jumps to a pop can pop by itself, and what jumps to a jump can take its way.
  void Shorten(CFWord& word) const {
    if (IsAluClause(word, encode_) || encode_.Get(word, CFInst) == CfPop) return;
    const int mostPops = MostPops(word, encode_, groups_);
    if (mostPops == 0) return;
    const CFWord* target = TargetOf(word);
    // Takes over one pop after the other, as long as the word can hold the sum and the pop goes on
    // to the word right behind it. A jump to 7 that pops 1, where 7 pops 1 and goes on to 8,
    // becomes a jump to 8 that pops 2.
    for (; target && encode_.Get(*target, CFInst) == CfPop; target = TargetOf(word)) {
      const int32_t pops = encode_.Get(word, PopCount) + encode_.Get(*target, PopCount);
      const int32_t behind = encode_.Get(word, Addr) + 1;
      if (pops > mostPops || encode_.Get(*target, Addr) != behind) return;
      encode_.Set(word, PopCount, pops);
      encode_.Set(word, Addr, behind);
    }
    // Both jumps have to depend on the same constant and condition, or the second might not be
    // taken. A jump to itself is left out, as its own pops would be added again.
    if (!target || target == &word || encode_.Get(*target, CFInst) != CfJump ||
        encode_.Get(*target, CfConst) != encode_.Get(word, CfConst) ||
        encode_.Get(*target, CFCond) != encode_.Get(word, CFCond))
      return;
    // Behind a pop other lanes are active, and the second jump may not be taken.
    const int32_t pops = encode_.Get(word, PopCount);
    if (pops != 0 && encode_.Get(word, CFCond) == WhenActive) return;
    if (pops + encode_.Get(*target, PopCount) > mostPops) return;
    encode_.Set(word, PopCount, pops + encode_.Get(*target, PopCount));
    encode_.Set(word, Addr, encode_.Get(*target, Addr));
  }

  // Starts are in bytes, the image in words of 32 bits. The image is moved out, so a Joiner can
  // run only once.
  CodeImage Write() {
    uint32_t* at = image_.words.data();
    for (const CFWord& word : code_.flow) at = std::copy_n(word.word, 2, at);
    at = image_.words.data() + aluStart_ / sizeof(uint32_t);
    for (const AluWord& word : code_.alu) at = std::copy_n(word.word, 2, at);
    at = image_.words.data() + fetchStart_ / sizeof(uint32_t);
    for (const FetchWord& word : code_.fetches) at = std::copy_n(word.word, 4, at);
    return std::move(image_);
  }

  template <class T>
  static uint32_t Count(const std::vector<T>& list) {
    return static_cast<uint32_t>(list.size());
  }

  Code& code_;
  const Encoder& encode_;
  const GroupFacts& groups_;
  CodeImage image_;
  uint32_t aluStart_ = 0, fetchStart_ = 0;
};

}  // namespace

// The code is taken by value because joining changes its words in place.
CodeImage Join(Code code, const Encoder& encode, const GroupFacts& groups) {
  return Joiner(code, encode, groups).Run();
}

}  // namespace ilc
