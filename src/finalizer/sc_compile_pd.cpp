/*
 * Compiles one kernel at a time and converts the result to and from an image that can be stored.
 * Finalize clears the previous result, points the source record at the program's sections and lets
 * the shader compiler fill the output record. getBinary writes that record and the pieces it
 * points to one after the other, with offsets in place of pointers, and setBinary checks such an
 * image and turns the offsets back into pointers. Both walk the same table of pieces. Pointers
 * into the output hold until the next Finalize or setBinary.
 */
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>
#include <cstring>

#include "finalizer/client_callbacks.h"
#include "finalizer/sc_compile.h"
#include "frame/devices.h"
#include "frame/options.h"
#include "frame/records.h"
#include "kcl_shader.h"
#include "support/bytes.h"

// Compiles kernels for the chips of the PD family.
namespace kivcl {
namespace {

using OutputRecord = _SC_PD_HWSHADER_CS;

constexpr uint32_t kAql = 1u << 9;  // launch mode: kernels are dispatched by packets

// ---- what the shader compiler reads of its client ----

class scStatePD : public scStateBase {
 public:
  scStatePD(kclCompiler* compiler, kclBinary* binary, const devStatePD& device);

  // A new output record and compile state for the next kernel.
  void reset(bool debug);

 private:
  void setRegisterLimits(const devStatePD& device);

  // That of the older road, with the buffer that it refers to.
  SCClientCompileState shaderState_{};
  // The compile state keeps a raw pointer to these elements, so the vector must not be resized
  // after the constructor.
  std::vector<_SC_PD_USER_DATA_ELEMENT> shaderElements_{1024};

