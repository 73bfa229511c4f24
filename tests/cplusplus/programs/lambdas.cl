// Lambdas and what they capture.
template <class F>
int apply(F f, int x) {
  return f(x);
}
template <class F, class G>
auto compose(F f, G g) -> int {
  return f(g(2));
}
struct Noisy {
  int v;
  Noisy(int x) : v(x) {}
  Noisy(const Noisy& o) : v(o.v + 1) {}
};
struct Counter {
  int step;
  int total;
  int run(int times) {
    auto add = [this](int n) { total += n * step; };
    for (int i = 0; i < times; ++i) add(i);
    auto all = [=]() { return total + step; };
    return all();
  }
};
int by_default(int i = [](int a) { return a + 2; }(5)) { return i; }
struct Defaulted {
  int n;
  Defaulted(int x = [] { return 3; }()) : n(x) {}
  int plus(int x = [](int a) { return a * 2; }(4)) { return n + x; }
};
int uses_defaults() {
  int count = 0;
  while (by_default() > count) ++count;
  if (by_default() == 7 && by_default(3) == 3) return count + by_default() * 10;
  return 0;
}

kernel void run(global int* out) {
  int a = 3, b = 4;
  out[0] = [](int x) { return x * 2; }(21);
  auto sum = [a, &b](int x) { return a + b + x; };
  a = 100;
  b = 5;
  out[1] = sum(1);
  auto bump = [&] { b += 10; };
  bump();
  bump();
  out[2] = b;
  auto count = [a]() mutable { return ++a; };
  out[3] = count() + count();
  out[4] = a;
  out[5] = apply([=](int x) { return x + a; }, 7);
  out[6] = compose([](int x) { return x * x; }, [&](int x) { return x + b; });
  auto half_of = [](int x) -> float { return x / 2.0f; };
  out[7] = half_of(5) * 10;
  Counter c = {2, 1};
  out[8] = c.run(4);
  auto outer = [&, a](int x) -> int {
    auto inner = [=](int y) { return x * 100 + y + a + b; };
    b++;
    return inner(x + 1);
  };
  out[9] = outer(2);
  out[10] = b;
  const int n = 6;
  out[11] = [](int x) { return x + n; }(1);
  Noisy noisy(10);
  auto keep = [noisy] { return noisy.v; };
  auto copy = keep;
  out[12] = keep() + copy() * 100;
  int t[3] = {7, 8, 9};
  auto pick = [t](int i) { return t[i]; };
  t[1] = 0;
  out[13] = pick(1) + t[1];
  auto write = [out](int i, int v) { out[i] = v; };
  write(14, 55);
  auto choose = [](bool c) -> int {
    if (c) return 1;
    return 2;
  };
  out[15] = choose(true) * 10 + choose(false);
  auto fib = 0;
  for (int i = 0, j = 1; i < 50;) {
    auto next = [&] {
      int k = i + j;
      i = j;
      j = k;
    };
    next();
    fib = i;
  }
  out[16] = fib;
  auto make = [](int x) { return [x](int y) { return x * y; }; };
  out[17] = make(6)(7);
  int step = 4;
  out[18] = [=]() { return [&]() { return step + n; }(); }();
  out[19] = [=]() mutable { return [&]() { return step++, step * 2; }() + step; }() * 10 + step;
  out[20] = uses_defaults();
  Defaulted defaulted;
  out[21] = defaulted.plus() * 100 + Defaulted().plus(1);
}
