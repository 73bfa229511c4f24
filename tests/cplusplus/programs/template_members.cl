// Friends, default arguments, nested classes and templates as members.
template <class T>
int withDefault(T a, T b = T(3)) {
  return a + b;
}
template <class T, class U>
struct Conv {
  typedef U result;
  static U to(T t) { return (U)t; }
};
struct Tag {
  int v;
  template <class T>
  friend int peek(T t, Tag g) {
    return g.v + t;
  }
};
template <class T>
class Holder {
  T t;
  friend int open(Holder h) { return h.t * 2; }
  template <class U>
  friend class Holder;

 public:
  void set(T x) { t = x; }
  template <class U>
  T take(Holder<U> o) {
    return o.t;
  }
  enum Kind { small = sizeof(T) < 4, big = !small };
  struct Inner {
    T a;
    int f() { return a + 1; }
  };
  typedef Inner inner_type;
  inner_type make() {
    Inner i;
    i.a = t;
    return i;
  }
  Kind kind() { return sizeof(T) < 4 ? small : big; }
};
namespace outer {
template <class T>
struct Q {
  T t;
};
template <class T>
int score(Q<T>) {
  return 5;
}
namespace inner {
template <class T>
int deep(T t) {
  return t * 2;
}
}  // namespace inner
}  // namespace outer
using outer::inner::deep;
template <class T>
struct Stat {
  static int count(int n) { return n * sizeof(T); }
};
typedef Stat<short> SS;
template <int N>
struct Bits {
  enum { value = (N & 1) + Bits<(N >> 1)>::value };
};
template <>
struct Bits<0> {
  enum { value = 0 };
};
template <bool B>
struct If {
  template <class A, class C>
  struct pick {
    typedef A type;
  };
};
template <>
struct If<false> {
  template <class A, class C>
  struct pick {
    typedef C type;
  };
};
template <class F>
int apply(F f, int x) {
  return f(x);
}
struct Sq {
  int operator()(int x) const { return x * x; }
};
// Its member classes need it complete, or suit other arguments only.
template <class T>
struct Chain {
  T first;
  struct Link;
  struct End {
    typename T::type value;
  };
};
template <class T>
struct Chain<T>::Link : Chain<T> {
  T second;
  int sum() const;
  int difference() const;
};
// What the template defines outside isn't for a class of which the program makes another.
template <class T>
int Chain<T>::Link::sum() const {
  return this->first + second;
}
template <class T>
int Chain<T>::Link::difference() const {
  return this->first - second;
}
template <>
struct Chain<char>::Link {
  int sum() const { return 7; }
};
// Another class's member is named before the function.
template <class T>
struct Scale {
  T factor;
  template <class U>
  typename Conv<T, T>::result operator()(U u) const {
    return u * factor;
  }
  template <class U>
  typename Conv<T, T>::result const& larger(const U& u) const {
    return u < factor ? factor : u;
  }
};
struct Number {
  int n;
  template <class T>
  operator T() const {
    return T(n);
  }
};
template <class U>
int asked(const Number& number) {
  return number.operator U();
}
// Outside its class, a member's template parameters may have private types, too.
class Secret {
  enum Level { low = 2, high = 5 };
  template <Level level> int raised(int i);

 public:
  int both(int i) { return raised<low>(i) * raised<high>(i); }
};
template <Secret::Level level> int Secret::raised(int i) { return i + level; }

kernel void run(global int* out) {
  int n = 0;
  out[n++] = withDefault(4) + withDefault(1, 1);
  out[n++] = Conv<float, int>::to(3.5f);
  Holder<int> h;
  h.set(21);
  out[n++] = open(h);
  Holder<char> c;
  c.set(5);
  out[n++] = h.take(c) + c.kind() * 10 + h.kind() * 100;
  out[n++] = h.make().f();
  Holder<short>::inner_type in;
  in.a = 9;
  out[n++] = in.f();
  outer::Q<int> q;
  q.t = 1;
  out[n++] = score(q);
  out[n++] = deep(21);
  out[n++] = SS::count(4);
  out[n++] = Bits<0x57>::value;
  If<(3 > 2)>::pick<int, char>::type z = 300;
  If<false>::pick<int, char>::type y = 5;
  out[n++] = z + sizeof(y);
  out[n++] = apply(Sq(), 7);
  Tag tag;
  tag.v = 3;
  out[n++] = peek(4, tag);
  Chain<int>::Link link;
  link.first = 30;
  link.second = 5;
  out[n++] = link.sum() * 100 + link.difference() * 10 + Chain<char>::Link().sum();
  Scale<int> scale = {6};
  out[n++] = scale(2.5f) * 100 + scale.larger(7) * 10 + scale.larger(5);
  Number number = {300};
  out[n++] = asked<unsigned char>(number) + asked<short>(number);
  out[n++] = Secret().both(4);
}
