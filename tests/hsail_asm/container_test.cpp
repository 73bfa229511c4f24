/*
 * Checks how the container lays out items in its sections and how views read them, down to damaged
 * items. Items vary in size and follow one another from offset 4, so growing, walking and looking
 * up all depend on the stored sizes. A view that finds no fitting item is null instead of failing.
 */
#include "hsail_asm/container.h"

#include <gtest/gtest.h>

using namespace HSAIL_ASM;

TEST(Container, NewItemsHoldTheirInitialValuesAndElse0xFF) {
  BrigContainer brig;
  const auto inst = brig.append<InstBar>();
  EXPECT_EQ(inst.brigOffset(), 4u);
  EXPECT_EQ(inst.size(), 32);
  EXPECT_EQ(inst.opcode(), 0xFFFF);
  EXPECT_EQ(inst.type(), BRIG_TYPE_NONE);
  EXPECT_EQ(inst.memoryOrder(), BRIG_MEMORY_ORDER_RELAXED);
  EXPECT_EQ(inst.memoryFence(), 0xFF);
  EXPECT_FALSE(inst.operand(4));
  const auto atomic = brig.append<InstAtomic>();
  EXPECT_EQ(atomic.get<uint8_t>(33), 0xFF);
  // The 4 bytes in front of the first item count too: 4 + 32 + 36 = 72.
  EXPECT_EQ(brig.insts().size(), 4u + 32 + 36);
  EXPECT_TRUE(brig.insts().isWellFormed());
}

TEST(Container, ViewsOfAnotherKindAreNullAndReadAsZero) {
  BrigContainer brig;
  const Directive label = brig.append<DirectiveLabel>();
  EXPECT_TRUE(DirectiveLabel(label));
  EXPECT_FALSE(DirectiveKernel(label));
  EXPECT_EQ(DirectiveKernel(label).firstInArg().kind(), 0);
  EXPECT_EQ(DirectiveKernel(label).name(), "");
}

TEST(Container, StringsAreStoredOnce) {
  BrigContainer brig;
  EXPECT_EQ(brig.strings().addString("abc"), 4u);
  // A string takes a 4-byte length plus its characters padded to a multiple of four, here 4 + 4,
  // so the second one starts at 12.
  EXPECT_EQ(brig.strings().addString("abd"), 12u);
  EXPECT_EQ(brig.strings().addString("abc"), 4u);
  EXPECT_EQ(brig.strings().addString(""), 20u);
  EXPECT_EQ(brig.strings().addString(""), 20u);
  for (int i = 0; i < 1000; ++i) brig.strings().addString(std::to_string(i));
  EXPECT_EQ(brig.strings().addString("abd"), 12u);

  const uint8_t* data = brig.strings().data();
  BrigContainer copy;
  copy.strings().assign({data, data + brig.strings().size()});
  const uint32_t size = copy.strings().size();
  // Assigned bytes must be searchable as well; otherwise "999" would be stored again and the size
  // would change.
  EXPECT_EQ(copy.strings().addString("999"), brig.strings().addString("999"));
  EXPECT_EQ(copy.strings().size(), size);
}

TEST(Container, OnlyTheLastItemGrows) {
  BrigContainer brig;
  const auto first = brig.append<OperandImmed>();
  // Sizes are rounded up to a multiple of four, 9 to 12 and 15 to 16, so the section ends at 4 +
  // 16 = 20.
  EXPECT_EQ(brig.operands().growItem(first.brigOffset(), 9), 12);
  EXPECT_EQ(brig.operands().growItem(first.brigOffset(), 15), 16);
  EXPECT_EQ(brig.operands().size(), 20u);
  EXPECT_EQ(first.get<uint16_t>(8), 0xFFFF);
  EXPECT_EQ(first.get<uint16_t>(10), 0);
  const auto last = brig.append<OperandReg>();
  // Another item follows now, and growing in place would run into it.
  EXPECT_THROW(brig.operands().growItem(first.brigOffset(), 24), std::logic_error);
  // The size field has 16 bits, so a caller must go by the size returned, not the one requested.
  EXPECT_EQ(brig.operands().growItem(last.brigOffset(), 70000), 65531);
}

TEST(Container, DamagedItemsAndOffsetsGiveNullViews) {
  BrigContainer brig;
  const auto reg = brig.append<OperandReg>();
  const auto address = brig.append<OperandAddress>();
  address.symbolRef(2000);
  EXPECT_FALSE(address.symbol());
  EXPECT_FALSE(brig.operands().at(address.brigOffset() + 24));
  EXPECT_FALSE(brig.operands().at(0xFFFFFFFF));
  // With a size of 0 a walk would never advance, so it stops here and doesn't reach the address
  // behind it.
  reg.set<uint16_t>(0, 0);
  EXPECT_FALSE(brig.operands().at(reg.brigOffset()));
  int items = 0;
  for (Operand item : brig.operands()) items += bool(item);
  EXPECT_EQ(items, 0);
  EXPECT_FALSE(brig.operands().isWellFormed());
}

TEST(Container, SourcePositionsStaySorted) {
  BrigContainer brig;
  const auto a = brig.append<DirectiveLabel>(), b = brig.append<DirectiveLabel>();
  b.annotate({7, 1});
  // Annotated after the later item b, yet both must be found by their offsets.
  a.annotate({3, 2});
  b.annotate({8, 5});
  EXPECT_EQ(a.srcInfo()->line, 3);
  EXPECT_EQ(b.srcInfo()->line, 8);
  EXPECT_EQ(brig.append<DirectiveLabel>().srcInfo(), nullptr);
}
