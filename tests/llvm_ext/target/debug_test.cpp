// The DWARF that the code generator stores beside the BRIG, as LLVM's reader sees it.
#include <set>

#include "hsail_asm/brig_io.h"
#include "hsail_asm/disasm.h"
#include "kernels.h"
#include "llvm/DebugInfo/DWARF/DWARFContext.h"
#include "llvm/DebugInfo/DWARF/DWARFDebugArangeSet.h"
#include "llvm/DebugInfo/DWARF/DWARFDebugFrame.h"
#include "llvm/DebugInfo/DWARF/DWARFDebugPubTable.h"
#include "llvm/Object/ObjectFile.h"

namespace target_test {
namespace {

using namespace HSAIL_ASM;
using namespace llvm::dwarf;

// The multiplication of line 2 is inlined at line 8, within a block.
const char kProgram[] = R"(
%pair = type { i8, i32 }
@table = addrspace(2) constant [2 x i32] [i32 3, i32 4], !dbg !30
@k_cllocal_tile = internal addrspace(3) global [64 x i32] undef, !dbg !32

define void @__OpenCL_k_kernel(i32 addrspace(1)* %out, <2 x i32> %both) !dbg !10 {
  %first = alloca i64
  %own = alloca %pair
  call void @llvm.dbg.declare(metadata %pair* %own, metadata !42, metadata !DIExpression(DW_OP_constu, 0, DW_OP_swap, DW_OP_xderef)), !dbg !DILocation(line: 6, scope: !10)
  %id = call i32 @__hsail_get_global_id(i32 0), !dbg !DILocation(line: 6, scope: !10)
  store volatile i64 0, i64* %first
  %field = getelementptr %pair, %pair* %own, i32 0, i32 1
  store volatile i32 %id, i32* %field, !dbg !DILocation(line: 6, scope: !10)
  %entry = getelementptr [2 x i32], [2 x i32] addrspace(2)* @table, i32 0, i32 %id
  %factor = load volatile i32, i32 addrspace(2)* %entry, !dbg !DILocation(line: 7, scope: !10)
  call void @llvm.dbg.value(metadata i32 %factor, metadata !43, metadata !DIExpression()), !dbg !DILocation(line: 7, scope: !12)
  %y = extractelement <2 x i32> %both, i32 1
  %product = mul i32 %factor, %y, !dbg !DILocation(line: 2, scope: !11, inlinedAt: !13)
  %place = getelementptr [64 x i32], [64 x i32] addrspace(3)* @k_cllocal_tile, i32 0, i32 %id
  store volatile i32 %product, i32 addrspace(3)* %place, !dbg !DILocation(line: 9, scope: !12)
  store volatile i32 %product, i32 addrspace(1)* %out, !dbg !DILocation(line: 10, scope: !10)
  ret void, !dbg !DILocation(line: 11, scope: !10)
}
declare void @llvm.dbg.declare(metadata, metadata, metadata)
declare void @llvm.dbg.value(metadata, metadata, metadata)

!llvm.dbg.cu = !{!0}
!llvm.module.flags = !{!1}
!0 = distinct !DICompileUnit(language: DW_LANG_OpenCL, file: !2, emissionKind: FullDebug, globals: !{!30, !32, !34})
!1 = !{i32 2, !"Debug Info Version", i32 3}
!2 = !DIFile(filename: "k.cl", directory: "/kernels")
!3 = !DISubroutineType(types: !{null})
!10 = distinct !DISubprogram(name: "k", file: !2, line: 5, scopeLine: 5, type: !3, unit: !0, spFlags: DISPFlagDefinition, retainedNodes: !{!41, !40})
!11 = distinct !DISubprogram(name: "scale", file: !2, line: 1, type: !3, unit: !0, spFlags: DISPFlagDefinition)
!12 = distinct !DILexicalBlock(scope: !10, file: !2, line: 7)
!13 = distinct !DILocation(line: 8, scope: !12)
!20 = !DIBasicType(name: "int", size: 32, encoding: DW_ATE_signed)
!21 = !DIDerivedType(tag: DW_TAG_pointer_type, baseType: !20, size: 64, dwarfAddressSpace: 1)
!22 = !DICompositeType(tag: DW_TAG_array_type, baseType: !20, size: 64, elements: !{!DISubrange(count: 2)})
!23 = !DICompositeType(tag: DW_TAG_structure_type, name: "pair", size: 64, elements: !{!24})
!24 = !DIDerivedType(tag: DW_TAG_member, name: "second", baseType: !20, size: 32, offset: 32)
!25 = !DICompositeType(tag: DW_TAG_enumeration_type, name: "level", baseType: !20, size: 32, elements: !{!26})
!26 = !DIEnumerator(name: "high", value: 3)
!30 = !DIGlobalVariableExpression(var: !31, expr: !DIExpression())
!31 = distinct !DIGlobalVariable(name: "table", scope: !0, file: !2, line: 4, type: !22, isDefinition: true)
!32 = !DIGlobalVariableExpression(var: !33, expr: !DIExpression())
!33 = distinct !DIGlobalVariable(name: "k_cllocal_tile", scope: !0, file: !2, line: 6, type: !22, isDefinition: true)
!34 = !DIGlobalVariableExpression(var: !35, expr: !DIExpression())
!35 = distinct !DIGlobalVariable(name: "k_cllocal_unused", scope: !0, file: !2, line: 6, type: !22, isDefinition: true)
!40 = !DILocalVariable(name: "out", arg: 1, scope: !10, file: !2, line: 5, type: !21)
!41 = !DILocalVariable(name: "both", arg: 2, scope: !10, file: !2, line: 5, type: !22)
!42 = !DILocalVariable(name: "own", scope: !10, file: !2, line: 6, type: !23)
!43 = !DILocalVariable(name: "factor", scope: !12, file: !2, line: 7, type: !25)
)";

class DebugData : public testing::TestWithParam<bool> {
 protected:
  void SetUp() override {
    const std::string image = generateImage(kProgram, /*is64Bit=*/GetParam());
    const auto from = BrigIO::memoryReadingAdapter(image.data(), image.size(), BrigIO::defaultErrs());
    ASSERT_FALSE(BrigIO::load(container_, FILE_FORMAT_AUTO, *from));
    container_.ExtractDebugInformationToVector(bytes_);
    auto object = llvm::object::ObjectFile::createELFObjectFile({{bytes_.data(), bytes_.size()}, "dwarf"});
    ASSERT_TRUE(bool(object)) << toString(object.takeError());
    object_ = std::move(*object);
    dwarf = llvm::DWARFContext::create(*object_);
  }

