/*
 * Exercises the compiler's memory and the containers built on it: arenas first, then vectors,
 * linked lists, sorting, hash tables and a bit set. Apart from sorting and plain hashing, the
 * tests place their elements in an arena of a TestCompiler. Its client counts live blocks and
 * requests, so a test can see what was given back or make a chosen request fail. The list tests
 * share a fixture and read their results through Text, which walks a list both ways.
 */
#include <gtest/gtest.h>

#include <map>

#include "sc/core/bitset.h"
#include "sc/core/hash.h"
#include "sc/core/list.h"
#include "sc/core/vector.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

TEST(ScArena, TakesPiecesFromChunksThatAreKeptUntilTrimmed) {
  TestCompiler c;
  Arena& arena = c->passArena;
  const int before = c.client.live;
  EXPECT_EQ(arena.Size(), 0u);
  auto* first = static_cast<char*>(arena.Malloc(3));
  auto* second = static_cast<char*>(arena.Malloc(5));
  // Pieces are rounded up to 8 bytes: the 3 and the 5 take 8 each, which makes the 16 that Size
  // reports on top of the chunk's header.
  EXPECT_EQ(second - first, 8);
  EXPECT_EQ(arena.Size(), sizeof(ChunkPool::Chunk) + 16);

  // 5000 elements of 8 bytes are 40000 bytes. NewArray hands them out zeroed, and the 1 written to
  // the last one shows below whether memory is cleared again on reuse.
  auto* large = arena.NewArray<uint64_t>(5000);
  EXPECT_EQ(std::count(large, large + 5000, 0u), 5000);
  large[4999] = 1;
  arena.Malloc(8);
  EXPECT_EQ(c.client.live, before + 3);

  // Released chunks go to a pool that the compiler's arenas share, not back to the client. So
  // irArena gets the same address that passArena had, the 1 is gone, and the client's count of
  // live blocks stays the same.
  arena.ReleaseInternal();
  EXPECT_EQ(arena.Size(), 0u);
  EXPECT_EQ(c->irArena.NewArray<uint64_t>(5000), large);
  EXPECT_EQ(large[4999], 0u);
  EXPECT_EQ(c.client.live, before + 3);

  // These are 64 pieces of 1 MiB. ReleaseSpace(false) may keep some chunks for the next compile,
  // but at most 18 blocks more than at the start; TrimSpace gives back even those that were live
  // before the test began.
  for (int i = 0; i < 64; ++i) arena.Malloc(1 << 20);
  c->ReleaseSpace(false);
  EXPECT_LE(c.client.live, before + 18);
  c->TrimSpace();
  EXPECT_EQ(c.client.live, 0);
}

// Gives the code of a CompileError thrown by the action, or SCERR_NONE if it returns. Other
// exceptions pass through and fail the test.
ErrorCode ErrorOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const CompileError& error) {
    return error.code;
  }
  return SCERR_NONE;
}

TEST(ScArena, EndsTheCompileWhenMemoryEnds) {
  TestCompiler c;
  Arena& arena = c->passArena;
  EXPECT_EQ(ErrorOf([&] { arena.Malloc(size_t{1} << 31); }), SCERR_OUT_OF_MEMORY);
  EXPECT_EQ(ErrorOf([&] { Vector<char>{&arena}[1u << 31] = 1; }), SCERR_OUT_OF_MEMORY);
  EXPECT_EQ(ErrorOf([&] { arena.Malloc(~size_t{0}); }), SCERR_OUT_OF_MEMORY);
  EXPECT_EQ(ErrorOf([&] { arena.Calloc(size_t{1} << 33, size_t{1} << 31); }), SCERR_OUT_OF_MEMORY);
  EXPECT_EQ(ErrorOf([&] { Vector<char>{&arena}[1u << 31] = 1; }), SCERR_OUT_OF_MEMORY);
  // The very next request to the client fails. The Malloc after it must work, so a failure may not
  // leave the arena broken.
  c.client.failAt = c.client.requests + 1;
  EXPECT_EQ(ErrorOf([&] { arena.Malloc(1); }), SCERR_OUT_OF_MEMORY);
  EXPECT_NE(arena.Malloc(1), nullptr);

  Vector<uint64_t> vector(&arena);
  // The size needed is the index plus one, and 0xffffffff + 1 is 0 in 32 bits.
  EXPECT_EQ(ErrorOf([&] { vector[static_cast<uint32_t>(-1)] = 1; }), SCERR_OUT_OF_MEMORY);
}

TEST(ScArena, ServesStandardContainers) {
  TestCompiler c;
  // The map rebinds its allocator to its own node type, so ProviderAllocator must convert between
  // element types as well as from an arena pointer.
  std::map<int, int, std::less<int>, ProviderAllocator<std::pair<const int, int>>> squares(&c->passArena);
  for (int i = 0; i < 100; ++i) squares[i] = i * i;
  EXPECT_EQ(squares[99], 9801);
}

