// One class template serves objects in all memories.
namespace numeric {
struct Tagged {
  int tag;
  int tagged(int by) const { return tag * by; }
  void mark(int with) { tag = with; }
};

template <class T>
class Fraction : public Tagged {
  T up_, down_;
  void reduce() {
    for (T d = down_ < 0 ? -down_ : down_; d > 1; --d)
      if (up_ % d == 0 && down_ % d == 0) up_ /= d, down_ /= d;
  }

 public:
  Fraction() : up_(0), down_(1) { tag = 1; }
  Fraction(T up, T down = 1) : up_(up), down_(down) {
    tag = 2;
    reduce();
  }
  T up() const { return up_; }
  T down() const { return down_; }
  void set(T up, T down) {
    up_ = up;
    down_ = down;
    reduce();
  }
  void operator+=(Fraction other) { set(up_ * other.down_ + other.up_ * down_, down_ * other.down_); }
  Fraction operator-() const { return Fraction(-up_, down_); }
  operator float() const { return (float)up_ / (float)down_; }
  T code() const { return up_ * 1000 + down_; }
};

template <class T>
Fraction<T> operator+(Fraction<T> a, Fraction<T> b) {
  a += b;
  return a;
}
template <class T>
Fraction<T> operator*(Fraction<T> a, Fraction<T> b) { return Fraction<T>(a.up() * b.up(), a.down() * b.down()); }
int describe(Fraction<int> f) { return f.code(); }
int describe(Fraction<short> f) { return -f.code(); }
}  // namespace numeric

// Its assignment is left to the compiler, which calls that of the counter.
struct Counter {
  int sets;
  void operator=(Counter other) { sets += other.sets + 1; }
};
struct Cell {
  int value;
  Counter counter;
  int rest[2];
};

using numeric::Fraction;
typedef Fraction<int> Exact;

kernel void run(global int *out) {
  Exact one_half(1, 2), third(2, 6);
  Exact sum = one_half + third;
  *out++ = sum.code();
  *out++ = (one_half * third).code();
  *out++ = (int)(sum * 100.0f);
  *out++ = describe(-sum);
  Fraction<short> narrow(3, 9);
  *out++ = describe(narrow);

  global Exact *shared = (global Exact *)(out + 16);
  shared[0] = sum;
  shared[1].set(6, 8);
  shared[1].mark(7);
  shared[1] += one_half;
  *out++ = shared[1].code();
  *out++ = shared[1].tagged(3);
  *out++ = (shared[0] + shared[1]).code();
  Exact back = shared[1];
  *out++ = describe(back) + describe(shared[0]);
  *out++ = (int)(shared[1] * 8.0f);
  shared[2] = shared[1];
  *out++ = (-shared[2]).code();

  local int memory[2 * sizeof(Exact) / sizeof(int)];
  local Exact *group = (local Exact *)memory;
  group[0].set(10, 4);
  group[1] = shared[0];
  group[0] += group[1];
  *out++ = group[0].code();
  *out++ = (group[0] * third).code();

  Cell cell = {5, {1}, {2, 3}};
  global Cell *cells = (global Cell *)(out + 32);
  cells[0].counter.sets = 10;
  cells[0] = cell;
  cells[1].counter.sets = 20;
  cells[1] = cells[0];
  cell = cells[1];
  *out++ = cell.value * 10000 + cell.counter.sets * 100 + cell.rest[0] * 10 + cell.rest[1];
  *out++ = cells[1].counter.sets;
}
