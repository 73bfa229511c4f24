// Which template a call chooses, and what its instance computes.
template <class T>
T larger(T a, T b) {
  return a > b ? a : b;
}
template <class T>
T larger(T a, T b, T c) {
  return larger(larger(a, b), c);
}
template <class T>
void exchange(T& a, T& b) {
  T t = a;
  a = b;
  b = t;
}
template <class T, int N>
void sort(T (&values)[N]) {
  for (int i = 0; i < N; ++i)
    for (int j = i + 1; j < N; ++j)
      if (values[j] < values[i]) exchange(values[i], values[j]);
}
template <class T, int N>
int lengthOf(T (&)[N]) {
  return N;
}

// Each tells its own number.
template <class T>
struct Box {
  T value;
};
template <class T, class U>
struct Both {};
template <class T>
int which(T) {
  return 1;
}
template <class T>
int which(T*) {
  return 2;
}
template <class T>
int which(const T*) {
  return 3;
}
template <class T>
int which(T**) {
  return 4;
}
template <class T>
int which(Box<T>) {
  return 5;
}
template <class T>
int which(Box<T>*) {
  return 6;
}
template <class T>
int which(Both<T, T>) {
  return 7;
}
template <class T, class U>
int which(Both<T, U>) {
  return 8;
}
template <class T>
int which(Both<T, int>) {
  return 9;
}
int which(Both<int, int>) { return 10; }
int which(float) { return 11; }
template <class T>
int pair(T, T) {
  return 1;
}
int pair(int, float) { return 2; }
template <class T>
int pair(T, int) {
  return 3;
}
template <class T>
int reference(T&) {
  return 1;
}
template <class T>
int reference(const T&) {
  return 2;
}

// A type without the member takes the other one.
struct HasType {
  typedef int type;
};
struct Two {
  char chars[2];
};
template <class T>
char hasType(typename T::type*);
template <class T>
Two hasType(...);
template <bool B, class T>
struct EnableIf {
  typedef T type;
};
template <class T>
struct EnableIf<false, T> {};
template <class T>
typename EnableIf<(sizeof(T) > 2), int>::type size(T) {
  return 4;
}
template <class T>
typename EnableIf<(sizeof(T) <= 2), int>::type size(T) {
  return 2;
}

// Given arguments, and defaults.
template <class To, class From>
To cast(From x) {
  return (To)x;
}
template <int N, class T>
T times(T x) {
  return N * x;
}
template <int N>
int sumUpTo() {
  return N + sumUpTo<N - 1>();
}
template <>
int sumUpTo<0>() {
  return 0;
}
template <class T>
T special(T x) {
  return x;
}
template <>
int special(int x) {
  return x + 1000;
}

// Names are those of the template's place; arguments bring theirs.
int near(double) { return 1; }
template <class T>
int callNear(T t) {
  return near(1) * 10 + t.id();
}
int near(int) { return 2; }
struct Id {
  int id() const { return 7; }
};

// Members.
struct Counter {
  int n;
  template <class T>
  Counter& add(T x) {
    n += (int)x;
    return *this;
  }
  template <class T>
  T as() const;
  template <class T>
  static T zero(T*) {
    return 0;
  }
};
template <class T>
T Counter::as() const {
  return (T)n / 2;
}
template <class T>
struct Outer {
  T t;
  template <class U>
  T plus(U u) const;
};
template <class T>
template <class U>
T Outer<T>::plus(U u) const {
  return t + u;
}

// Of a buffer's elements, T has the address space. What is declared as a T lies where it is declared.
template <class T>
struct Extremes {
  T least, most;
};
template <class T>
T squared(const T& x) {
  return x * x;
}
template <class T>
T total(const T* from, int count) {
  T sums[2] = {T(), T(1)};
  for (const T* end = from + count; from != end; ++from) sums[0] += *from;
  return sums[0] + sums[1];
}
template <class T>
void fill(T value, T* to, int count, T step) {
  for (; count > 0; --count, value += step) *to++ = value;
}
template <class T>
int spread(const T* from, int count) {
  Extremes<T> found = {from[0], from[0]};
  for (int i = 1; i < count; ++i) {
    if (T(from[i]) < found.least) found.least = from[i];
    if (found.most < from[i]) found.most = from[i];
  }
  return found.most - found.least;
}
template <class T>
T first(const T* from) {
  return *from;
}
template <>
int first<global int>(const global int* from) {
  return *from + 100;
}
template <class T>
int in_memory(T* memory) {
  fill(3, memory, 4, 2);
  exchange(memory[0], memory[3]);
  return total(memory, 4) * 1000 + squared(memory[0]) * 10 + spread(memory, 4);
}