TEST(ScVector, GrowsWhereItIsWritten) {
  TestCompiler c;
  Vector<int> v(&c->passArena, 2);
  // Writing past the end grows the vector to index + 1. Twice the old capacity would be 4, too
  // little for 11 elements, so the capacity becomes 11. Reads past the end, through a const vector
  // or Get, give 0 and don't grow it.
  v[10] = 7;
  EXPECT_EQ(v.size(), 11u);
  EXPECT_EQ(v.capacity(), 11u);
  EXPECT_EQ(std::count(v.begin(), v.end(), 0), 10);
  EXPECT_EQ(std::as_const(v)[50], 0);
  EXPECT_EQ(v.Get(50), 0);
  EXPECT_EQ(v.size(), 11u);
  v.Reserve(12);
  EXPECT_EQ(v.capacity(), 22u);  // or else small steps would copy again and again

  v.Truncate(3);
  v[4] = 1;  // what stood there before doesn't show again
  EXPECT_EQ(v[3], 0);
  // From {0, 0, 0, 0, 1} the insertion makes {5, 0, 0, 0, 0, 1}, and RemoveAt(1) takes one zero
  // out. Index 99 is past the end and changes nothing.
  v.InsertAt(0, 5);
  v.RemoveAt(1);
  v.RemoveAt(99);
  EXPECT_EQ(std::vector<int>(v.begin(), v.end()), (std::vector<int>{5, 0, 0, 0, 1}));
  EXPECT_EQ(v.Find(1), 4);
  EXPECT_EQ(v.Find(2), -1);
}

// The links are in the element itself, so an item can be in one list at a time and must leave it
// before it joins another.
struct Item : DListNode {
  explicit Item(int value) : value(value) {}
  int value;
};

// Joins the values in list order. The backward walk puts its values in front, so both texts agree
// only if the links in both directions do. Comparing the length with the node count needs values
// of one digit.
std::string Text(const DList<Item>& list) {
  std::string text;
  for (const Item* item : list) text += std::to_string(item->value);
  std::string back;
  for (const Item* item : list.Reversed()) back.insert(0, std::to_string(item->value));
  EXPECT_EQ(text, back);
  EXPECT_EQ(text.size(), list.TraverseAllToCount());
  return text;
}

class ScList : public testing::Test {
 protected:
  Item* Make(int value) { return c->passArena.New<Item>(value); }
  void Fill(int last) {
    for (int i = 1; i <= last; ++i) list.Append(items[i] = Make(i));
  }
  // The compiler is declared before the list and so destroyed after it: the nodes in its arena
  // outlive the list.
  TestCompiler c;
  DList<Item> list;
  Item* items[10] = {};
};

TEST_F(ScList, KnowsItsLength) {
  const bool more[] = {false, false, false, true, true};
  for (int count = 0; count < 5; ++count) {
    list.Release();
    Fill(count);
    EXPECT_EQ(list.IsEmpty(), count == 0);
    EXPECT_EQ(list.HasOneNode(), count == 1);
    EXPECT_EQ(list.HasMoreThanTwoNodes(), more[count]) << count;
  }
}

TEST_F(ScList, MovesNodes) {
  Fill(4);
  // The text goes from 1234 to 134, then 2134 as Insert puts the node in front, then 21349.
  items[2]->Remove();
  list.Insert(items[2]);
  Make(9)->InsertAfter(items[4]);
  EXPECT_EQ(Text(list), "21349");
  DList<Item> other;
  other.Concat(list);
  EXPECT_EQ(Text(list), "");
  list.Append(Make(7));
  other.Concat(list);
  EXPECT_EQ(Text(other), "213497");
  // Moves the run from this node to the first argument behind the second argument: 21 leaves the
  // front of 213497 and lands behind 4. The target may be in another list, as below, where 197
  // goes behind 8.
  items[2]->MoveSubList(items[1], items[4]);
  EXPECT_EQ(Text(other), "342197");
  list.Append(Make(8));
  items[1]->MoveSubList(other.Last(), list.First());
  EXPECT_EQ(Text(other) + " " + Text(list), "342 8197");
}

// Each walk changes the list when it stands on 3.
TEST_F(ScList, CanChangeWhileItIsWalked) {
  DList<Item> other;
  // The walk must go on with what followed 3 when it got there: the new 8 isn't visited, a removed
  // 4 is skipped, and nodes moved to the other list don't lead the walk into it.
  const struct {
    const char* visited;
    const char* left;
    std::function<void(Item*)> change;
  } cases[] = {
      {"12345", "1245", [&](Item* at) { at->Remove(); }},
      {"12345", "129845",
       [&](Item* at) { Make(9)->InsertBefore(at), Make(8)->InsertAfter(at), at->Remove(); }},
      {"1235", "1235", [&](Item*) { items[4]->Remove(); }},
      {"123", "12", [&](Item* at) { at->Remove(), items[4]->Remove(), items[5]->Remove(); }},
      {"12345", "1245", [&](Item* at) { at->Remove(), other.Append(at); }},
      {"12345", "12",
       [&](Item*) {
         for (int i : {3, 4, 5}) items[i]->Remove(), other.Append(items[i]);
       }},
  };
  for (const auto& test : cases) {
    list.Release();
    other.Release();
    Fill(5);
    std::string visited;
    for (Item* item : list) {
      visited += std::to_string(item->value);
      if (item->value == 3) test.change(item);
    }
    EXPECT_EQ(visited, test.visited);
    EXPECT_EQ(Text(list), test.left);
  }
}

