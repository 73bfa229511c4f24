/*
 * Turns instructions given as IR text straight into machine code and a listing. DeviceCode parses
 * them into a single block, Assemble encodes that block on first use, and ListingOf disassembles
 * the words with hx5 for the same chip.
 */
#pragma once
#include <string>

#include "hx5/hx5.h"
#include "hx5/isa.h"
#include "sc/emit/assembler.h"
#include "sc/ir/parse.h"
#include "sc/sc_test.h"

using namespace sc;
using namespace hx5;

inline std::string ListingOf(TargetChip chip, const uint32_t* code, uint32_t count) {
  static constexpr const char* kNames[] = {"PD", "OX", "FN", "QUOR"};
  const std::unique_ptr<hx5_state> state = hx5_new();
  // Relies on the four chips having consecutive numbers from SCCHIP_VESSA on, in the order of
  // kNames.
  hx5_setasic(*state, kNames[chip - SCCHIP_VESSA]);
  const hx5_isa& isa = hx5_get_isa(asics[static_cast<size_t>(state->asic)].backend);
  std::string listing;
  for (uint32_t i = 0; i < count;) {
    // The decoder gets two words even for a short instruction, so a 0 stands in behind the last.
    const uint32_t words[] = {code[i], i + 1 < count ? code[i + 1] : 0};
    const std::string line = hx5_disasm_inst(*state, words, 0, 4 * i, HX5_DISASM_NO_ADDRESS).value_or("?");
    // Without the blanks that line operands up.
    for (char c : line)
      if (c != ' ' || (!listing.empty() && listing.back() != ' ' && listing.back() != '\n')) listing += c;
    if (listing.empty() || listing.back() != '\n') listing += '\n';
    i += isa.decode(words[0], words[1]).length;
  }
  return listing;
}

template <class Info>
SCShaderInfo* InfoOf(CompilerBase* compiler) {
  return compiler->irArena.New<Info>(compiler);
}

// Instructions that have their registers already, written as the IR's text has them, and their machine code:
//
//   DeviceCode(SCCHIP_SABREL, "s4 = s_mov_b32 #7").Listing()  // "s_movk_i32 s4, 0x0007\n"
struct DeviceCode {
  DeviceCode(TargetChip chip, const std::string& instructions,
             SCShaderInfo* (*makeInfo)(CompilerBase*) = InfoOf<SCShaderInfoCS>)
      : compiler(chip), cfg(Prepare(instructions, makeInfo)), assembler(compiler) {}

  const Vector<uint32_t>& Assemble() {
    // A second call must not append the same code again.
    if (assembler.emitter.words.empty())
      for (SCInst* inst : cfg->GetMainEntry()->insts) assembler.AssembleInst(inst);
    return assembler.emitter.words;
  }

  std::string Listing() {
    const Vector<uint32_t>& code = Assemble();
    return ListingOf(compiler->targetChip, code.begin(), code.size());
  }

  // Members are initialized in this order: Prepare needs the record and the compiler, and the
  // assembler is made only once the compiler has its output and shader info.
  _SC_PD_HWSHADER record = {};
  TestCompiler compiler;
  SCCFG* cfg;
  Assembler assembler;

 private:
  SCCFG* Prepare(const std::string& instructions, SCShaderInfo* (*makeInfo)(CompilerBase*)) {
    compiler->output = &record.head;
    compiler->shaderInfo = makeInfo(compiler);
    return compiler->cfg = ParseIR(compiler.compiler, "B0\n" + instructions);
  }
};
