/*
 * Builds the metadata record of a kernel from two sources: the code header gives memory sizes,
 * machine model and required work-group size, and the directives give the name and arguments.
 * describeKernel walks the input arguments in order and feeds them to an ArgumentList, which
 * assigns each an offset, a kind and a resource number. Offsets depend on the arguments before, so
 * the order of calls to add is part of the result.
 */
#include <algorithm>

#include "finalizer/metadata.h"
#include "frame/devices.h"
#include "hsail_asm/names.h"
#include "kcl_shader.h"
#include "sc/variable_layout.h"
#include "support/bytes.h"

// The metadata of a kernel that brings none, from its directives and the header of its code.
namespace kivcl {
namespace {

using namespace HSAIL_ASM;
using llvm::argTypeRec;

constexpr std::array<uint32_t, 3> kMetadataVersion = {3, 1, 104};
constexpr uint32_t kArgumentBuffer = 1;

// Collects arguments and places them in their buffer as the shader compiler does.
class ArgumentList {
 public:
  void add(const DirectiveVariable& variable);
  std::vector<argTypeRec> take() { return std::move(arguments_); }

 private:
  uint32_t place(const DirectiveVariable& variable);

  // end_ is the first byte behind the last argument, before any rounding. Samplers and images are
  // numbered separately, each from 0.
  std::vector<argTypeRec> arguments_;
  uint64_t end_ = 0;
  uint32_t samplers_ = 0;
  uint32_t images_ = 0;
};

// Spells the type's name and looks up its code: 32 signed bits give "i32", 8 unsigned ones "u8". A
// float that has neither 16 nor 32 bits counts as "double".
uint32_t typeCode(unsigned type, unsigned bits) {
  if (isFloatType(type)) return llvm::typeCodeOf(bits == 16 ? "half" : bits == 32 ? "float" : "double");
  return llvm::typeCodeOf((isSignedType(type) ? "i" : "u") + std::to_string(bits));
}

// A dimension of 0 counts as one element.
uint64_t sizeOf(const DirectiveVariable& variable) {
  return std::max<uint64_t>(variable.dim(), 1) * sc::SCVariableTypeSize(variable.type());
}

uint32_t ArgumentList::place(const DirectiveVariable& variable) {
  const uint32_t naturalAlignment = sc::SCVariableTypeAlignment(variable.type());
  // The strictest of natural and declared alignment wins, and 1 keeps the alignment from being
  // zero. With end_ at 4, an 8-byte variable aligned to 8 goes to offset 8 and end_ becomes 16.
  const uint64_t offset = kcl::alignUp(end_, std::max<uint32_t>({naturalAlignment, variable.align(), 1}));
  end_ = offset + sizeOf(variable);
  return static_cast<uint32_t>(offset);
}

void ArgumentList::add(const DirectiveVariable& variable) {
  // Done before the kind is known, because samplers and images take up buffer space too and move
  // what follows.
  const uint32_t offset = place(variable);
  argTypeRec& argument = arguments_.emplace_back();
  argument.argName = variable.name();
  const unsigned type = variable.type();
  if (type == BRIG_TYPE_SAMP) {
    argument.argKind = KCL_ARGUMENT_SAMPLER;
    argument.info.sampler = {{samplers_++, 0, offset}};
    return;
  }
  if (type == BRIG_TYPE_ROIMG || type == BRIG_TYPE_RWIMG) {
    constexpr uint32_t readOnly = 1, readWrite = 3;
    argument.argKind = KCL_ARGUMENT_IMAGE;
    argument.info.image = {images_++, kArgumentBuffer, offset, type == BRIG_TYPE_ROIMG ? readOnly : readWrite,
                           0};
    return;
  }
  // Packed types are described by their elements: 4 bytes of 8-bit elements give 4 * 8 / 8 = 4
  // elements.
  const unsigned elementType = isPackedType(type) ? unsigned{packedType2elementType(type)} : type;
  // A type narrower than a byte is counted as 8 bits wide, which also keeps the divisor below from
  // being zero.
  const unsigned elementBits = std::clamp(getBitSize(elementType), 8u, 64u);
  const auto elements = static_cast<uint32_t>(sizeOf(variable) * 8 / elementBits);
  argument.argKind = KCL_ARGUMENT_VALUE;
  argument.info.value = {elements, kArgumentBuffer, offset, typeCode(elementType, elementBits)};
}

}  // namespace

llvm::KIVILMetadata describeKernel(const kclTargetInfo& target, const DirectiveKernel& kernel,
                                   const kiv_kernel_code_t& code) {
  llvm::KIVILMetadata metadata;
  metadata.kernelName = kernel.name();
  metadata.version = kMetadataVersion;
  metadata.device = kcl::getDevice(target).codeGenerator;
  metadata.abi64 = code.hsail_machine_model != 0;
  metadata.hwLocalSize = code.workgroup_group_segment_byte_size;
  metadata.hwPrivateSize = code.workitem_private_segment_byte_size;
  metadata.hwRegionSize = code.gds_segment_byte_size;

  const hsa_control_directives_t& controls = code.control_directives;
  metadata.hasCws = (controls.enabled & HSACONTROL_REQUIRED_WORKGROUP_SIZE) != 0;
  // The sizes in the header are read only when the enabled bit says so. Otherwise cws keeps its
  // initial value.
  if (metadata.hasCws)
    std::copy_n(controls.required_workgroup_size, metadata.cws.size(), metadata.cws.begin());

  ArgumentList arguments;
  Directive argument = kernel.firstInArg();
  // Arguments lie one behind the other in the directive section, so the end of one is the offset
  // of the next. The walk stops at the declared count, or earlier at a null directive.
  for (unsigned i = 0; argument && i < kernel.inArgCount(); ++i) {
    arguments.add(argument);
    argument = argument.container()->directives().at(argument.brigEnd());
  }
  metadata.args = arguments.take();
  return metadata;
}

}  // namespace kivcl
