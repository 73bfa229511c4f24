// Lists clauses of fetches, and of operations on memory and on the global data share.
#include <iterator>

#include "sc/dump/older/listing.h"

namespace sc::older {
namespace {

// The decoded data format number is the index, so the order is fixed and every slot stays filled,
// the reserved ones too. Format 35, for example, prints as 32_32_32_32_FLOAT.
constexpr const char* kDataFormats[] = {"UNKNOWN",
                                        "8",
                                        "4_4",
                                        "3_3_2",
                                        "RESERVED_4",
                                        "16",
                                        "16_FLOAT",
                                        "8_8",
                                        "5_6_5",
                                        "6_5_5",
                                        "1_5_5_5",
                                        "4_4_4_4",
                                        "5_5_5_1",
                                        "32",
                                        "32_FLOAT",
                                        "16_16",
                                        "16_16_FLOAT",
                                        "8_24",
                                        "8_24_FLOAT",
                                        "24_8",
                                        "24_8_FLOAT",
                                        "10_11_11",
                                        "10_11_11_FLOAT",
                                        "11_11_10",
                                        "11_11_10_FLOAT",
                                        "2_10_10_10",
                                        "8_8_8_8",
                                        "10_10_10_2",
                                        "X24_8_32_FLOAT",
                                        "32_32",
                                        "32_32_FLOAT",
                                        "16_16_16_16",
                                        "16_16_16_16_FLOAT",
                                        "RESERVED_33",
                                        "32_32_32_32",
                                        "32_32_32_32_FLOAT",
                                        "RESERVED_36",
                                        "1",
                                        "1_REVERSED",
                                        "GB_GR",
                                        "BG_RG",
                                        "32_AS_8",
                                        "32_AS_8_8",
                                        "5_9_9_9_SHAREDEXP",
                                        "8_8_8",
                                        "16_16_16",
                                        "16_16_16_FLOAT",
                                        "32_32_32",
                                        "32_32_32_FLOAT",
                                        "BC1",
                                        "BC2",
                                        "BC3",
                                        "BC4",
                                        "BC5",
                                        "APC0",
                                        "APC1",
                                        "APC2",
                                        "APC3",
                                        "APC4",
                                        "APC5",
                                        "APC6",
                                        "APC7",
                                        "CTX1",
                                        "UNKNOWN"};
// An entry added or dropped by mistake would shift the names after it, and this stops the build
// when the count changes. It can't notice two entries that were swapped.
static_assert(std::size(kDataFormats) == 64);
// This has to stay the position of that name in the table above. ListMemRead compares against it
// to leave out the format in the common case.
constexpr uint8_t k32_32_32_32_FLOAT = 35;

// Mode 0 means no indexing and has no text. Callers test the mode for zero before they print,
// since a null pointer must not reach %s.
constexpr const char* kIndexModes[] = {nullptr, "SQ_CF_INDEX_0", "SQ_CF_INDEX_1", "SQ_CF_INVALID"};

// False as soon as one clause line can't be completed; `hasError` ends the clause.
class FetchList {
 public:
  // The object keeps only references: output goes to the listing's own writer, and errors,
  // statistics and the instruction number live in the listing. ListClause makes one per clause,
  // and nothing is carried from one fetch to the next inside it.
  explicit FetchList(Listing& list) : list_(list), text_(list.text) {}

  // The three ListIn methods share one signature so that ListClause can take any of them as a
  // member pointer. Each decodes one fetch word, picks the kind of instruction and hands it to a
  // List method that writes the line.
  bool ListInTexClause(const FetchWord& word);
  bool ListInVtxClause(const FetchWord& word);
  bool ListInGdsClause(const FetchWord& word);

 private:
  void ListTex(const TexInst& inst);
  void PrintTexOptions(const TexInst& inst);
  void ListVtx(const VtxInst& inst);
  void PrintVtxOptions(const VtxInst& inst);
  MemRead ReadMemInst(const FetchWord& word);
  void ListMemRead(const MemRead& inst);
  void ListLocalWrite(const FetchWord& word);
  void ListLocalRead(const FetchWord& word);
  void ListGds(const GdsInst& inst);
  void ListAllocConsume(const GdsInst& inst);
  void ListTessFactorWrite(const GdsInst& inst);

