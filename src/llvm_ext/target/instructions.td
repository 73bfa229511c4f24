// The machine instructions, each with its HSAIL mnemonic and the layout of its operands. Operations that only
// builtins reach have no instruction of their own: intrinsics.def has their mnemonics.

// ---- operands ----

// A register or an immediate, which holds the bits of a value of any type.
class Source<RegisterClass registers> : RegisterOperand<registers> {
  let OperandNamespace = "HSAIL";
  let OperandType = "OPERAND_SOURCE";
}
def Source1  : Source<CR>;
def Source32 : Source<GPR32>;
def Source64 : Source<GPR64>;

// A type of values, with the registers that hold it and HSAIL's names for it.
class Kind<ValueType vt, RegisterClass rc, Source src, string text> {
  ValueType type = vt;
  RegisterClass registers = rc;
  Source source = src;
  string name = text;
}
def Bit    : Kind<i1, CR, Source1, "b1">;
def Bits32 : Kind<i32, GPR32, Source32, "b32">;
def Int    : Kind<i32, GPR32, Source32, "s32">;
def UInt   : Kind<i32, GPR32, Source32, "u32">;
def Bits64 : Kind<i64, GPR64, Source64, "b64">;
def Long   : Kind<i64, GPR64, Source64, "s64">;
def ULong  : Kind<i64, GPR64, Source64, "u64">;
def Float  : Kind<f32, GPR32, Source32, "f32">;
def Double : Kind<f64, GPR64, Source64, "f64">;

// ---- formats ----

// How machine operands become BRIG operands; brig/instructions.cpp has a function for each.
class Layout;
def Plain   : Layout;  // one for one
def Compare : Layout;  // result, two sources, BrigCompareOperation
def Load    : Layout;  // registers, then those of MemoryOperands
def Store   : Layout;  // the same
def Address : Layout;  // the same, with one register
def Builtin : Layout;  // results, the intrinsic's number, its operands
def ScopeStart : Layout;  // callee
def ScopeEnd   : Layout;
def Call    : Layout;  // callee
def Pseudo  : Layout;  // replaced before it is printed
def Layouts : GenericEnum { let FilterClass = "Layout"; }

class Inst<string text, Layout form, dag outputs, dag inputs, list<dag> pattern = []> : Instruction {
  let Namespace = "HSAIL";
  let OutOperandList = outputs;
  let InOperandList = inputs;
  let Pattern = pattern;
  let hasSideEffects = 0;
  let mayLoad = 0;
  let mayStore = 0;
  let isPseudo = !eq(form, Pseudo);

  Instruction opcode = !cast<Instruction>(NAME);
  string mnemonic = text;
  Layout layout = form;
}
def Formats : GenericTable {
  let FilterClass = "Inst";
  let CppTypeName = "Format";
  let Fields = ["opcode", "mnemonic", "layout"];
  string TypeOf_layout = "Layouts";
  let PrimaryKey = ["opcode"];
  let PrimaryKeyName = "findFormat";
}

class Convert<string text, SDPatternOperator node, Kind to, Kind from>
    : Inst<text, Plain, (outs to.registers:$d), (ins from.source:$a), [(set to.type:$d, (node from.type:$a))]>;
class Unary<string stem, SDPatternOperator node, Kind k> : Convert<stem#"_"#k.name, node, k, k>;
class Binary<string stem, SDPatternOperator node, Kind k, Kind second = k>
    : Inst<stem#"_"#k.name, Plain, (outs k.registers:$d), (ins k.source:$a, second.source:$b),
           [(set k.type:$d, (node k.type:$a, second.type:$b))]>;
class Ternary<string stem, SDPatternOperator node, Kind k, Kind first = k, Kind rest = k>
    : Inst<stem#"_"#k.name, Plain, (outs k.registers:$d), (ins first.source:$a, rest.source:$b, rest.source:$c),
           [(set k.type:$d, (node first.type:$a, rest.type:$b, rest.type:$c))]>;

// ---- moves and logic ----

