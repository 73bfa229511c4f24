// Pieces of text that control flow, arithmetic and fetches share.
#include "sc/dump/older/listing.h"

namespace sc::older {

bool Listing::IsClauseInside(uint64_t offset, uint32_t slots, uint32_t slotSize) {
  const uint64_t size = uint64_t{slots} * slotSize;
  if (program.Has(offset, size)) return true;
  text.EndLine(
      Format("Error: Clause @ addr %llu (count=%u, size=%llu) falls out of program range (size=%llu).",
             static_cast<unsigned long long>(offset), slots, static_cast<unsigned long long>(size),
             static_cast<unsigned long long>(program.length())));
  ReportHere("Likely incorrect clause addr or slot count specified.");
  return false;
}

bool Listing::PrintCondition(Condition condition) {
  constexpr const char* kNames[] = {"", "CND(FALSE)", "CND(BOOL)", "CND(NOT_BOOL)"};
  text.Print(kNames[static_cast<int>(condition)]);
  return condition != Condition::None;
}

void Listing::PrintIndex(Relative relative) {
  constexpr const char* kNames[] = {"", "[A0.x]", "[A0.y]", "[A0.z]", "[A0.w]", "[AL]", "", "[A0.x]"};
  text.Print(kNames[static_cast<int>(relative)]);
}

void Listing::PrintRegister(uint32_t gpr, Relative relative) {
  const bool isShared = relative == Relative::Global || relative == Relative::GlobalArX;
  text.Print(isShared ? "SR%u" : "R%u", gpr);
  PrintIndex(relative);
  if (isShared && chip.generation < SCGEN_SELK)
    text.PrintOnOwnLine("ERROR: shared GPRs is valid for Tarsk and later");
}

void Listing::PrintMask(Select select) {
  constexpr char kNames[] = "xyzw01?_";
  if (kNames[static_cast<int>(select)] == '?') {
    text.Print("Error: Incorrect dst mask.");
    hasError = true;
    text.Print("_");
    return;
  }
  text.Print("%c", kNames[static_cast<int>(select)]);
}

void Listing::PrintMasks(const Select (&selects)[4]) {
  text.Print(".");
  for (const Select select : selects) PrintMask(select);
}

bool AreInOrder(const Select (&selects)[4]) {
  for (int i = 0; i < 4; ++i)
    if (selects[i] != static_cast<Select>(i)) return false;
  return true;
}

}  // namespace sc::older
