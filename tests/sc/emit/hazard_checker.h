#pragma once
#include <algorithm>
#include <string>
#include <vector>

#include "sc/target/target_info.h"
#include "wave/instruction.h"

using namespace hx5;
using namespace sc;

// Looks through machine code for registers that are used too soon after an instruction that the chip doesn't
// wait for, on all paths that lead on from there. It knows nothing of how the code was made. Gives the first
// fault, or nothing.
class HazardChecker {
 public:
  HazardChecker(const ChipFacts& chip, const std::vector<uint32_t>& code, bool readlaneSpoilsScalarMemory)
      : chip_(chip), code_(code), scalarMemory_(readlaneSpoilsScalarMemory ? 4 : 0) {}

  std::string FindFault() {
    for (uint32_t at = 0; at < code_.size() && fault_.empty(); at = At(at).next) {
      const I writer = At(at);
      const Registers results = ResultsOf(writer);
      const bool isVector = IsVectorAlu(writer);
      Follow(writer, chip_.hazardForValuVgprToDPP, isVector ? results : Registers(), ReadFromOtherLanes);
      Follow(writer, chip_.hazardForValuSgprToVmem, isVector ? results : Registers(), ReadByVectorMemory);
      Follow(writer, scalarMemory_, ReadsLane(writer) ? results : Registers(), ReadByScalarMemory);
      Follow(writer, chip_.saluM0toGdsOrSendDataDependency, results, M0OfGlobalShare);
      Follow(writer, chip_.hazardForStore3x4xToVgpr, LongData(writer), ResultsOf);
      Follow(writer, chip_.hazardForHwRegToHwRegWrite, ModeOf(writer), ModeOf);
    }
    return fault_;
  }

 private:
  using I = wave::Instruction;
  using E = hx5_enc;
  using F = hx5_field;
  using Registers = std::vector<uint32_t>;  // codes, as sources have them

  I At(uint32_t at) const {
    return wave::decode(static_cast<wave::Chip>(chip_.chip - SCCHIP_VESSA), code_, at);
  }

  // ---- what instructions do ----

  static bool IsVectorAlu(const I& i) {
    return i.raw.encoding->id >= E::VOP1 && i.raw.encoding->id <= E::VOP3 && i.raw.encoding->id != E::VINTRP;
  }
  static bool IsNamed(const I& i, std::string_view start) {
    return std::string_view(i.raw.opcode->name).substr(0, start.size()) == start;
  }
  static bool ReadsLane(const I& i) { return IsNamed(i, "v_readlane") || IsNamed(i, "v_readfirstlane"); }

  static Registers Run(uint32_t first, uint32_t count) {
    Registers run;
    for (uint32_t n = 0; n < count; ++n) run.push_back(first + n);
    return run;
  }
  // Of arithmetic.
  static Registers ResultsOf(const I& i) {
    if (i.raw.encoding->id > E::VOP3 || !i.raw.operands || !i.raw.operands->destinations()) return {};
    const hx5_operand_slot& slot = i.raw.operands->destination[0];
    const bool isCompare = i.raw.number.encoding == E::VOPC;
    Registers results =
        isCompare ? Run(i.mask, 2) : Run(i.destination, slot.size ? slot.size : i.raw.opcode->size);
    if (i.raw.has(hx5_opf::VCCD)) results.insert(results.end(), {i.mask, i.mask + 1u});
    return results;
  }
  static Registers ReadFromOtherLanes(const I& i) { return i.isDpp() ? Registers{i.source[0]} : Registers(); }
  static Registers ReadByVectorMemory(const I& i) {
    if (i.raw.encoding->id != E::MUBUF && i.raw.encoding->id != E::MTBUF) return {};
    Registers read = Run(i.get(F::SRSRC) * 4, 4);
    read.push_back(i.get(F::SOFFSET));
    return read;
  }
  static Registers ReadByScalarMemory(const I& i) {
    if (i.raw.encoding->id != E::SMRD && i.raw.encoding->id != E::SMEM) return {};
    return Run(i.get(F::SBASE) * 2, 2);
  }
  static Registers M0OfGlobalShare(const I& i) {
    return i.get(F::GDS) || IsNamed(i, "s_sendmsg") ? Registers{wave::M0} : Registers();
  }
  static Registers LongData(const I& i) {
    const std::string_view name = i.raw.opcode->name;
    if (name.find("_store_dwordx") == name.npos || i.raw.encoding->id < E::VOP1 || name.back() < '3')
      return {};
    return Run(wave::VECTOR + i.get(F::VDATA), static_cast<uint32_t>(name.back() - '0'));
  }
  static Registers ModeOf(const I& i) { return IsNamed(i, "s_setreg") ? Registers{0} : Registers(); }

  // ---- what comes next ----

  void Follow(const I& writer, int waitStates, const Registers& busy, Registers (*use)(const I&)) {
    if (!busy.empty()) Walk(writer, writer.next, waitStates, busy, use);
  }

  void Walk(const I& writer, uint32_t at, int left, const Registers& busy, Registers (*use)(const I&)) {
    if (left <= 0 || at >= code_.size()) return;
    const I i = At(at);
    for (uint32_t reg : use(i))
      if (std::find(busy.begin(), busy.end(), reg) != busy.end())
        fault_ = std::string(i.raw.opcode->name) + " at " + std::to_string(at) + " comes too soon behind " +
                 writer.raw.opcode->name + " at " + std::to_string(writer.at);
    left -= IsNamed(i, "s_nop") ? i.immediate + 1 : 1;
    const bool branches = IsNamed(i, "s_branch") || IsNamed(i, "s_cbranch");
    if (branches) Walk(writer, i.next + static_cast<uint32_t>(int32_t{i.immediate}), left, busy, use);
    if (!IsNamed(i, "s_branch") && !IsNamed(i, "s_endpgm")) Walk(writer, i.next, left, busy, use);
  }

  const ChipFacts& chip_;
  const std::vector<uint32_t>& code_;
  const int scalarMemory_;
  std::string fault_;
};