// What a class within a class declares has no say in the call for which it is first needed.
template <class T>
struct Grid {
  struct Cell {
    T value;
    enum { size = sizeof(T) };
  };
};
template <int N>
struct Size {};
template <class T>
int cells(const T&, Size<Grid<T>::Cell::size>) {
  return 1;
}
int cells(double, Size<4>) { return 2; }

// A class for a buffer's elements prefers its templates as one for other values does.
template <class T>
struct Weighted {
  T value;
  template <class U>
  Weighted(const U& x, T weight) : value(x * weight) {}
  Weighted(double, double) : value(0) {}
  template <class U>
  static char test(U, T);
  static short test(...);
  enum { size = sizeof(test(1, T())) };
};
template <class T>
int doubled(const T* from) {
  return Weighted<T>(*from, 2).value * 10 + Weighted<T>::size;
}

kernel void run(global int* out) {
  int n = 0;
  out[n++] = larger(3, 4) * 100 + larger(2, 9, 5);
  out[n++] = (int)(larger(1.5f, 0.5f) * 10);
  int ints[5] = {4, 1, 5, 9, 2};
  char chars[3] = {'c', 'a', 'b'};
  sort(ints);
  sort(chars);
  for (int i = 0; i < 5; ++i) out[n++] = ints[i];
  out[n++] = chars[0] * 10000 + chars[2] * 10 + lengthOf(chars);

  char c = 1;
  int i = 2;
  const int ci = 3;
  int* pi = &i;
  Box<int> box;
  box.value = 3;
  Both<int, int> bii;
  Both<char, char> bcc;
  Both<char, int> bci;
  Both<int, char> bic;
  out[n++] = which(c);
  out[n++] = which(ci);
  out[n++] = which(1.0f);
  out[n++] = which(1.0);
  out[n++] = which(pi);
  out[n++] = which(&ci);
  out[n++] = which(&pi);
  out[n++] = which(box);
  out[n++] = which(&box);
  out[n++] = which(bii);
  out[n++] = which(bcc);
  out[n++] = which(bci);
  out[n++] = which(bic);
  out[n++] = which(ints);
  out[n++] = pair(1, 1.0f);
  out[n++] = pair('a', 'b');
  out[n++] = pair('a', 1);
  out[n++] = reference(i);
  out[n++] = reference(ci);
  out[n++] = reference(4);
  out[n++] = sizeof(hasType<HasType>(0)) * 10 + sizeof(hasType<int>(0));
  out[n++] = size(c) * 10 + size(i);

  out[n++] = cast<int>(3.75f) + cast<char, int>(300);
  out[n++] = times<3>(5) + (int)times<2>(1.5f);
  out[n++] = sumUpTo<10>();
  out[n++] = special(1) + special('\1');
  out[n++] = callNear(Id());

  Counter counter;
  counter.n = 1;
  counter.add(2).add(3.5f).add('\4');
  out[n++] = counter.n;
  out[n++] = (int)(counter.as<float>() * 10) + Counter::zero(pi);
  Outer<float> outer;
  outer.t = 1.25f;
  out[n++] = (int)(outer.plus(2) * 100);

  int own[4];
  local int shared[4];
  out[n++] = in_memory(own);
  out[n++] = in_memory(shared);
  const int in_buffer = in_memory(out + n + 1);
  out[n++] = in_buffer;
  out[n++] = first(out);
  out[n++] = cells(out[0], Size<4>());
  out[n++] = doubled(out);
}