  // The lines and functions of the instruction that begins so, from the innermost outwards.
  std::string placeOf(const std::string& beginning) {
    std::string place;
    for (const Inst inst : container_.insts()) {
      if (!llvm::StringRef(Disassembler(container_).get(inst)).ltrim().startswith(beginning)) continue;
      const auto frames = dwarf->getInliningInfoForAddress(
          {inst.brigOffset()},
          {llvm::DILineInfoSpecifier::FileLineInfoKind::AbsoluteFilePath, llvm::DINameKind::ShortName});
      for (uint32_t i = 0; i < frames.getNumberOfFrames(); ++i) {
        const llvm::DILineInfo& frame = frames.getFrame(i);
        place += "(" + frame.FunctionName + " " + frame.FileName + ":" + std::to_string(frame.Line) + ")";
      }
    }
    return place;
  }

  llvm::DWARFDie entryNamed(llvm::StringRef name) {
    llvm::DWARFUnit* unit = dwarf->getUnitAtIndex(0);
    for (const llvm::DWARFDebugInfoEntry& entry : unit->dies())
      if (const llvm::DWARFDie die(unit, &entry); toStringRef(die.find(DW_AT_name)) == name) return die;
    throw std::runtime_error("no entry for " + name.str());
  }

  // An expression, with the names of directives in place of their offsets.
  std::string locationOf(llvm::StringRef name, Attribute attribute = DW_AT_location) {
    const llvm::DataExtractor bytes(toBlock(entryNamed(name).find(attribute)).getValueOr(llvm::None), true,
                                    GetParam() ? 8 : 4);
    std::string text;
    for (uint64_t at = 0; at < bytes.size();) {
      const uint8_t operation = bytes.getU8(&at);
      if (operation == DW_OP_addr)
        text += DirectiveVariable(Directive(&container_.directives(), bytes.getAddress(&at))).name();
      else
        text += (operation == DW_OP_piece ? ":" : "+") + std::to_string(bytes.getULEB128(&at));
    }
    return text;
  }

  std::unique_ptr<llvm::DWARFContext> dwarf;