  // Stays empty until the first reset, which Finalize and setBinary call before they fill the
  // output record.
  SCClientCompileState brigState_{};
  std::array<_SC_PD_USER_DATA_ELEMENT, 16> userElements_{};
  std::array<_SC_PD_USER_DATA_ELEMENT, 4> copyShaderElements_{};
  std::array<_SC_PD_USER_DATA_ELEMENT, 64> extUserElements_{};
};

scStatePD::scStatePD(kclCompiler* compiler, kclBinary* binary, const devStatePD& device)
    : scStateBase(compiler, binary, device, sizeof(OutputRecord)) {
  for (int option : {SCOption_MARB_UAV_NONUAV_SYNC_WORKAROUND_BUG216513_1, SCOption_MARB_GLOBAL_RETURN_BUFFER,
                     SCOption_MARB_DYNAMIC_UAV_RESOURCE_MAPPING, SCOption_MARB_UAV_EXTENDED_CACHING,
                     SCOption_MARB_UAV_NONARRAY_FIXUP, SCOption_TRAVO_BYTE_SHORT_WRITE_WORKAROUND_BUG317611})
    setOption(option, false);
  for (int option :
       {SCOption_TRAVO_BARRIER_WORKAROUND_BUG405404, SCOption_TRAVO_IFORK_BACKJUMP_WORKAROUND_BUG368004,
        SCOption_TRAVO_READLANE_SMRD_WORKAROUND_BUG343479,
        SCOption_TRAVOBRUNE_VCCZ_CLOBBER_WORKAROUND_BUG457939,
        SCOption_BRUNE_FLAT_SCRATCH_OOB_WORKAROUND_BUG379895})
    setOption(option, true);
  // On just when HSA_ENABLE_FLAT is switched off, and explicitly off otherwise.
  setOption(SCOption_USE_BUFFER_FOR_HSA_GLOBAL, isSwitchedOff("HSA_ENABLE_FLAT"));

  // Filled once for the object's lifetime, whereas reset fills brigState_ anew for each kernel.
  SCClientCompileState& state = shaderState_;
  state.wavefrontSize = device.wavefrontSize;
  state.shaderEngines = device.shaderEngines;
  setRegisterLimits(device);
  state.userDataScalarRegisters = 16;
  state.apiResourceLimit = 128;
  state.samplerLimit = 16;
  state.constBufferLimit = 19;
  state.reserved0[0] = 1;  // for the shader compiler of a phase library; ours reads no reserved word
  state.uavLimit = 1024;
  state.launchModeFlags = 1u << 0 | 1u << 1;  // immediate elements and descriptor tables
  state.hwShaderStage = SCHW_COMPUTE;
  state.stageFlags = 1u << 2;
  state.immedConstBufferId = 16;
  state.computeConstBufferId = 18;
  state.subroutineBufferId = 17;
  state.userElementCapacity = static_cast<uint32_t>(shaderElements_.size());
  state.userElements = shaderElements_.data();
  // Both pointers lead into this object and aren't set again, so reset has to refill brigState_ in
  // place.
  srcShader.state = &shaderState_;
  srcBrig.state = &brigState_;
}

// The limits that the options set reach the older road alone.
void scStatePD::setRegisterLimits(const devStatePD& device) {
  shaderState_.vectorRegisters =
      registerLimit("limit-vector-registers", device.vectorRegisterLimit,
                    "Warning: the requested number of vector registers was too high, using default value.");
  shaderState_.scalarRegisters =
      registerLimit("limit-scalar-registers", device.scalarRegisterLimit,
                    "Warning: the requested number of scalar registers was too high, using default value.");
}

void scStatePD::reset(bool debug) {
  // This drops the record's pointers but frees nothing; the memory behind them goes with
  // releaseOutput.
  std::memset(static_cast<void*>(output()), 0, sizeof(OutputRecord));
  // The zeroing wiped the size too, and isKernel compares it when an image is loaded.
  output()->recordSize = sizeof(OutputRecord);
  userElements_ = {};
  copyShaderElements_ = {};
  extUserElements_ = {};

  SCClientCompileState& state = brigState_;
  // Starting from an empty state keeps the debug flags of one kernel from reaching the next. The
  // sizes and limits below are constants, while shaderState_ takes its own from the device and the
  // options.
  state = {};
  state.wavefrontSize = 64;
  state.shaderEngines = 2;
  state.vectorRegisters = 256;
  state.scalarRegisters = 102;
  state.userDataScalarRegisters = 16;
  state.apiResourceLimit = 128;
  state.internalResourceLimit = 128;
  if (!isSwitchedOff("HSA_ENABLE_AQL")) state.launchModeFlags = kAql;
  if (debug) state.stageFlags = SCCLIENT_DEBUG_INFO | SCCLIENT_DEBUG_SUPPORT;
  state.intConstRegBufferId = 1;
  state.immedConstBufferId = 15;
  state.lsHsConstBufferId = 19;
  state.sampleInfoBufferId = 16;
  state.samplePaletteBufferId = 17;
  state.computeConstBufferId = 19;
  state.subroutineBufferId = 18;
  state.subroutineFuncTableOffset = 128;
  // Capacity and pointer come from the same array, so its size can change without an edit here.
  state.userElementCapacity = static_cast<uint32_t>(userElements_.size());
  state.userElements = userElements_.data();
  state.reserved3[0] = 4;
  state.copyShaderUserElements = copyShaderElements_.data();
  state.extUserElementCapacity = static_cast<uint32_t>(extUserElements_.size());
  state.extUserElements = extUserElements_.data();
  state.reserved6 = 16;
}

// The cast holds because the constructor passes on what makeState returns, which is a scStatePD.
scStatePD& stateOf(const std::unique_ptr<scStateBase>& state) { return static_cast<scStatePD&>(*state); }

std::unique_ptr<scStateBase> makeState(kclCompiler* compiler, kclBinary* binary) {
  // The binary is dereferenced here, so it must not be null, although registerLimit copes with
  // that.
  const kcl::Device& device = kcl::getDevice(binary->target);
  const devStatePD devState(device.familyId, device.chipId, kcl::kclutGetOptions(binary));
  return std::make_unique<scStatePD>(compiler, binary, devState);
}

// ---- images ----

// What follows the record in an image, in this order: where the record refers to it, and its size.
struct Piece {
  // Both offsets count from the start of the output record.
  size_t pointer;
  size_t count;
  // Bytes per counted item; 1 where the record already counts bytes.
  uint32_t unit;
};
// The order is part of the image format: getBinary lays the pieces out by it and setBinary expects
// them so. Changing it makes stored images unreadable.
constexpr Piece kPieces[] = {
    {offsetof(_SC_HWSHADER, tables), offsetof(_SC_HWSHADER, tablesSize), 1},
    {offsetof(_SC_PD_HWSHADER, objectHeader), offsetof(_SC_PD_HWSHADER, codeLenInByte), 1},
    {offsetof(_SC_PD_HWSHADER, userElements), offsetof(_SC_PD_HWSHADER, userElementCount),
     sizeof(_SC_PD_USER_DATA_ELEMENT)},
    {offsetof(_SC_PD_HWSHADER, extUserElements), offsetof(_SC_PD_HWSHADER, extUserElementCount),
     sizeof(_SC_PD_USER_DATA_ELEMENT)},
};

uint64_t sizeOf(const Piece& piece, const void* record) {
  // Widened before the multiplication, so a huge count in a damaged image can't wrap to a small
  // size. With a unit of 16, 0xFFFFFFFF gives 0xFFFFFFFF0, where 32 bits would leave 0xFFFFFFF0.
  return uint64_t{kcl::loadAs<uint32_t>(static_cast<const uint8_t*>(record) + piece.count)} * piece.unit;
}

bool isKernel(const OutputRecord& record) {
  const _SC_HWSHADER& head = record.common.head;
  // The size comparison also turns away images written with a record of another size.
  return head.recordSize == sizeof record && head.shaderStage == SC_STAGE_COMPUTE;
}

// What the record refers to besides has a symbol of its own in the binary, or is of no use there.
void forgetOtherPieces(void* record) {
  // Each range runs from its first field up to, but not including, its end. It follows the order
  // of the fields, so a field added within one is lost from images as well.
  constexpr size_t ranges[][2] = {
      {offsetof(_SC_HWSHADER, internalConstantCounts), offsetof(_SC_HWSHADER, tables)},
      {offsetof(_SC_PD_HWSHADER, debugDataName), sizeof(_SC_PD_HWSHADER)}};
  for (const auto& [first, end] : ranges) std::memset(static_cast<uint8_t*>(record) + first, 0, end - first);
}

}  // namespace

scCompilePD::scCompilePD(kclCompiler* compiler, kclBinary* binary)
    : scCompileImpl(makeState(compiler, binary), "t") {}

const void* scCompilePD::code() const {
  // Null after a reset, and kernelCode dereferences it, so that needs a successful compile or load
  // first.
  return reinterpret_cast<const _SC_PD_HWSHADER*>(state_->output())->objectHeader;
}

bool scCompilePD::Finalize(const HSAIL_ASM::BrigContainer& program, uint32_t kernelDirective, OptLevel level,
                           bool debug) {
  // Goes together with the reset below, which clears the record's pointers to the memory released
  // here.
  releaseOutput();
  stateOf(state_).reset(debug);

  const SCExportTable& sc = state_->exports();
  _SC_SRCBRIG& source = state_->srcBrig;
  // Relies on the three options having consecutive numbers. Level 1 turns on the second alone, and
  // -1 turns on none. They are written for each kernel because reset leaves the option bits as
  // they were.
  for (int option : {SCOption_C0, SCOption_C1, SCOption_C2})
    sc.setSCOption(source.u32SCOptions, option, level == option - SCOption_C0);
  // The lowest level wouldn't by itself, but a kernel that compiles at one level has to at all.
  sc.setSCOption(source.u32SCOptions, SCOption_REGISTER_SPILLING, true);
  // The sections aren't copied, so the program has to stay alive and unchanged during the compile.
  source.directives = program.directives().data();
  source.directivesSize = program.directives().size();
  source.operands = program.operands().data();
  source.operandsSize = program.operands().size();
  source.strings = program.strings().data();
  source.stringsSize = program.strings().size();
  source.code = program.insts().data();
  source.codeSize = program.insts().size();
  source.kernelDirective = kernelDirective;

  _E_SC_RETURNCODE code = E_SC_OK;
  // Text printed during the compile becomes the reasons in the log. This throws std::bad_alloc
  // when some of it was lost, even if the compile itself succeeded.
  const std::string reasons = collectDebugPrint(
      [&](const SCExportTable&) { code = sc.compileBRIG(handle_->instance, &source, state_->output()); });
  // The log isn't cleared on success and may still tell of an earlier kernel, so go by the
  // returned value.
  if (code == E_SC_OK) return true;
  buildLog_ = reasons + "SCERR " + std::to_string(code) + ": " + sc.getErrorMessage(code);
  // Clears what the failed compile may have left in the output record.
  stateOf(state_).reset(debug);
  return false;
}

bool scCompilePD::Compile(const _il_binary_rec& tokens) {
  const bool compiled = scCompileImpl::Compile(tokens);
  const _SC_SC2CLIENT_INTERFACE& client = state_->client;
  const kiv::option::Options* options = kcl::kclutGetOptions(state_->binary);
  // Replaces the count that the compile left in the record, so it has to come after it.
  if (needChipWorkaround(options, client.chipFamily, client.chipRevision))
    reinterpret_cast<_SC_PD_HWSHADER*>(state_->output())->NumSgprs = 94;
  return compiled;
}

std::vector<uint8_t> scCompilePD::getBinary() const {
  const auto* record = reinterpret_cast<const uint8_t*>(state_->output());
  std::vector<uint8_t> image(record, record + sizeof(OutputRecord));
  // Works on the copy, so the output record keeps its pointers and getDebugBinary can still use
  // them.
  forgetOtherPieces(image.data());
  for (const Piece& piece : kPieces) {
    // Read from the output record, because the copy's field is about to become an offset.
    const auto* data = kcl::loadAs<const uint8_t*>(record + piece.pointer);
    // The present end of the image is where this piece will start. If the record takes R bytes and
    // the first piece 100, the offsets are R and then R + 100. The address is worked out anew each
    // time, as insert may move the image. A null piece gets an offset too but adds no bytes.
    kcl::storeAs<uint64_t>(image.data() + piece.pointer, image.size());
    if (data) image.insert(image.end(), data, data + sizeOf(piece, record));
  }
  return image;
}

bool scCompilePD::setBinary(const void* image, size_t size) {
  releaseOutput();
  stateOf(state_).reset(false);
  kcl::ByteReader reader(image, size);
  auto record = reader.read<OutputRecord>();
  if (!reader.ok() || !isKernel(record)) return false;
  forgetOtherPieces(&record);
  for (const Piece& piece : kPieces) {
    uint8_t* pointer = reinterpret_cast<uint8_t*>(&record) + piece.pointer;
    // The offset must equal the number of bytes read so far, so gaps, overlaps and pieces in
    // another order are refused.
    if (kcl::loadAs<uint64_t>(pointer) != size - reader.remaining()) return false;
    const std::string_view data = reader.readBytes(sizeOf(piece, &record));
    if (!reader.ok()) return false;
    // The piece is copied into the object's own output memory, so the caller may free the image
    // afterwards.
    kcl::storeAs(pointer, copyOutput(data));
  }
  // Done last, so a damaged image leaves the output record as reset made it, without a program.
  std::memcpy(static_cast<void*>(state_->output()), &record, sizeof record);
  return true;
}

std::vector<uint8_t> scCompilePD::getDebugBinary() const {
  const auto& record = *reinterpret_cast<const _SC_PD_HWSHADER*>(state_->output());
  const auto* data = static_cast<const uint8_t*>(record.debugData);
  // A copy, which stays valid when the next kernel releases the output memory.
  return data ? std::vector<uint8_t>(data, data + record.debugDataSize) : std::vector<uint8_t>();
}

}  // namespace kivcl