  // Each List method calls this before its own text and ends the line itself. The number is padded
  // to seven places, which keeps the instruction names in one column.
  void StartLine() { text_.Print("%s%7u  ", list_.indent.c_str(), list_.instNumber); }
  void PrintSelect(Select select);
  void PrintTexDst(const FetchRegister& dst);
  void PrintTexSrc(const FetchRegister& src);
  void PrintMaskedRegister(const FetchRegister& dst);
  void PrintGdsDst(const FetchRegister& dst);

  Listing& list_;
  LineWriter& text_;
};

// ---- operands ----

void FetchList::PrintSelect(Select select) {
  // The numeric value of the select is the index into the six letters, where 4 and 5 stand for the
  // constants 0 and 1. Larger values, which would index past them, are turned away first.
  if (select > Select::One) return text_.PrintOnOwnLine("Error: Incorrect src select.");
  text_.Print("%c", "xyzw01"[static_cast<int>(select)]);
}

void FetchList::PrintTexDst(const FetchRegister& dst) {
  int masked = 0;
  // A destination with all four components masked writes nothing, so its register number is
  // dropped and only the four underscores are shown.
  for (const Select select : dst.selects) masked += select == Select::Masked;
  if (masked == 4) return text_.Print("____");
  PrintMaskedRegister(dst);
}

void FetchList::PrintTexSrc(const FetchRegister& src) {
  list_.PrintRegister(src.gpr, src.relative);
  // Selects in their natural order are left off to keep the line short. Otherwise all four are
  // written, one letter or constant each, for example .xxx1.
  if (AreInOrder(src.selects)) return;
  text_.Print(".");
  for (const Select select : src.selects) PrintSelect(select);
}

void FetchList::PrintMaskedRegister(const FetchRegister& dst) {
  list_.PrintRegister(dst.gpr, dst.relative);
  if (!AreInOrder(dst.selects)) list_.PrintMasks(dst.selects);
}

// ---- textures ----

bool FetchList::ListInTexClause(const FetchWord& word) {
  // The word is decoded as a texture instruction first because its op tells which layout applies.
  // Buffer fetches and memory reads found here are then decoded again from the same word with
  // their own decoder.
  const TexInst inst = DecodeTex(word, list_.chip.generation);
  if (inst.op == TexOp::GET_BUFFER_RESINFO || inst.op == TexOp::VTX_FETCH || inst.op == TexOp::VTX_SEMANTIC) {
    ListVtx(DecodeVtx(word, list_.chip.generation));
    return true;
  }
  if (inst.op != TexOp::MEM) {
    ListTex(inst);
    return true;
  }
  const MemRead read = ReadMemInst(word);
  switch (read.op) {
    case MemOp::RD_SCRATCH:
    case MemOp::RD_REDUC:
    case MemOp::RD_SCATTER:
      ListMemRead(read);
      return true;
    case MemOp::LOCAL_DS_READ:
      ListLocalRead(word);
      return true;
    case MemOp::LOCAL_DS_WRITE:
      ListLocalWrite(word);
      return true;
    default:
      break;
  }
  // This is the one path in the three ListIn methods that returns false by itself. The others
  // return true and leave it to hasError to stop the clause. An op without a name is reported by
  // its number.
  const char* name = NameOf(read.op);
  list_.Report(name ? Format("Error: opcode %s cannot be placed in texture clause.", name)
                    : Format("Error: unknown opcode (id=%d) in texture clause.", static_cast<int>(read.op)));
  return false;
}

void FetchList::ListTex(const TexInst& inst) {
  const char* name = NameOf(inst.op);
  // The range test relies on all gather ops being declared next to each other, from GATHER4 to
  // GATHER4_C_O. An unrelated op placed between them would get a component suffix.
  const bool isGather = inst.op >= TexOp::GATHER4 && inst.op <= TexOp::GATHER4_C_O;
  const bool hasSource = inst.op != TexOp::GET_SAMPLE_INFO;
  StartLine();
  if (name) {
    text_.Print(name);
  } else {
    text_.Print("Invalid Tex Op (id=%d)", static_cast<int>(inst.op));
    // The rest of the line is still written, so the operands of an unknown op can be seen.
    // ListClause then stops after this instruction.
    list_.hasError = true;
  }
  // The meaning of the modifier depends on the op: a flag for fine gradients, a flag for LD, and
  // for gathers the component to fetch. A gather with modifier 2 gets the suffix _z, so the value
  // has to stay within 0 to 3.
  if (inst.modifier && (inst.op == TexOp::GET_GRADIENTS_H || inst.op == TexOp::GET_GRADIENTS_V))
    text_.Print("_fine");
  if (inst.modifier && inst.op == TexOp::LD) text_.Print("fptr");
  if (isGather) text_.Print("_%c", "xyzw"[inst.modifier]);
  text_.Print(" ");
  PrintTexDst(inst.dst);
  text_.Print(", ");
  if (hasSource) {
    PrintTexSrc(inst.src);
    text_.Print(", ");
  }
  if (inst.resourceIndexMode) text_.Print("%s ", kIndexModes[inst.resourceIndexMode]);
  if (inst.samplerIndexMode) text_.Print("%s ", kIndexModes[inst.samplerIndexMode]);
  text_.Print("t%d, s%d", inst.resource, inst.sampler);
  // One bit per sampler is collected over the whole listing. Sampler 3 sets the value 8. The shift
  // needs a sampler number below 32.
  list_.statistics.texSamplerUsage |= 1u << inst.sampler;
  PrintTexOptions(inst);
  text_.EndLine();
}

// The bias has its sign in front of an ones' complement.
float ToLodBias(uint32_t bits) {
  // Bits 4 and 5 hold the whole part, bits 0 to 3 the sixteenths, and bit 6 the sign. The raw
  // value 24 has whole part 1 and fraction 8/16, which gives 1.5.
  const int whole = bits >> 4 & 3;
  const float fraction = static_cast<float>(bits & 15) / 16;
  return static_cast<float>(bits & 64 ? -1 - whole : whole) + fraction;
}

// Five bits with the last one behind the point.
double ToTexelOffset(uint32_t bits) {
  // The shift leaves the whole part in four bits, and subtracting 16 when the top bit is set
  // extends its sign. The half is always added upwards: raw 3 gives 1.5, and raw 31 gives 15 - 16
  // + 0.5 = -0.5.
  const int whole = static_cast<int>(bits >> 1) - (bits & 16 ? 16 : 0);
  return whole + (bits & 1 ? 0.5 : 0);
}

void FetchList::PrintTexOptions(const TexInst& inst) {
  bool hasOffset = false;
  bool isNormalized = true;
  for (const uint8_t offset : inst.offsets) hasOffset |= offset != 0;
  for (const bool isOne : inst.isNormalized) isNormalized &= isOne;
  // With every option at its default nothing is printed, not even the two separating spaces. An
  // option added below has to be tested here too, or it stays hidden when it is the only one set.
  if (!inst.lodBias && !hasOffset && !inst.wholeQuad && !inst.bcFracMode && isNormalized) return;
  text_.Print("  ");
  if (inst.lodBias) text_.Print("LOD(%6f) ", static_cast<double>(ToLodBias(inst.lodBias)));
  if (inst.wholeQuad) text_.Print("WHOLE_QUAD ");
  if (inst.bcFracMode) text_.Print("BC_FRAC_MODE ");
  if (!isNormalized) {
    // Only the coordinates that are not normalized are named. If just the third flag is off, this
    // prints UNNORM(Z).
    text_.Print("UNNORM(");
    for (int i = 0; i < 4; ++i)
      if (!inst.isNormalized[i]) text_.Print("%c", "XYZW"[i]);
    text_.Print(") ");
  }
  // The raw bits are tested, not the converted value. That is equivalent, as only raw 0 converts
  // to an offset of 0.
  for (int i = 0; i < 3; ++i)
    if (inst.offsets[i]) text_.Print("%cOFFSET(%1.1f) ", "XYZ"[i], ToTexelOffset(inst.offsets[i]));
}

// ---- buffers ----

// Buffers that shaders write, too.
bool IsWrittenBuffer(uint32_t buffer, SCShaderStage stage) {
  // Buffer 159 is the exception in the range: it counts as written only for pixel and compute
  // shaders.
  const bool hasVertices = stage != SC_STAGE_PIXEL && stage != SC_STAGE_COMPUTE;
  return buffer >= 154 && buffer <= 177 && !(buffer == 159 && hasVertices);
}

// Both the texture and the vertex clause come here, so buffer info queries have to be handled
// although ListInVtxClause reports them as an error.
void FetchList::ListVtx(const VtxInst& inst) {
  const bool isSemantic = inst.op == VtxOp::SEMANTIC;
  const bool isInfo = inst.op == VtxOp::GET_BUFFER_RESINFO;
  StartLine();
  if (!isSemantic && !isInfo && inst.op != VtxOp::FETCH)
    return list_.Report("Error: Unknown vtx inst opcode.");
  text_.Print(isSemantic ? "VSEMANTIC" : isInfo ? "BUFINFO" : "VFETCH");
  if (isSemantic) {
    text_.Print(" SEM_ID%d", inst.semantic);
    // A semantic fetch names its destination by the semantic id, so only the component masks
    // follow and no register is printed.
    if (!AreInOrder(inst.dst.selects)) list_.PrintMasks(inst.dst.selects);
  } else {
    text_.Print(" ");
    PrintTexDst(inst.dst);
    // The flag is only ever switched on here, so one fetch from a written buffer marks the whole
    // shader. An info query doesn't read the contents and is left out.
    list_.readsMemory |= !isInfo && IsWrittenBuffer(inst.buffer, list_.code.stage);
  }
  // An info query has no index to fetch with, so the source register and its select are skipped.
  if (!isInfo) {
    text_.Print(", ");
    list_.PrintRegister(inst.src.gpr, inst.src.relative);
    text_.Print(".");
    PrintSelect(inst.src.selects[0]);
  }
  if (inst.bufferIndexMode) text_.Print(", %s", kIndexModes[inst.bufferIndexMode]);
  text_.Print(", fc%d  ", inst.buffer);
  // When the format comes from the fetch constant, the fields in the instruction don't apply and
  // are not shown. PrintVtxOptions makes the same distinction.
  if (!inst.usesConstFields) text_.Print("FORMAT(%s) ", kDataFormats[inst.format.dataFormat]);
  if (!isInfo) PrintVtxOptions(inst);
  text_.EndLine();
}

void FetchList::PrintVtxOptions(const VtxInst& inst) {
  const FetchFormat& format = inst.format;
  // The count is stored less one, so 15 prints as 16. A stored 0 prints nothing at all.
  if (inst.megaFetchCount) text_.Print("%s(%d) ", inst.megaFetch ? "MEGA" : "MINI", inst.megaFetchCount + 1);
  if (inst.offset) text_.Print("OFFSET(%d) ", inst.offset);
  if (inst.wholeQuad) text_.Print("WHOLE_QUAD ");
  if (inst.coalescedRead) text_.Print("COALESCED_READ ");
  // The remaining options go on a second line, which is started only if at least one of them is
  // set. ListVtx ends whichever line is open when this returns.
  if (!inst.fetchType && !format.numFormat && !format.isSigned && !format.noZero && !format.endianSwap &&
      !inst.constBufNoStride)
    return;

  // Value 0 is the default and prints as empty text in all three tables. The entries are passed to
  // Print as the format itself, so they must not contain a percent sign.
  constexpr const char* kSwaps[] = {"", "ENDIAN_SWAP(8IN16) ", "ENDIAN_SWAP(8IN32) ", "ENDIAN_SWAP(ERROR) "};
  constexpr const char* kNumFormats[] = {"", "NUM_FORMAT(INT) ", "NUM_FORMAT(SCALED) ", "NUM_FORMAT(ERROR) "};
  constexpr const char* kTypes[] = {"", "FETCH_TYPE(INSTANCE_DATA) ", "FETCH_TYPE(NO_INDEX_OFFSET) ", ""};
  text_.EndLine();
  text_.Print("%s         ", list_.indent.c_str());
  if (!inst.usesConstFields) {
    text_.Print(kSwaps[format.endianSwap]);
    text_.Print(kNumFormats[format.numFormat]);
    // Value 3 is invalid for both fields. The ERROR text is already in the line by now, so only
    // the flag is set.
    list_.hasError |= format.endianSwap == 3 || format.numFormat == 3;
    if (format.isSigned) text_.Print("FORMAT_COMP(SIGNED) ");
    if (format.noZero) text_.Print("SRC_MODE(NO_ZERO) ");
  }
  text_.Print(kTypes[inst.fetchType]);
  if (inst.fetchType == 3) list_.Report("Error: Invalid fetch_type specified.");
  if (inst.constBufNoStride) text_.Print("CONST_BUF_NO_STRIDE ");
}

bool FetchList::ListInVtxClause(const FetchWord& word) {
  const VtxInst inst = DecodeVtx(word, list_.chip.generation);
  if (inst.op != VtxOp::MEM) {
    // The report doesn't skip the instruction: ListVtx still runs and writes what it can.
    if (inst.op != VtxOp::FETCH && inst.op != VtxOp::SEMANTIC)
      list_.Report("Error: Invalid vtx_inst field for a vertx fetch inst.");
    ListVtx(inst);
    return true;
  }
  const MemRead read = ReadMemInst(word);
  switch (read.op) {
    case MemOp::RD_SCRATCH:
    case MemOp::RD_REDUC:
    case MemOp::RD_SCATTER:
      ListMemRead(read);
      break;
    // The global data share ops are accepted here along with the local ones, whereas a texture
    // clause takes only the local ones.
    case MemOp::LOCAL_DS_WRITE:
    case MemOp::GLOBAL_DS_WRITE:
      ListLocalWrite(word);
      break;
    case MemOp::LOCAL_DS_READ:
    case MemOp::GLOBAL_DS_READ:
      ListLocalRead(word);
      break;
    default:
      list_.Report("Error: Invalid mem_op field for sq_mem_rd, sq_dsr, or sq_dsw.");
      break;
  }
  return true;
}

// ---- memory and data shares ----

MemRead FetchList::ReadMemInst(const FetchWord& word) {
  if (list_.chip.generation >= SCGEN_SELK) return DecodeMemRead(word, list_.chip.generation);
  list_.Report("ERROR: Mem Read Inst for Tarsk and later\n");
  // The empty result lets the caller go on to its switch on the op without a special case for
  // older chips.
  return {};
}

void FetchList::ListMemRead(const MemRead& inst) {
  const bool isScatter = inst.op == MemOp::RD_SCATTER;
  StartLine();
  text_.Print("%s ", NameOf(inst.op));
  // Scratch space is private to the shader's own run, so reading it doesn't count as reading
  // memory. The reduction and scatter reads do.
  list_.readsMemory |= inst.op != MemOp::RD_SCRATCH;
  PrintMaskedRegister(inst.dst);
  // Scatter reads address single dwords and the others whole vectors, hence the two prefixes.
  // Array size is shown only for the latter, and the format only for scatter reads.
  text_.Print(", %s_PTR[%d", isScatter ? "DWORD" : "VEC", inst.arrayBase);
  if (inst.indexed) {
    text_.Print("+");
    list_.PrintRegister(inst.src.gpr, inst.src.relative);
    text_.Print(".");
    PrintSelect(inst.src.selects[0]);
  }
  text_.Print("], ");
  if (!isScatter) text_.Print("ARRAY_SIZE(%d) ", inst.arraySize);
  if (inst.elemSize) text_.Print("ELEM_SIZE(%d) ", inst.elemSize);
  if (inst.wholeQuad) text_.Print("WHOLE_QUAD ");
  text_.Print(inst.uncached ? "UNCACHED " : "CACHED ");
  if (inst.coalescedRead) text_.Print("COALESCED_READ ");
  if (inst.burstCount) text_.Print("BURST_CNT(%d) ", inst.burstCount);
  if (isScatter && inst.format.dataFormat != k32_32_32_32_FLOAT)
    text_.Print("FORMAT(%s) ", kDataFormats[inst.format.dataFormat]);
  text_.EndLine();
}

void FetchList::ListLocalWrite(const FetchWord& word) {
  LocalWrite inst{};
  // The decoder runs for this one generation only. On others the instruction stays zeroed, and the
  // op test below decides whether anything more is listed.
  if (list_.chip.generation == SCGEN_SELK)
    inst = DecodeLocalWrite(word);
  else
    list_.Report("ERROR: DS Write is for Pardo up and CS only\n");
  StartLine();
  if (inst.op != MemOp::LOCAL_DS_WRITE && inst.op != MemOp::GLOBAL_DS_WRITE)
    return list_.ReportHere("Invalid mem sharing write op ");
  // Only the low six bits of the index are shown, so the printed number is between 0 and 63.
  text_.Print("%s (%d) ", NameOf(inst.op), inst.index & 63);
  PrintMaskedRegister(inst.src);
  text_.Print(", STRIDE(%d) %s", inst.stride, inst.isSimdRelative ? "SIMD_REL " : "SIMD_ABS ");
  text_.EndLine();
}

void FetchList::ListLocalRead(const FetchWord& word) {
  LocalRead inst{};
  if (list_.chip.generation == SCGEN_SELK)
    inst = DecodeLocalRead(word);
  else
    list_.Report("ERROR: Data sharing read is valid only for Tarsk.");
  StartLine();
  if (inst.op != MemOp::LOCAL_DS_READ && inst.op != MemOp::GLOBAL_DS_READ)
    return list_.ReportHere("Invalid mem sharing read op ");
  text_.Print("%s ", NameOf(inst.op));
  list_.PrintRegister(inst.dst.gpr, inst.dst.relative);
  if (inst.dstMask != 15) {
    text_.Print(".");
    // Bit i of the mask stands for component i, lowest bit first. A mask of 5 prints as .x_z_, and
    // a full mask of 15 is left out altogether.
    for (int i = 0; i < 4; ++i) text_.Print("%c", inst.dstMask >> i & 1 ? "xyzw"[i] : '_');
  }
  text_.Print(", ");
  list_.PrintRegister(inst.src.gpr, inst.src.relative);
  text_.Print(".");
  // The source supplies two components, and both are always printed.
  PrintSelect(inst.src.selects[0]);
  PrintSelect(inst.src.selects[1]);
  text_.Print("  ");
  if (inst.offset) text_.Print("RD_OFFSET(%d) ", inst.offset);
  if (inst.waterfall) text_.Print("WATERFALL ");
  if (inst.broadcast) text_.Print("BROADCAST ");
  if (inst.muxControl == 1) text_.Print("FFT ");
  if (inst.muxControl == 2) text_.Print("DWORD ");
  text_.EndLine();
}

constexpr const char* kInvalidGdsOp = "Invalid gds_op for gds_alloc/consume ";

bool FetchList::ListInGdsClause(const FetchWord& word) {
  GdsInst inst{};
  if (!list_.IsMarbOrLater()) {
    list_.Report("ERROR: GDS OP is for Marb up only\n");
  } else {
    inst = DecodeGds(word);
    // A mismatch is written as a line of its own and doesn't set hasError here, so the instruction
    // is still listed after it.
    if (!IsMemInst(word)) {
      text_.EndLine(
          Format("ERROR: gds_op mem_inst(%u) is not equal to SQ_MEM_INST_MEM(2)\n", word.word0 & 31));
    }
    if (inst.hasUnknownOp) list_.Report("ERROR: ConvertGdsOpRawBitsToGdsOpStruct - invalid gds_op mem_op\n");
  }
  // Allocating and consuming are ordinary GDS ops with an extra flag, so the flag has to be
  // checked before the general case. Everything else, an undecoded instruction included, ends up
  // in ListGds.
  if (inst.allocConsume && inst.op == MemOp::GDS)
    ListAllocConsume(inst);
  else if (inst.op == MemOp::TF_WRITE)
    ListTessFactorWrite(inst);
  else
    ListGds(inst);
  return true;
}

void FetchList::PrintGdsDst(const FetchRegister& dst) {
  list_.PrintRegister(dst.gpr, dst.relative);
  if (!AreInOrder(dst.selects)) {
    text_.Print(".");
    // The letter comes from the position, not from the select's value. The select only decides
    // between the letter and an underscore.
    for (int i = 0; i < 4; ++i) text_.Print("%c", dst.selects[i] != Select::Masked ? "xyzw"[i] : '_');
  }
  text_.Print(", ");
}

void FetchList::ListGds(const GdsInst& inst) {
  const DsOpFacts* facts = FactsOf(inst.dsOp);
  StartLine();
  text_.Print("GDS_%s ", facts ? NameOf(inst.dsOp) : "UNDEF");
  // The name is printed before this test, so the message follows the op it is about. Ops that have
  // no global form are refused as well as unknown ones.
  if (!facts || facts->global == DsOpFacts::Global::None) return list_.ReportHere(kInvalidGdsOp);
  // Only ops that return a value have a destination. For the others the source comes first on the
  // line.
  if (facts->global == DsOpFacts::Global::Returns) PrintGdsDst(inst.dst);
  list_.PrintRegister(inst.src.gpr, inst.src.relative);
  text_.Print(".");
  PrintSelect(inst.src.selects[0]);
  // The first component is always there, while the second and third appear only if the op uses
  // them. That gives between one and three letters after the point.
  for (int i = 1; i < 3; ++i)
    if (inst.src.selects[i] != Select::Masked) PrintSelect(inst.src.selects[i]);
  text_.Print("  ");
  if (inst.offset) text_.Print("OFFSET(%d) ", inst.offset);
  text_.EndLine();
}

void FetchList::ListAllocConsume(const GdsInst& inst) {
  StartLine();
  // The counter op tells the direction: adding allocates and subtracting consumes. No other op is
  // valid together with the flag.
  if (inst.dsOp != DsOp::ADD_RET && inst.dsOp != DsOp::SUB_RET) return list_.ReportHere(kInvalidGdsOp);
  text_.Print(inst.dsOp == DsOp::ADD_RET ? "GDS_ALLOC " : "GDS_CONSUME ");
  text_.Print("UAV(%d) ", inst.uav);
  PrintGdsDst(inst.dst);
  list_.PrintRegister(inst.src.gpr, inst.src.relative);
  // The underscore stands for the first component, which is not used here. The value is taken from
  // the second select.
  text_.Print("._");
  PrintSelect(inst.src.selects[1]);
  text_.Print("  ");
  if (inst.offset) text_.Print("OFFSET(%d) ", inst.offset);
  text_.EndLine();
}

void FetchList::ListTessFactorWrite(const GdsInst& inst) {
  StartLine();
  text_.Print("TF_WRITE           ,  ");
  list_.PrintRegister(inst.src.gpr, inst.src.relative);
  text_.Print(".");
  PrintSelect(inst.src.selects[0]);
  PrintSelect(inst.src.selects[1]);
  text_.EndLine("  ");
}

// ---- clauses ----

template <class ListInst>
bool ListClause(Listing& list, const CfInst& cf, ListInst listInst) {
  constexpr uint32_t kSize = 16;
  // The address counts units of 8 bytes, while each fetch takes 16. Widening to 64 bits before
  // multiplying keeps a large address from wrapping.
  const uint64_t start = uint64_t{cf.addr} * 8;
  // The count is stored less one, so a clause has at least one fetch. With address 10 and stored
  // count 2, the fetches are at bytes 80, 96 and 112.
  const uint32_t count = cf.count + 1u;
  // The whole range is checked before the first fetch is read, so the loop needs no bounds check
  // of its own.
  if (!list.IsClauseInside(start, count, kSize)) return false;
  FetchList fetches(list);
  for (uint32_t i = 0; i < count; ++i) {
    // The error flag is looked at after the instruction has been listed, so the faulty line still
    // shows up. The number then stays at that instruction, since it advances only after a success.
    if (!(fetches.*listInst)(list.program.FetchAt(start + i * kSize)) || list.hasError) return false;
    ++list.instNumber;
  }
  return true;
}

void PrintClause(Listing& list, const CfInst& cf, const char* kind) {
  // The line is left open for the caller to add its own options. The caller has to end it before
  // ListClause starts writing fetches.
  list.StartCfLine();
  list.text.Print("%s: ADDR(%u) CNT(%d) ", kind, cf.addr, cf.count + 1);
  if (!cf.barrier) list.text.Print("NO_BARRIER ");
}

}  // namespace

bool ListTexClause(Listing& list, const CfInst& cf) {
  PrintClause(list, cf, "TEX");
  // The constant is only of interest if a condition was printed, which the return value tells. The
  // other two clause kinds ignore that value.
  if (list.PrintCondition(cf.cond)) list.text.Print("CF_CONST(%d) ", cf.constant);
  if (cf.wholeQuadMode) list.text.Print("WHOLE_QUAD ");
  if (cf.validPixelMode) list.text.Print("VALID_PIX ");
  list.text.EndLine();
  return ListClause(list, cf, &FetchList::ListInTexClause);
}

bool ListVtxClause(Listing& list, const CfInst& cf) {
  // Both vertex clause ops have the same layout and differ just in the name shown.
  PrintClause(list, cf, cf.op == CfOp::VTX_TC ? "VTX_TC" : "VTX");
  list.PrintCondition(cf.cond);
  list.text.EndLine();
  return ListClause(list, cf, &FetchList::ListInVtxClause);
}

bool ListGdsClause(Listing& list, const CfInst& cf) {
  PrintClause(list, cf, "GDS");
  if (cf.validPixelMode) list.text.Print("VPM ");
  list.PrintCondition(cf.cond);
  list.text.EndLine();
  return ListClause(list, cf, &FetchList::ListInGdsClause);
}

}  // namespace sc::older