 private:
  BrigContainer container_;
  std::vector<char> bytes_;
  std::unique_ptr<llvm::object::ObjectFile> object_;
};
INSTANTIATE_TEST_SUITE_P(, DebugData, testing::Bool());

TEST_P(DebugData, Verifies) {
  std::string report;
  llvm::raw_string_ostream out(report);
  EXPECT_EQ(dwarf->getNumCompileUnits(), 1u);
  EXPECT_TRUE(dwarf->verify(out)) << report;
}

TEST_P(DebugData, TablesLeadToTheUnitAndItsNames) {
  const auto namesIn = [&](llvm::StringRef section) {
    std::multiset<std::string> names;
    llvm::DWARFDebugPubTable table;
    const llvm::DWARFDataExtractor data(section, true, 0);
    table.extract(data, false, [](llvm::Error error) { ADD_FAILURE() << toString(std::move(error)); });
    for (const auto& set : table.getData())
      for (const auto& entry : set.Entries) {
        const llvm::DWARFDie die = dwarf->getDIEForOffset(set.Offset + entry.SecOffset);
        EXPECT_EQ(toStringRef(die.find(DW_AT_name)), entry.Name);
        names.insert(entry.Name.str());
      }
    return names;
  };
  const llvm::DWARFObject& object = dwarf->getDWARFObj();
  EXPECT_EQ(namesIn(object.getPubnamesSection().Data), (std::multiset<std::string>{"k", "scale", "table"}));
  EXPECT_EQ(namesIn(object.getPubtypesSection().Data), (std::multiset<std::string>{"int", "level", "pair"}));

  const llvm::DWARFDie kernel = entryNamed("k");
  uint64_t begin = 0, end = 0, section = 0;
  ASSERT_TRUE(kernel.getLowAndHighPC(begin, end, section));
  llvm::DWARFDebugArangeSet addresses;
  uint64_t offset = 0;
  llvm::cantFail(addresses.extract({object.getArangesSection(), true, 0}, &offset,
                                   [](llvm::Error error) { llvm::cantFail(std::move(error)); }));
  ASSERT_EQ(std::distance(addresses.descriptors().begin(), addresses.descriptors().end()), 1);
  EXPECT_EQ(addresses.descriptors().begin()->Address, begin);
  EXPECT_EQ(addresses.descriptors().begin()->getEndAddress(), end);

  std::vector<std::pair<uint64_t, uint64_t>> frames;
  for (const llvm::dwarf::FrameEntry& entry : *cantFail(dwarf->getDebugFrame()))
    if (const auto* frame = llvm::dyn_cast<llvm::dwarf::FDE>(&entry))
      frames.emplace_back(frame->getInitialLocation(), frame->getAddressRange());
  EXPECT_EQ(frames, (std::vector<std::pair<uint64_t, uint64_t>>{{begin, end - begin}}));
}

TEST_P(DebugData, LinesLeadToTheirInstructions) {
  EXPECT_EQ(placeOf("st_private_u32"), "(k /kernels/k.cl:6)");
  EXPECT_EQ(placeOf("ld_readonly"), "(k /kernels/k.cl:7)");
  EXPECT_EQ(placeOf("mul_"), "(scale /kernels/k.cl:2)(k /kernels/k.cl:8)");
  EXPECT_EQ(placeOf("st_group"), "(k /kernels/k.cl:9)");
  EXPECT_EQ(placeOf("st_global"), "(k /kernels/k.cl:10)");
  EXPECT_EQ(placeOf("ret"), "(k /kernels/k.cl:11)");
}

TEST_P(DebugData, VariablesLieInTheirDirectives) {
  EXPECT_EQ(locationOf("table"), "&table");
  EXPECT_EQ(locationOf("tile"), "%k_cllocal_tile");
  EXPECT_EQ(locationOf("out"), "%arg_p3");
  EXPECT_EQ(locationOf("both"), "%arg_p4:4%arg_p5:4");
  EXPECT_EQ(locationOf("own"), "%privateStack+8");
  EXPECT_EQ(locationOf("second", DW_AT_data_member_location), "+4");
  EXPECT_EQ(entryNamed("out").getSibling(), entryNamed("both"));
  EXPECT_EQ(entryNamed("factor").getParent().getTag(), DW_TAG_lexical_block);
  EXPECT_EQ(entryNamed("factor").getAttributeValueAsReferencedDie(DW_AT_type), entryNamed("level"));
  EXPECT_EQ(toSigned(entryNamed("high").find(DW_AT_const_value)).getValueOr(0), 3);
  EXPECT_EQ(entryNamed("unused").getParent(), entryNamed("k"));  // a variable that is gone
}

TEST(DebugMetadata, LeavesTheKernelAsItIs) {
  for (const char* level : {"-O0", "-O3"}) {
    std::vector<int32_t> out(1);
    compile(kProgram, {wave::Chip::Sabrel, level})
        .run("k", {{1}, {1}}, {out, wave::Argument::value(std::array{0, 5})});
    EXPECT_EQ(out[0], 15);
  }
}

}  // namespace
}  // namespace target_test
