// Variables in BRIG: those of the module with their initial bytes, literal samplers, and arguments.
#include "hsail_asm/names.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/target/brig/printer.h"

namespace llvm {

using namespace HSAIL_ASM;

namespace {

// Arrays and vectors are arrays of their innermost elements. What BRIG has no type for is an array of bytes.
BrigTypeX elementTypeOf(Type* type, const DataLayout& layout) {
  while (type->isArrayTy() || type->isVectorTy()) type = type->getContainedType(0);
  if (type->isFloatTy()) return BRIG_TYPE_F32;
  if (type->isDoubleTy()) return BRIG_TYPE_F64;
  // Whatever is neither float, double, integer nor pointer counts as 0 bits and falls through to
  // bytes, as do integers of odd widths. So [3 x <2 x i16>] gives U16, while a half, a struct or
  // an i24 gives U8.
  const uint64_t bits = type->isIntOrPtrTy() ? layout.getTypeSizeInBits(type).getFixedSize() : 0;
  return bits == 16 ? BRIG_TYPE_U16 : bits == 32 ? BRIG_TYPE_U32 : bits == 64 ? BRIG_TYPE_U64 : BRIG_TYPE_U8;
}

// The bytes of a constant as they lie in memory, without the zeros at their end.
class InitializerBuffer {
 public:
  explicit InitializerBuffer(const DataLayout& layout) : layout_(layout) {}

  // Descends into the constant and writes its leaves in the order of their offsets. That order is
  // required, because writeBytes cuts the buffer to the offset it is given. For {i8 1, i32 2} with
  // the i32 at offset 4, one byte is written, three zeros fill the gap, and four bytes follow.
  void write(const Constant& value, uint64_t at) {
    Type* const type = value.getType();
    // Nothing is written for zeros. If a later element follows, its write fills the gap; if none
    // does, the buffer simply ends earlier.
    if (value.isNullValue() || isa<UndefValue>(value)) return;
    if (const auto* integer = dyn_cast<ConstantInt>(&value)) return writeBits(integer->getValue(), at);
    if (type->isPointerTy()) {  // made of a number: addresses have been refused
      const APInt& number = cast<ConstantInt>(value.getOperand(0))->getValue();
      return writeBits(number.zextOrTrunc(layout_.getPointerTypeSizeInBits(type)), at);
    }
    if (const auto* real = dyn_cast<ConstantFP>(&value))
      return writeBits(real->getValueAPF().bitcastToAPInt(), at);
    if (const auto* data = dyn_cast<ConstantDataSequential>(&value))
      return writeBytes(data->getRawDataValues(), at);
    // Reached by integer vectors that aren't plain data, such as those of i1 or with undefined
    // elements.
    if (type->isVectorTy() && type->isIntOrIntVectorTy()) return writeBits(packed(value), at);
    // Structs, arrays and the remaining vectors. A struct's offsets come from its layout, padding
    // included; other elements lie one allocation size apart, so the second {i32, i8} of an array
    // starts at 8 when the struct takes 8 bytes.
    for (unsigned i = 0; i < value.getNumOperands(); ++i) {
      const Constant& element = *value.getAggregateElement(i);
      write(element,
            at + (type->isStructTy() ? layout_.getStructLayout(cast<StructType>(type))->getElementOffset(i)
                                     : i * layout_.getTypeAllocSize(element.getType())));
    }
  }

  std::string bytes;

 private:
  // A vector's elements have no gaps between them, however many bits they have.
  static APInt packed(const Constant& vector) {
    const unsigned width = vector.getType()->getScalarSizeInBits();
    // Element 0 takes the lowest bits, and elements that aren't integers, such as undefined ones,
    // stay zero. <4 x i1> <1, 0, 1, 1> becomes the four bits 1101, which is 13, and is written as
    // one byte.
    APInt bits(width * vector.getNumOperands(), 0);
    for (unsigned i = 0; i < vector.getNumOperands(); ++i)
      if (const auto* element = dyn_cast<ConstantInt>(vector.getOperand(i)))
        bits.insertBits(element->getValue(), i * width);
    return bits;
  }
  // Takes the low bytes of the number from its words, which relies on a little-endian host. The
  // width is rounded up to bytes: an i24 gives three, an i1 gives one.
  void writeBits(const APInt& bits, uint64_t at) {
    writeBytes({reinterpret_cast<const char*>(bits.getRawData()), divideCeil(bits.getBitWidth(), 8)}, at);
  }
  void writeBytes(StringRef more, uint64_t at) {
    // Growing fills with zeros, but an offset below the present size would drop bytes already
    // written.
    bytes.resize(at);
    bytes += more;
  }