foreach k = [Bit, Bits32, Bits64] in {
  let isMoveReg = 1 in def mov_r_#k.name : Unary<"mov", null_frag, k>;
  let isMoveImm = 1, isReMaterializable = 1, isAsCheapAsAMove = 1 in
  def mov_i_#k.name : Inst<"mov_"#k.name, Plain, (outs k.registers:$d), (ins i64imm:$bits)>;

  def and_#k.name  : Binary<"and", and, k>;
  def or_#k.name   : Binary<"or", or, k>;
  def xor_#k.name  : Binary<"xor", xor, k>;
  def not_#k.name  : Unary<"not", not, k>;
  def cmov_#k.name : Ternary<"cmov", select, k, Bit>;
}

foreach k = [Bits32, Bits64] in {
  def bitrev_#k.name    : Unary<"bitrev", bitreverse, k>;
  def bitselect_#k.name : Ternary<"bitselect", null_frag, k>;
  def popcount_#k.name  : Convert<"popcount_u32_"#k.name, null_frag, UInt, k>;
}
def bitalign_b32  : Ternary<"bitalign", null_frag, Bits32>;
def bytealign_b32 : Ternary<"bytealign", null_frag, Bits32>;

// The halves of 64 bits, by their number.
def pack_u32x2   : Inst<"pack_u32x2_u32", Plain, (outs GPR64:$d), (ins Source64:$a, Source32:$half, i32imm:$n)>;
def unpack_u32x2 : Inst<"unpack_u32_u32x2", Plain, (outs GPR32:$d), (ins Source64:$a, i32imm:$n)>;

// ---- integers ----

// Divisions of 64 bits mostly lie behind a test whether 32 would do. One that stands in several places isn't
// moved in front of those.
foreach k = [UInt, ULong] in {
  def add_#k.name   : Binary<"add", add, k>;
  def sub_#k.name   : Binary<"sub", sub, k>;
  def mul_#k.name   : Binary<"mul", mul, k>;
  def mad_#k.name   : Ternary<"mad", null_frag, k>;
  def mulhi_#k.name : Binary<"mulhi", mulhu, k>;
  let isNotDuplicable = !eq(k.name, "u64") in {
    def div_#k.name : Binary<"div", udiv, k>;
    def rem_#k.name : Binary<"rem", urem, k>;
  }
  def min_#k.name   : Binary<"min", umin, k>;
  def max_#k.name   : Binary<"max", umax, k>;
  def shl_#k.name   : Binary<"shl", shl, k, UInt>;
  def shr_#k.name   : Binary<"shr", srl, k, UInt>;
  def bitextract_#k.name : Ternary<"bitextract", null_frag, k, k, UInt>;
  def firstbit_#k.name   : Convert<"firstbit_u32_"#k.name, null_frag, UInt, k>;
  def lastbit_#k.name    : Convert<"lastbit_u32_"#k.name, null_frag, UInt, k>;
}

foreach k = [Int, Long] in {
  def neg_#k.name   : Unary<"neg", ineg, k>;
  def abs_#k.name   : Unary<"abs", abs, k>;
  def mulhi_#k.name : Binary<"mulhi", mulhs, k>;
  let isNotDuplicable = !eq(k.name, "s64") in {
    def div_#k.name : Binary<"div", sdiv, k>;
    def rem_#k.name : Binary<"rem", srem, k>;
  }
  def min_#k.name   : Binary<"min", smin, k>;
  def max_#k.name   : Binary<"max", smax, k>;
  def shr_#k.name   : Binary<"shr", sra, k, UInt>;
}

// ---- floats ----

def anyRint : PatFrags<(ops node:$a), [(frint node:$a), (fnearbyint node:$a), (froundeven node:$a)]>;

