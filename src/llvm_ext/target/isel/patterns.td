// Patterns that span several nodes or need several instructions. The others stand with their instructions;
// selector.cpp takes constants, comparisons, memory and builtins. Constants become immediates after selection.

class I<string name> { Instruction i = !cast<Instruction>(name); }

def UnsafeMath       : Predicate<"settings().unsafeMath">;
def LessPreciseFPMAD : Predicate<"(settings().lessPreciseMad || settings().unsafeMath)">;
def QRNMinMax        : Predicate<"settings().qrnMinMax">;

// ---- integers ----

def LowMask : PatLeaf<(imm), [{ return N->getAPIntValue().isMask() && !N->isAllOnes(); }]>;
def MaskWidth : SDNodeXForm<imm, [{
  return CurDAG->getTargetConstant(N->getAPIntValue().countPopulation(), SDLoc(N), MVT::i32);
}]>;
def Natural : PatLeaf<(imm), [{ return N->getAPIntValue().isNonNegative(); }]>;
def OnlyProduct : PatFrag<(ops node:$a, node:$b), (mul node:$a, node:$b), [{ return N->hasOneUse(); }]>;

multiclass IntegerPatterns<ValueType t, string size, int countMask> {
  def : Pat<(add (OnlyProduct t:$a, t:$b), t:$c), (I<"mad_u"#size>.i $a, $b, $c)>;

  // The instructions mask their counts themselves.
  def : Pat<(shl t:$a, (and i32:$n, countMask)), (I<"shl_u"#size>.i $a, $n)>;
  def : Pat<(srl t:$a, (and i32:$n, countMask)), (I<"shr_u"#size>.i $a, $n)>;
  def : Pat<(sra t:$a, (and i32:$n, countMask)), (I<"shr_s"#size>.i $a, $n)>;

  // LLVM makes an unsigned minimum of one whose operands it knows to be natural.
  def : Pat<(umin (smax t:$a, Natural:$low), Natural:$high),
            (I<"min_s"#size>.i (I<"max_s"#size>.i $a, $low), $high)>;

  def : Pat<(and (srl t:$a, (i32 imm:$first)), LowMask:$mask),
            (I<"bitextract_u"#size>.i $a, imm:$first, (i32 (MaskWidth $mask)))>;

  def : Pat<(or (and t:$s, t:$a), (and (not t:$s), t:$b)), (I<"bitselect_b"#size>.i $s, $a, $b)>;
  def : Pat<(xor t:$b, (and t:$s, (xor t:$a, t:$b))), (I<"bitselect_b"#size>.i $s, $a, $b)>;

  // The majority of three: where two differ, the third decides.
  foreach ops = [[xor, xor], [or, xor], [or, or]] in {
    defvar outer = ops[0];
    defvar inner = ops[1];
    def : Pat<(outer (and t:$a, (inner t:$b, t:$c)), (and t:$b, t:$c)),
              (I<"bitselect_b"#size>.i (I<"xor_b"#size>.i $b, $c), $a, $b)>;
  }

  def : Pat<(t (sext i1:$c)), (I<"cmov_b"#size>.i $c, (t -1), (t 0))>;
}
defm : IntegerPatterns<i32, "32", 31>;
defm : IntegerPatterns<i64, "64", 63>;

def : Pat<(ctpop i32:$a), (popcount_b32 $a)>;
def : Pat<(ctpop i64:$a), (cvt_u64_u32 (popcount_b64 $a))>;
def : Pat<(ctlz_zero_undef i32:$a), (firstbit_u32 $a)>;
def : Pat<(ctlz_zero_undef i64:$a), (cvt_u64_u32 (firstbit_u64 $a))>;
def : Pat<(cttz_zero_undef i32:$a), (lastbit_u32 $a)>;
def : Pat<(cttz_zero_undef i64:$a), (cvt_u64_u32 (lastbit_u64 $a))>;

// bitalign and bytealign take the low word first.
def WholeBytes : ImmLeaf<i32, [{ return Imm % 8 == 0; }]>;
def RotateBytes : SDNodeXForm<imm, [{
  return CurDAG->getTargetConstant(N->getZExtValue() % 32 / 8, SDLoc(N), MVT::i32);
}]>;
def : Pat<(fshr i32:$high, i32:$low, i32:$n), (bitalign_b32 $low, $high, $n)>;
def : Pat<(rotr i32:$a, i32:$n), (bitalign_b32 $a, $a, $n)>;
def : Pat<(rotr i32:$a, WholeBytes:$n), (bytealign_b32 $a, $a, (i32 (RotateBytes $n)))>;
def : Pat<(bswap i32:$a),
          (bitselect_b32 (i32 0x00ff00ff), (bytealign_b32 $a, $a, (i32 3)), (bytealign_b32 $a, $a, (i32 1)))>;

def : Pat<(shl (i64 (extension i32:$high)), (i32 32)), (pack_u32x2 (i64 0), $high, 1)>;
def : Pat<(or (shl (i64 (extension i32:$high)), (i32 32)), (i64 (zext i32:$low))),
          (pack_u32x2 (cvt_u64_u32 $low), $high, 1)>;
def : Pat<(i32 (trunc (srl i64:$a, (i32 32)))), (unpack_u32x2 $a, 1)>;

// The chip shifts 64 bits slowly, and often only a part of them is wanted.
def FromLowWord  : ImmLeaf<i32, [{ return Imm > 0 && Imm < 32; }]>;
def FromHighWord : ImmLeaf<i32, [{ return Imm > 32 && Imm < 64; }]>;
def InHighWord   : SDNodeXForm<imm, [{
  return CurDAG->getTargetConstant(N->getZExtValue() - 32, SDLoc(N), MVT::i32);
}]>;
def srlForPart : PatFrag<(ops node:$a, node:$n), (srl node:$a, node:$n), [{ return N->hasOneUse(); }]>;
def : Pat<(i32 (trunc (srlForPart i64:$a, FromLowWord:$n))),
          (bitalign_b32 (cvt_u32_u64 $a), (unpack_u32x2 $a, 1), $n)>;
def : Pat<(i32 (trunc (srlForPart i64:$a, FromHighWord:$n))),
          (shr_u32 (unpack_u32x2 $a, 1), (i32 (InHighWord $n)))>;

def : Pat<(sext_inreg i32:$a, i8), (cvt_s32_s8 $a)>;
def : Pat<(sext_inreg i32:$a, i16), (cvt_s32_s16 $a)>;
def : Pat<(sext_inreg i64:$a, i8), (cvt_s64_s32 (cvt_s32_s8 (cvt_u32_u64 $a)))>;
def : Pat<(sext_inreg i64:$a, i16), (cvt_s64_s32 (cvt_s32_s16 (cvt_u32_u64 $a)))>;
def : Pat<(sext_inreg i64:$a, i32), (cvt_s64_s32 (cvt_u32_u64 $a))>;

// cvt_b1 tests all bits, a truncation only the lowest.
def : Pat<(i1 (trunc i32:$a)), (cvt_b1_u32 (and_b32 $a, (i32 1)))>;
def : Pat<(i1 (trunc i64:$a)), (cvt_b1_u32 (and_b32 (cvt_u32_u64 $a), (i32 1)))>;

// ---- truth values: with a sign, true is the smaller one ----

def : Pat<(i1 (setne i1:$a, i1:$b)), (xor_b1 $a, $b)>;
def : Pat<(i1 (seteq i1:$a, i1:$b)), (not_b1 (xor_b1 $a, $b))>;
def : Pat<(i1 (setne i1:$a, 0)), (i1 $a)>;
def : Pat<(i1 (seteq i1:$a, -1)), (i1 $a)>;
def : Pat<(i1 (seteq i1:$a, 0)), (not_b1 $a)>;
def : Pat<(i1 (setne i1:$a, -1)), (not_b1 $a)>;
foreach test = [setult, setgt] in def : Pat<(i1 (test i1:$a, i1:$b)), (and_b1 (not_b1 $a), $b)>;
foreach test = [setugt, setlt] in def : Pat<(i1 (test i1:$a, i1:$b)), (and_b1 $a, (not_b1 $b))>;
foreach test = [setule, setge] in def : Pat<(i1 (test i1:$a, i1:$b)), (or_b1 (not_b1 $a), $b)>;
foreach test = [setuge, setle] in def : Pat<(i1 (test i1:$a, i1:$b)), (or_b1 $a, (not_b1 $b))>;

// LLVM writes a branch's negated condition as a comparison.
def : Pat<(brcond (i1 (setne i1:$c, -1)), bb:$target), (branch_unless $c, bb:$target)>;
def : Pat<(brcond (i1 (seteq i1:$c, 0)), bb:$target), (branch_unless $c, bb:$target)>;

// ---- floats ----

def One      : FPImmLeaf<fAny, [{ return Imm.isExactlyValue(1.0); }]>;
def MinusOne : FPImmLeaf<fAny, [{ return Imm.isExactlyValue(-1.0); }]>;

multiclass ToInteger<ValueType t, string name, SDNode convert, string integer> {
  defvar types = "_"#integer#"_"#name;
  def : Pat<(i32 (convert t:$a)), (I<"cvt_zeroi"#types>.i $a)>;
  def : Pat<(i32 (convert (ftrunc t:$a))), (I<"cvt_zeroi"#types>.i $a)>;
  def : Pat<(i32 (convert (anyRint t:$a))), (I<"cvt_neari"#types>.i $a)>;
  def : Pat<(i32 (convert (fceil t:$a))), (I<"cvt_upi"#types>.i $a)>;
  def : Pat<(i32 (convert (ffloor t:$a))), (I<"cvt_downi"#types>.i $a)>;
}

multiclass FloatPatterns<Kind k, Kind raw> {
  defvar t = k.type;
  def : Pat<(t (bitconvert raw.type:$a)), (t (COPY_TO_REGCLASS $a, k.registers))>;
  def : Pat<(raw.type (bitconvert t:$a)), (raw.type (COPY_TO_REGCLASS $a, k.registers))>;
  def : Pat<(select i1:$c, t:$a, t:$b), (t (I<"cmov_"#raw.name>.i $c, $a, $b))>;
  defm : ToInteger<t, k.name, fp_to_sint, "s32">;
  defm : ToInteger<t, k.name, fp_to_uint, "u32">;
}
defm : FloatPatterns<Float, Bits32>;
defm : FloatPatterns<Double, Bits64>;

// The shader compiler's operands have signs of their own.
multiclass MultiplyAdds<Kind k, SDPatternOperator sum, SDPatternOperator difference> {
  defvar t = k.type;
  def : Pat<(sum (fmul t:$a, t:$b), t:$c), (I<"nfma_"#k.name>.i $a, $b, $c)>;
  def : Pat<(difference t:$c, (fmul t:$a, t:$b)), (I<"nfma_"#k.name>.i (I<"neg_"#k.name>.i $a), $b, $c)>;
  def : Pat<(difference (fmul t:$a, t:$b), t:$c), (I<"nfma_"#k.name>.i $a, $b, (I<"neg_"#k.name>.i $c))>;
}
// Of doubles, the product isn't rounded. So only those sums take it that say they can.
def fusingSum : PatFrag<(ops node:$a, node:$b), (fadd node:$a, node:$b), [{ return N->getFlags().hasAllowContract(); }]>;
def fusingDifference : PatFrag<(ops node:$a, node:$b), (fsub node:$a, node:$b),
                               [{ return N->getFlags().hasAllowContract(); }]>;
let Predicates = [LessPreciseFPMAD] in {
  defm : MultiplyAdds<Float, fadd, fsub>;
  defm : MultiplyAdds<Double, fusingSum, fusingDifference>;
}

def : Pat<(fcopysign f32:$a, f64:$b), (copysign_f32 $a, (f32 (unpack_u32x2 $b, 1)))>;
def : Pat<(fcopysign f64:$a, f32:$b), (copysign_f64 $a, (f64 (pack_u32x2 (i64 0), $b, 1)))>;

// Only of floats: the native reciprocals of doubles are no more than first guesses.
let Predicates = [UnsafeMath] in {
  def : Pat<(fdiv One, f32:$a), (nrcp_f32 $a)>;
  def : Pat<(fdiv MinusOne, f32:$a), (neg_f32 (nrcp_f32 $a))>;
  def : Pat<(fdiv One, (fsqrt f32:$a)), (nrsqrt_f32 $a)>;
  def : Pat<(fdiv f32:$a, (fsqrt f32:$b)), (mul_f32 $a, (nrsqrt_f32 $b))>;
}

// HSAIL's own extremes of floats flush their operands, which takes an instruction for each.
let Predicates = [QRNMinMax], AddedComplexity = 1 in {
  foreach k = [Float, Double] in {
    def : Pat<(fminnum k.type:$a, k.type:$b), (I<"qrn_min_"#k.name>.i $a, $b)>;
    def : Pat<(fmaxnum k.type:$a, k.type:$b), (I<"qrn_max_"#k.name>.i $a, $b)>;
  }
}
