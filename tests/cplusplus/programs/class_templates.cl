// Classes made from templates: their members, specialisations and arguments.
template <class T, int N>
struct Buffer {
  T data[N];
  int count;
  void clear() { count = 0; }
  void push(T value);
  T sum() const {
    T total = 0;
    for (int i = 0; i < count; ++i) total += data[i];
    return total;
  }
  // Nobody calls it, so it need not suit every T.
  int nonsense() { return data[0].member; }
};
template <class Element, int Size>
void Buffer<Element, Size>::push(Element value) {
  if (count < Size) data[count++] = value;
}

template <class T>
struct List {
  List* next;
  T value;
  int length() {
    int n = 0;
    for (List<T>* l = this; l; l = l->next) ++n;
    return n;
  }
};

// Numbers and types at compile time.
template <int N>
struct Factorial {
  enum { value = N * Factorial<N - 1>::value };
};
template <>
struct Factorial<0> {
  enum { value = 1 };
};
template <class A, class B>
struct Same {
  enum { value = 0 };
};
template <class A>
struct Same<A, A> {
  enum { value = 1 };
};
template <class T>
struct Pointee {
  typedef T type;
  enum { depth = 0 };
};
template <class T>
struct Pointee<T*> {
  typedef typename Pointee<T>::type type;
  enum { depth = 1 + Pointee<T>::depth };
};
template <class Head, class Tail>
struct Cons {};
struct Nil {};
template <class L>
struct Length;
template <>
struct Length<Nil> {
  enum { value = 0 };
};
template <class Head, class Tail>
struct Length<Cons<Head, Tail> > {
  enum { value = 1 + Length<Tail>::value };
};

// A policy, a default argument and a template as an argument.
namespace policy {
struct Wrap {
  static int index(int i, int n) { return i % n; }
};
struct Clamp {
  static int index(int i, int n) { return i < n ? i : n - 1; }
};
template <class P = Clamp, int N = 4>
class Table {
  int values[N];

 public:
  void fill() {
    for (int i = 0; i < N; ++i) values[i] = 10 * i;
  }
  int at(int i) { return values[P::index(i, N)]; }
};
}  // namespace policy
template <template <class, int> class Container, class T>
struct Pair {
  Container<T, 2> both;
};

// A specialised member.
template <class T>
struct Named {
  int id() { return 1; }
};
template <>
int Named<short>::id() {
  return 2;
}

// The layout is that of the place where the template stands.
#pragma pack(push, 1)
template <class T>
struct Tight {
  char c;
  T value;
};
#pragma pack(pop)
template <class T>
struct __attribute__((packed)) Packed {
  char c;
  T value;
};
template <class T>
struct Loose {
  char c;
  T value;
};
#pragma pack(push, 1)
int sizes() { return sizeof(Tight<int>) * 100 + sizeof(Packed<int>) * 10 + sizeof(Loose<int>); }
#pragma pack(pop)

// Classes that nothing else has asked to define yet.
template <class T>
struct Row {
  T values[2];
  T operator[](int i) const { return values[i]; }
  T operator()(int i) const { return values[i] * 2; }
  operator T() const { return values[0] + values[1]; }
};
int element(const Row<short>& row) { return row[1]; }
int called(const Row<char>& row) { return row(1); }
int converted(const Row<int>& row) {
  int sum = row;
  return sum;
}
int selected(const Row<long>& row) {
  switch (row) {
    case 9:
      return 1;
    default:
      return 2;
  }
}

// The definition gives the default argument, of which the first declaration knew nothing.
template <class T, class Holder>
struct Later;
template <class T>
struct Twins {
  T first, second;
};
template <class T, class Holder = Twins<T> >
struct Later {
  Holder held;
};

kernel void run(global int* out) {
  Buffer<int, 3> ints;
  ints.clear();
  for (int i = 1; i < 9; ++i) ints.push(i * i);
  out[0] = ints.sum();
  Buffer<float, (5 > 3) ? 8 : 1> floats;
  floats.clear();
  for (int i = 1; i < 9; ++i) floats.push(i + 0.5f);
  out[1] = (int)floats.sum();

  List<char> last, first;
  last.next = 0;
  last.value = 7;
  first.next = &last;
  out[2] = first.length() * 100 + first.next->value;

  out[3] = Factorial<6>::value;
  out[4] = Same<int, int>::value * 10 + Same<int, unsigned>::value;
  Pointee<short**>::type s = (Pointee<short**>::type)70000;
  out[5] = s + Pointee<short**>::depth;
  out[6] = Length<Cons<int, Cons<char, Cons<Nil, Nil> > > >::value;

  policy::Table<> clamped;
  policy::Table<policy::Wrap, 3> wrapped;
  clamped.fill();
  wrapped.fill();
  out[7] = clamped.at(9) * 1000 + wrapped.at(4);
  Pair<Buffer, int> pair;
  pair.both.clear();
  pair.both.push(5);
  pair.both.push(6);
  pair.both.push(7);
  out[8] = pair.both.sum();
  Named<int> one;
  Named<short> two;
  out[9] = one.id() * 10 + two.id();
  out[10] = sizes();
  Row<short> shorts = {{1, 2}};
  Row<char> chars = {{3, 4}};
  Row<int> numbers = {{5, 6}};
  Row<long> longs = {{4, 5}};
  out[11] = ((element(shorts) * 10 + called(chars)) * 100 + converted(numbers)) * 10 + selected(longs);
  Later<short> later = {{8, 9}};
  out[12] = later.held.first * 10 + later.held.second;
}
