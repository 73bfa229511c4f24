// What the C++ of 2011 says about types: `auto`, `decltype`, trailing return types, aliases, enumerations with
// a scope or a base, `nullptr`.
static_assert(sizeof(int) == 4, "an int has 4 bytes");

template <class A, class B>
auto add(A a, B b) -> decltype(a + b) {
  return a + b;
}
auto half_of(int x) -> float { return x / 2.0f; }

using Number = int;
template <class T>
struct Box {
  using Value = T;
  static_assert(sizeof(T) <= 8, "it is small");
  T value;
  auto get() const -> Value { return value; }
  auto twice() const -> decltype(value) { return value; }
};

enum class Color { red, green = 5, blue };
enum class Small : unsigned char { a = 200, b };
enum Plain : short { first = 3, second };
enum Old { third = 30 };

int index_of(Color c) {
  switch (c) {
    case Color::red:
      return 100;
    case Color::green:
      return 200;
    default:
      return 300;
  }
}
int kind(int) { return 1; }
int kind(const int*) { return 2; }

struct Pair {
  int a;
  float b;
};
struct Counted {
  int n[2];
  ~Counted() { n[0] = 0; }
};
Pair pair_of(int i) { return {i, i * 0.5f}; }
Counted counted(int i) {
  if (i < 0) return {{-i}};
  return {{i, i + 1}};
}
int number() { return {6}; }

// A pointer to the object, wherever that lies.
struct Place {
  int n;
  auto self() -> decltype(this) { return this; }
  auto self() const -> decltype(this) { return this; }
  auto next() -> decltype(this);
};
auto Place::next() -> decltype(this) {
  ++n;
  return this;
}

class Defaulted {
  static int hidden() { return 4; }

 public:
  int n;
  Defaulted(int x = [] { return 3 + hidden(); }()) : n(x) {}
  int get(int y = [] { return hidden(); }()) { return n + y; }
};
template <class T>
struct DefaultedFor {
  T n;
  DefaultedFor(T x = [] { return T(5); }()) : n(x) {}
};

// decltype(...)::name
struct Traits {
  typedef short type;
  enum { value = 4 };
  static int count() { return 5; }
  template <class T>
  struct rebind {
    typedef T type[2];
  };
};
template <class T>
typename decltype(T())::type narrow(T, int x) {
  return x;
}
template <class T>
struct Rebound : decltype(T())::template rebind<int> {
  typename decltype(T())::type first;
  int sum() const { return first + decltype(T())::value; }
};

int moved(int&&) { return 1; }
int moved(const int&&) { return 2; }

kernel void run(global int* out) {
  auto x = 3;
  auto y = 2.5f;
  const auto& r = x;
  auto* p = &x;
  auto z = add(x, y);
  *p = 4;
  out[0] = x;
  out[1] = z * 10;
  out[2] = r;
  decltype(z) w = 0.75f;
  out[3] = w * 100;
  decltype((x)) alias = x;
  alias = 9;
  out[4] = x;
  out[5] = half_of(5) * 10;
  Box<Box<int>> box = {{7}};
  out[6] = box.get().get() + box.value.twice() + box.twice().value;
  Number n = 11;
  auto m = n, o = 12;
  out[7] = m + o;
  out[8] = index_of(Color::red) + index_of(Color::blue);
  out[9] = (int)Small::b + sizeof(Small) * 1000;
  out[10] = Plain::second + Old::third + third + sizeof(Plain) * 1000;
  const int* null = nullptr;
  out[11] = (null == nullptr) + kind(nullptr) * 10 + kind(0) * 100 + (0 == nullptr) * 1000;
  auto nothing = nullptr;
  null = nothing;
  out[12] = null ? 1 : 2;
  out[13] = Color::green == Color::green && Color::red < Color::blue;
  global auto* g = out + 14;
  *g = 64 >> 2 >> 1;
  for (auto i = 0; i < 3; ++i) out[15 + i] = i;
  auto& shared = out[18];
  shared = 77;
  out[20] = pair_of(5).a + pair_of(5).b * 10;
  out[21] = counted(3).n[1] + counted(-3).n[0] * 10 + counted(-3).n[1] * 100 + number() * 1000;
  if (auto q = x - 9) out[19] = q;
  else out[19] = 5;
  global Place* place = (global Place*)(out + 22);
  Place own = {3};
  const Place fixed = {4};
  place->n = 5;
  place->next()->self()->n += own.next()->n * 10 + fixed.self()->n * 100;
  Defaulted by_lambda;
  DefaultedFor<int> for_int;
  if (by_lambda.get() > 9) out[31] = by_lambda.get() * 10 + for_int.n;
  Traits traits;
  decltype(traits)::type small = 7;
  Rebound<Traits> rebound;
  rebound.first = small;
  out[32] = rebound.sum() + decltype(traits)::count() * 10000;
  out[33] = narrow(traits, 65537) + sizeof(decltype(traits)::rebind<int>::type) * 10;
  out[34] = decltype(traits)::type(5.5f);
  int digraph<:2:> = {4, moved(3)};
  out[35] = digraph[1] * 10 + sizeof(digraph);
  // Only a whole operand in parentheses stands for the object.
  Pair pair = {1, 2.5f};
  Pair* of_pair = &pair;
  decltype((*of_pair).a) value = pair.a;
  decltype(((*of_pair).a)) same = pair.a;
  value += 5;
  same += 20;
  out[36] = pair.a * 100 + value;
}
