// Rvalue references, and members that are defaulted or deleted.
template <class T>
struct NoReference {
  using Type = T;
};
template <class T>
struct NoReference<T&> {
  using Type = T;
};
template <class T>
struct NoReference<T&&> {
  using Type = T;
};
template <class T>
typename NoReference<T>::Type&& move(T&& x) {
  return static_cast<typename NoReference<T>::Type&&>(x);
}
template <class T>
T&& forward(typename NoReference<T>::Type& x) {
  return static_cast<T&&>(x);
}

struct Handle {
  int value;
  int moves;
  explicit Handle(int v) : value(v), moves(0) {}
  Handle(const Handle& o) : value(o.value), moves(o.moves + 100) {}
  Handle(Handle&& o) : value(o.value), moves(o.moves + 1) { o.value = -1; }
  Handle& operator=(const Handle& o) {
    value = o.value;
    moves = o.moves + 1000;
    return *this;
  }
  Handle& operator=(Handle&& o) {
    value = o.value;
    moves = o.moves + 10;
    o.value = -2;
    return *this;
  }
};

// Parts of an object that ends are moved.
struct Step {
  int moves;
  Step() : moves(0) {}
  Step(const Step&) : moves(100) {}
  Step(Step&&) : moves(1) {}
};
struct Steps {
  Step one;
  Step list[2];
  Steps() {}
};

int which(const int&) { return 1; }
int which(int&&) { return 2; }
template <class T>
int pass(T&& x) {
  return which(forward<T>(x));
}

struct Plain {
  int a, b;
  Plain() = default;
  Plain(int x) : a(x), b(x + 1) {}
  Plain(const Plain&) = default;
  Plain& operator=(const Plain&) = default;
  ~Plain() = default;
};
struct Late {
  int a;
  Late();
  Late(const Late&);
};
Late::Late() = default;
Late::Late(const Late&) = default;

int only_int(int x) { return x; }
int only_int(float) = delete;
struct Fixed {
  int n;
  Fixed(int x) : n(x) {}
  Fixed(const Fixed&) = delete;
  Fixed& operator=(const Fixed&) = delete;
};

// The results take the values of the functions' own objects, and copy others.
struct Single {
  int value;
  explicit Single(int v) : value(v) {}
  Single(Single&& o) : value(o.value + 1) {}
  Single(const Single&) = delete;
};
Single larger(int a, int b) {
  Single first(a), second(b);
  if (a < b) return second;
  return first;
}
Handle chosen(int which, Handle& given) {
  Handle first(40), second(50);
  if (which == 1) return first;
  if (which == 2) return second;
  return given;
}
Handle same(Handle h) { return h; }
Single next_of(Single s) { return s; }

// An explicit conversion counts where its type is what is asked for, not for a constructor's parameter.
struct Measured {
  int n;
  Measured(int i) : n(i) {}
  Measured(Measured&& o) : n(o.n + 100) {}
  Measured(const Measured& o) : n(o.n + 200) {}
};
struct Source {
  int n;
  explicit operator Measured() const { return Measured(n); }
  explicit operator long() const { return n * 2; }
};

int kind(Plain&) { return 1; }
int kind(Plain&&) { return 2; }
struct Plainer : Plain {};

kernel void run(global int* out) {
  Handle a(5);
  Handle b(move(a));
  out[0] = a.value * 100 + b.value + b.moves * 1000;
  Handle c(b);
  out[1] = b.value * 100 + c.value + c.moves * 1000;
  a = move(c);
  out[2] = c.value * 100 + a.value + a.moves * 1000;
  a = b;
  out[3] = b.value * 100 + a.value + a.moves;
  int i = 3;
  out[4] = which(i) * 10 + which(4);
  out[5] = pass(i) * 10 + pass(4);
  int&& r = 8;
  r++;
  out[6] = r + which(r) * 100;
  Plain p = 6;
  Plain q = p;
  Plain s;
  s = q;
  out[7] = q.a * 10 + s.b;
  Late l;
  l.a = 9;
  Late l2 = l;
  out[8] = l2.a;
  Fixed f(12);
  out[9] = only_int(f.n);
  out[10] = larger(3, 4).value * 100 + larger(7, 6).value;
  for (int which = 1; which < 4; ++which) {
    const Handle& result = chosen(which, b);
    out[10 + which] = result.value * 1000 + result.moves;
  }
  out[14] = same(move(a)).moves;
  out[15] = next_of(Single(5)).value;
  Source source = {6};
  Measured measured(source);
  out[16] = measured.n * 100 + long(source);
  Measured other(3);
  Measured moved(which(i) ? move(measured) : move(other));
  Measured copied(which(i) ? measured : other);
  out[17] = moved.n * 1000 + copied.n;
  Plainer plainer;
  decltype(which(i) ? move(p) : move(plainer)) either = static_cast<Plain&&>(p);
  either.a = 77;
  out[18] = p.a * 10 + kind(which(i) ? p : plainer);
  Steps steps;
  Step member = Steps().one;
  Step element = Steps().list[1];
  Step by_pointer = move(steps).*&Steps::one;
  Step last = (which(i), Steps().one);
  Step kept = steps.list[1];
  out[19] = member.moves + element.moves * 2 + by_pointer.moves * 4 + last.moves * 8 + kept.moves * 1000;
}