  const DataLayout& layout_;
};

// The bits of a literal sampler, as OpenCL's constants set them.
void describeSampler(const DirectiveSamplerInit& sampler, uint32_t bits) {
  constexpr uint32_t kNormalized = 0x1, kAddressing = 0xE, kFilter = 0x30, kLinear = 0x20;
  // Indexed by the addressing bits shifted down by one, which gives 0 to 7. The three entries
  // without an initializer are zero. For bits 0x22 the index is 1, so the boundary is wrap and the
  // filter linear; as kNormalized isn't set, the boundary then becomes clamp.
  constexpr BrigSamplerBoundaryMode kBoundaries[kAddressing / 2 + 1] = {
      BRIG_BOUNDARY_UNDEFINED, BRIG_BOUNDARY_WRAP, BRIG_BOUNDARY_CLAMP, BRIG_BOUNDARY_BORDER,
      BRIG_BOUNDARY_MIRROR};
  SamplerModifier modifier;
  modifier.isUnnormalized(!(bits & kNormalized));
  modifier.filter((bits & kFilter) == kLinear ? BRIG_FILTER_LINEAR : BRIG_FILTER_NEAREST);
  sampler.modifier(modifier);
  BrigSamplerBoundaryMode boundary = kBoundaries[(bits & kAddressing) / 2];
  // Only normalised coordinates repeat. OpenCL leaves it open what others read beyond the edge; BRIG forbids
  // it.
  if (!(bits & kNormalized) && (boundary == BRIG_BOUNDARY_WRAP || boundary == BRIG_BOUNDARY_MIRROR))
    boundary = BRIG_BOUNDARY_CLAMP;
  sampler.boundaryU(boundary);
  sampler.boundaryV(boundary);
  sampler.boundaryW(boundary);
}

}  // namespace

std::string BRIGAsmPrinter::nameOf(const GlobalValue& global) const {
  // The cast gives null for a function, which therefore gets "&" like a variable of the module.
  const bool isLocal = subtarget_.moduleInfo.variablesOfKernels.count(dyn_cast<GlobalVariable>(&global));
  return (isLocal ? "%" : "&") + global.getName().str();
}

void BRIGAsmPrinter::emitGlobalVariable(const GlobalVariable& global) {
  const DataLayout& layout = module_.getDataLayout();
  Type* const type = global.getValueType();
  const BrigSegment segment = HSAIL::segmentOfVariable(global.getAddressSpace());
  const BrigTypeX element = elementTypeOf(type, layout);
  const uint64_t elementSize = getBitSize(element) / 8;
  // The size includes padding at the end: <3 x i32> with an allocation size of 16 becomes four
  // U32. A type without size, such as [0 x i32], still gets one element. A half is two U8 and so
  // becomes an array, though it is a scalar in LLVM.
  const uint64_t count = std::max<uint64_t>(layout.getTypeAllocSize(type) / elementSize, 1);
  const Variable variable = count > 1 || type->isAggregateType() || type->isVectorTy()
                                ? builder_.addArrayVariable(nameOf(global), count, segment, element)
                                : builder_.addVariable(nameOf(global), segment, element);
  // An array gets at least 4, whatever its elements: [3 x i8] with alignment 1 is raised to 4. An
  // i64 gets at least its own 8.
  variable.align(
      std::max({global.getAlign().valueOrOne().value(), elementSize, uint64_t{count > 1 ? 4u : 1u}}));
  if (debug_) debug_->places.variables[&global] = variable.brigOffset();
  if (global.hasInitializer() && !HSAIL::isPerLaunch(global.getAddressSpace()))
    emitVariableInitializer(variable, *global.getInitializer());
}

void BRIGAsmPrinter::emitVariableInitializer(const Variable& variable, const Constant& value) {
  InitializerBuffer buffer(module_.getDataLayout());
  buffer.write(value, 0);
  const uint64_t elementSize = getBitSize(variable.type()) / 8;
  // The initializer may have fewer elements than the variable, since zeros at the end can be
  // missing from the buffer, but it has at least one. An all-zero [100 x i32] leaves the buffer
  // empty, so the count is 1 and the data four zero bytes.
  const uint64_t count = std::max<uint64_t>(divideCeil(buffer.bytes.size(), elementSize), 1);
  buffer.bytes.resize(count * elementSize);
  const DirectiveVariableInit initializer = builder_.createVariableInitializer(variable.type());
  initializer.elementCount(count);
  initializer.data(buffer.bytes);
  variable.init(initializer);
}

// Selection has found those of the function that comes next.
void BRIGAsmPrinter::declareSamplers() {
  const ArrayRef<uint32_t> samplers = subtarget_.moduleInfo.imageHandles.samplers();
  // The counter outlives the call, so each sampler is declared once for the module although the
  // list grows from function to function. With two declared and three in the list, only index 2 is
  // added.
  for (; declaredSamplers_ < samplers.size(); ++declaredSamplers_) {
    const Variable variable =
        builder_.addSampler(HSAILImageHandles::samplerSymbol(declaredSamplers_), BRIG_SEGMENT_READONLY);
    const DirectiveSamplerInit initializer = builder_.createSamplerInitializer();
    describeSampler(initializer, samplers[declaredSamplers_]);
    variable.init(initializer);
  }
}

BRIGAsmPrinter::Variable BRIGAsmPrinter::declareParameter(const HSAIL::Parameter& parameter,
                                                          BrigSegment segment) {
  // Only a count of 0 means a scalar; a count of 1 still makes an array.
  return parameter.elementCount
             ? builder_.addArrayVariable(parameter.name, parameter.elementCount, segment, parameter.type)
             : builder_.addVariable(parameter.name, segment, parameter.type);
}

}  // namespace llvm