// Denormal floats count as zeros, denormal doubles don't.
foreach k = [Float, Double] in {
  defvar ftz = !if(!eq(k.name, "f32"), "_ftz", "");
  def add_#k.name      : Binary<"add"#ftz, fadd, k>;
  def sub_#k.name      : Binary<"sub"#ftz, fsub, k>;
  def mul_#k.name      : Binary<"mul"#ftz, fmul, k>;
  def div_#k.name      : Binary<"div"#ftz, fdiv, k>;
  def min_#k.name      : Binary<"min"#ftz, fminnum, k>;
  def max_#k.name      : Binary<"max"#ftz, fmaxnum, k>;
  def fma_#k.name      : Ternary<"fma"#ftz, fma, k>;
  def sqrt_#k.name     : Unary<"sqrt"#ftz, fsqrt, k>;
  def ceil_#k.name     : Unary<"ceil"#ftz, fceil, k>;
  def floor_#k.name    : Unary<"floor"#ftz, ffloor, k>;
  def trunc_#k.name    : Unary<"trunc"#ftz, ftrunc, k>;
  def rint_#k.name     : Unary<"rint"#ftz, anyRint, k>;
  def neg_#k.name      : Unary<"neg", fneg, k>;
  def abs_#k.name      : Unary<"abs", fabs, k>;
  def copysign_#k.name : Binary<"copysign", fcopysign, k>;
  def nfma_#k.name     : Ternary<"nfma", null_frag, k>;
  def nrcp_#k.name     : Unary<"nrcp", null_frag, k>;
  def nrsqrt_#k.name   : Unary<"nrsqrt", null_frag, k>;

  foreach i = [Int, UInt] in
  foreach rounding = ["zeroi", "neari", "upi", "downi"] in
    def cvt_#rounding#"_"#i.name#"_"#k.name : Convert<"cvt"#ftz#"_"#rounding#"_"#i.name#"_"#k.name, null_frag, i, k>;
  foreach i = [Int, Long] in def cvt_#k.name#"_"#i.name : Convert<"cvt_"#k.name#"_"#i.name, sint_to_fp, k, i>;
  foreach i = [UInt, ULong] in def cvt_#k.name#"_"#i.name : Convert<"cvt_"#k.name#"_"#i.name, uint_to_fp, k, i>;
  def cvt_#k.name#_f16 : Convert<"cvt_"#k.name#"_f16", f16_to_fp, k, UInt>;
  def cvt_f16_#k.name  : Convert<"cvt_f16_"#k.name, fp_to_f16, UInt, k>;
}
foreach k = [Float, Double] in {
  def qrn_min_#k.name : Binary<"qrn_min", null_frag, k>;
  def qrn_max_#k.name : Binary<"qrn_max", null_frag, k>;
}

// ---- comparisons and conversions; the result's type is named first ----

foreach k = [Int, UInt, Long, ULong, Float, Double] in
  def cmp_#k.name : Inst<"cmp_eq"#!if(!eq(k.name, "f32"), "_ftz", "")#"_b1_"#k.name, Compare, (outs CR:$d),
                         (ins k.source:$a, k.source:$b, i32imm:$operation)>;

def extension : PatFrags<(ops node:$a), [(zext node:$a), (anyext node:$a)]>;
def cvt_u32_b1  : Convert<"cvt_u32_b1", extension, UInt, Bit>;
def cvt_u64_b1  : Convert<"cvt_u64_b1", extension, ULong, Bit>;
def cvt_u64_u32 : Convert<"cvt_u64_u32", extension, ULong, UInt>;
def cvt_s64_s32 : Convert<"cvt_s64_s32", sext, Long, Int>;
def cvt_u32_u64 : Convert<"cvt_u32_u64", trunc, UInt, ULong>;
def cvt_b1_u32  : Convert<"cvt_b1_u32", null_frag, Bit, UInt>;
def cvt_s32_s8  : Convert<"cvt_s32_s8", null_frag, Int, Int>;
def cvt_s32_s16 : Convert<"cvt_s32_s16", null_frag, Int, Int>;
def cvt_f64_f32 : Convert<"cvt_ftz_f64_f32", fpextend, Double, Float>;
def cvt_f32_f64 : Convert<"cvt_ftz_f32_f64", fpround, Float, Double>;

// ---- memory ----

