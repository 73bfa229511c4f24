// The HSAIL target as TableGen reads it: its registers here, its instructions and their patterns in two more files.
include "llvm/Target/Target.td"
include "llvm/TableGen/SearchableTable.td"

let Namespace = "HSAIL" in {
  foreach i = 0-7   in def C#i : Register<"$c"#i>;
  foreach i = 0-63  in def D#i : Register<"$d"#i>;
  foreach i = 0-127 in def S#i : Register<"$s"#i>;
}

def CR    : RegisterClass<"HSAIL", [i1], 32, (sequence "C%u", 0, 7)> { let Size = 32; }
def GPR32 : RegisterClass<"HSAIL", [i32, f32], 32, (sequence "S%u", 0, 127)>;
def GPR64 : RegisterClass<"HSAIL", [i64, f64], 64, (sequence "D%u", 0, 63)>;

include "instructions.td"
include "isel/patterns.td"

def HSAILInstrInfo : InstrInfo { let guessInstructionProperties = 0; }
def HSAIL : Target { let InstructionSet = HSAILInstrInfo; }