TEST(ScSort, OrdersAndKeepsItsHabitsWithEqualElements) {
  std::vector<int> numbers;
  // 251 is prime, so the first 251 numbers are all different and the remaining 249 repeat some of
  // them: the sort meets equal elements too.
  for (int i = 0; i < 500; ++i) numbers.push_back(i * 7919 % 251);
  VectorSort(numbers.data(), 500, [](int a, int b) { return a - b; });
  EXPECT_TRUE(std::is_sorted(numbers.begin(), numbers.end()));

  const auto byTens = [](int a, int b) { return a / 10 - b / 10; };
  int some[] = {11, 5, 12, 30, 13};
  VectorSimpleSort(some, 5, byTens);
  // The sort isn't stable: 11, 12 and 13 compare equal and come out in reverse. The exact order is
  // pinned, so another algorithm would fail here even if it sorted correctly.
  EXPECT_EQ(std::vector<int>(some, some + 5), (std::vector<int>{5, 13, 12, 11, 30}));
  VectorSimpleSort(some, 0, byTens);
}

TEST(ScHash, GivesTheKnownValues) {
  // With no bytes the result is the start value plus the seed. The other two are the well-known
  // results of lookup3's hashlittle.
  EXPECT_EQ(HashBytes("", 0, 5), 0xdeadbeefu + 5);
  EXPECT_EQ(HashBytes("Four score and seven years ago", 30, 0), 0x17770551u);
  EXPECT_EQ(HashBytes("Four score and seven years ago", 30, 1), 0xcd628161u);
}

// Hash and Equal both look at n / 10 alone, as equal elements must have equal hashes: 1230 to 1239
// count as one key.
struct ByTens {
  static constexpr bool kOrderIsStable = true;
  static uint32_t Hash(int n) { return static_cast<uint32_t>(n / 10); }
  static bool Equal(int a, int b) { return a / 10 == b / 10; }
};

TEST(ScHash, TableFindsTheLatestOfEqualElements) {
  TestCompiler c;
  InternalHashTable<int, ByTens> table(&c->passArena, 5);
  // Equal elements are kept side by side, so 1239, the last of its ten, is found first, and 1238
  // once that is removed. Starting at 10 leaves the key of 5 absent, for which Lookup gives 0.
  for (int n = 10; n < 2000; ++n) table.Insert(n);
  EXPECT_EQ(table.size(), 1990u);
  EXPECT_EQ(table.Lookup(1230), 1239);
  EXPECT_TRUE(table.Remove(1230));
  EXPECT_EQ(table.Lookup(1230), 1238);
  EXPECT_EQ(table.Lookup(5), 0);
  EXPECT_FALSE(table.Remove(5));
  int seen = 0;
  for (InternalHashTableIterator it(table); it.current; it.Advance()) ++seen;
  EXPECT_EQ(seen, 1989);
}

TEST(ScHash, MapGivesTheLatestValueOfAKey) {
  TestCompiler c;
  InternalAssociatedList<const void*, int> map(&c->passArena);
  char keys[100];
  for (int round = 1; round <= 2; ++round)
    for (char& key : keys) map.Insert(&key, round * 100 + static_cast<int>(&key - keys));
  // keys[42] has 142 from the first round and 242 from the second. Replace changes the latest
  // alone, which leaves 142 and 7.
  EXPECT_EQ(map.Lookup(&keys[42]), 242);
  EXPECT_EQ(map.Replace(&keys[42], 7), 242);
  EXPECT_EQ(map.Lookup(&keys[42]), 7);
  // This pair is already there, so the size stays at 200.
  map.Insert(&keys[42], 142);
  EXPECT_EQ(map.size(), 200u);
  EXPECT_FALSE(map.Remove(&keys[42], 242));
  EXPECT_TRUE(map.Remove(&keys[42], 7));
  EXPECT_EQ(map.Lookup(&keys[42]), 142);
  EXPECT_EQ(map.Replace(&c, 5), 0);
  EXPECT_EQ(map.Lookup(&c), 5);
}

TEST(ScBitSet, KeepsToItsSize) {
  TestCompiler c;
  BitSet set(&c->passArena, 40);
  // The run would cover 30 to 49, but is cut at the set's 40 bits, which leaves ten.
  set.AddRun(30, 20);
  EXPECT_EQ(set.Count(), 10u);
  EXPECT_TRUE(set.Has(39));
  EXPECT_FALSE(set.Has(40));
  EXPECT_TRUE(set.Remove(39));
  EXPECT_FALSE(set.Remove(39));
}

}  // namespace