// What follows the registers of a load or store. HSAIL::MemoryOperand names them for C++.
defvar MemoryOperands = (ins unknown:$base, unknown:$index, i64imm:$offset, i32imm:$type, i32imm:$segment,
                             i32imm:$width);

foreach k = [Bits32, Bits64] in {
  foreach lanes = 1-4 in {
    defvar names = !cond(!eq(lanes, 1): ["a"], !eq(lanes, 2): ["a", "b"], !eq(lanes, 3): ["a", "b", "c"],
                         true: ["a", "b", "c", "d"]);
    defvar stored = !if(!eq(lanes, 1), !dag(ins, [k.source], names), !dag(ins, !listsplat(k.registers, lanes), names));
    let mayLoad = 1 in
    def ld_#k.name#_v#lanes : Inst<"ld", Load, !dag(outs, !listsplat(k.registers, lanes), names), MemoryOperands>;
    let mayStore = 1 in def st_#k.name#_v#lanes : Inst<"st", Store, (outs), !con(stored, MemoryOperands)>;
  }
  // Formal arguments and samplers never change, so their loads may move.
  def ld_param_#k.name : Inst<"ld", Load, (outs k.registers:$d), MemoryOperands>;
  let isReMaterializable = 1 in def lda_#k.name : Inst<"lda", Address, (outs k.registers:$d), MemoryOperands>;
}

// Control registers are spilled through a reserved register.
let mayLoad = 1 in def ld_b1 : Inst<"", Pseudo, (outs CR:$d), MemoryOperands>;
let mayStore = 1 in def st_b1 : Inst<"", Pseudo, (outs), !con((ins CR:$a), MemoryOperands)>;

foreach k = [UInt, ULong] in
foreach operation = ["stof", "ftos"] in
foreach segment = ["group", "private"] in
  def operation#"_"#segment#"_"#k.name : Unary<operation#"_"#segment#"_"#k.name, null_frag, k>;

// ---- builtins, by their results ----

class BuiltinWith<dag results> : Inst<"", Builtin, results, (ins i32imm:$number, variable_ops)>;
def builtin_b1  : BuiltinWith<(outs CR:$d)>;
def builtin_b32 : BuiltinWith<(outs GPR32:$d)>;
def builtin_b64 : BuiltinWith<(outs GPR64:$d)>;
let hasSideEffects = 1, mayLoad = 1, mayStore = 1, isConvergent = 1 in {
  def builtin_void        : BuiltinWith<(outs)>;
  def builtin_b32_ordered : BuiltinWith<(outs GPR32:$d)>;
  def builtin_b64_ordered : BuiltinWith<(outs GPR64:$d)>;
  def builtin_texel       : BuiltinWith<(outs GPR32:$r, GPR32:$g, GPR32:$b, GPR32:$a)>;
}
def dispatchid_u64 : Inst<"dispatchid_u64", Plain, (outs GPR64:$d), (ins)>;

// ---- control flow ----

let isTerminator = 1 in {
  let isBranch = 1 in {
    let isBarrier = 1 in def branch : Inst<"brn", Plain, (outs), (ins unknown:$target), [(br bb:$target)]>;
    def branch_cond : Inst<"cbr", Plain, (outs), (ins CR:$c, unknown:$target), [(brcond i1:$c, bb:$target)]>;
    // HSAIL has no such branch. As long as LLVM turns branches around, it spares the search for a free register.
    def branch_unless : Inst<"", Pseudo, (outs), (ins CR:$c, unknown:$target), [(brcond (not i1:$c), bb:$target)]>;
  }
  let isReturn = 1, isBarrier = 1 in def ret : Inst<"ret", Plain, (outs), (ins)>;
}

// A callee has registers of its own, so a call changes none.
let hasSideEffects = 1, isConvergent = 1 in {
  def arg_scope_start : Inst<"", ScopeStart, (outs), (ins unknown:$callee)>;
  def arg_scope_end   : Inst<"", ScopeEnd, (outs), (ins)>;
  let isCall = 1, mayLoad = 1, mayStore = 1 in def target_call : Inst<"call", Call, (outs), (ins unknown:$callee)>;
}
