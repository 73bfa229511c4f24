// Algorithms, function objects, iterators and containers, as a library has them.
// clang-format off
template <class It, class T> It find(It first, It last, const T& x) {
  for (; first != last; ++first) if (*first == x) return first;
  return last;
}
template <class It, class P> It find_if(It first, It last, P p) {
  while (first != last && !p(*first)) ++first;
  return first;
}
template <class T> struct less { bool operator()(const T& a, const T& b) const { return a < b; } };
template <class T> struct greater { bool operator()(const T& a, const T& b) const { return a > b; } };
template <class T> void swap(T& a, T& b) { T t = a; a = b; b = t; }
template <class It, class C> void sort(It first, It last, C c) {
  for (It i = first; i != last; ++i)
    for (It j = i; j != first && c(*j, *(j - 1)); --j) swap(*j, *(j - 1));
}
template <class Op> struct binder2nd {
  Op op; int value;
  binder2nd(const Op& o, int v) : op(o), value(v) {}
  bool operator()(int x) const { return op(x, value); }
};
template <class Op, class T> binder2nd<Op> bind2nd(const Op& op, const T& v) { return binder2nd<Op>(op, v); }

template <class T> struct iterator_traits { typedef typename T::value_type value_type; };
template <class T> struct iterator_traits<T*> { typedef T value_type; };
template <class T> struct iterator_traits<const T*> { typedef T value_type; };
template <class It> typename iterator_traits<It>::value_type sum(It first, It last) {
  typename iterator_traits<It>::value_type s = typename iterator_traits<It>::value_type();
  for (; first != last; ++first) s += *first;
  return s;
}
template <class T, int N> struct vec {
  typedef T value_type;
  typedef T* iterator;
  typedef const T* const_iterator;
  T data[N];
  int n;
  vec() : n(0) {}
  void push_back(const T& t) { data[n++] = t; }
  iterator begin() { return data; }
  iterator end() { return data + n; }
  const_iterator begin() const { return data; }
  const_iterator end() const { return data + n; }
  T& operator[](int i) { return data[i]; }
  const T& operator[](int i) const { return data[i]; }
  template <class It> void assign(It a, It b);
};
template <class T, int N> template <class It> void vec<T, N>::assign(It a, It b) { n = 0; for (; a != b; ++a) push_back(*a); }

template <class K, class V, int N> class Table {
 public:
  class Entry {
    friend class Table;
    K key; V value; bool used;
   public:
    Entry() : used(false) {}
    const V& get() const { return value; }
  };
  struct Cursor {
    Table* t; int i;
    Cursor(Table* table, int start) : t(table), i(start) { skip(); }
    void skip() { while (i < N && !t->entries[i].used) ++i; }
    Cursor& operator++() { ++i; skip(); return *this; }
    Cursor operator++(int) { Cursor c = *this; ++*this; return c; }
    bool operator!=(const Cursor& o) const { return i != o.i; }
    V& operator*() const { return t->entries[i].value; }
  };
  V& operator[](const K& k);
  Cursor begin() { return Cursor(this, 0); }
  Cursor end() { return Cursor(this, N); }
  template <class F> F each(F f);
 private:
  Entry entries[N];
  static int hash(int k) { return k * 7 % N; }
  template <class X> static int hash(const X& x) { return x.hash() % N; }
};
template <class K, class V, int N> V& Table<K, V, N>::operator[](const K& k) {
  int i = hash(k);
  while (entries[i].used && !(entries[i].key == k)) i = (i + 1) % N;
  if (!entries[i].used) { entries[i].key = k; entries[i].used = true; entries[i].value = V(); }
  return entries[i].value;
}
template <class K, class V, int N> template <class F> F Table<K, V, N>::each(F f) {
  for (Cursor c = begin(); c != end(); c++) f(*c);
  return f;
}
struct Adder { int sum; Adder() : sum(0) {} void operator()(int& v) { sum += v; v += 1; } };
struct Key { int a, b; int hash() const { return a * 3 + b; } bool operator==(const Key& o) const { return a == o.a && b == o.b; } };

template <class T> struct Rebind { template <class U> struct to { typedef Rebind<U> other; }; enum { size = sizeof(T) }; };
template <class A> struct Uses { typedef typename A::template to<short>::other type; enum { size = type::size }; };
template <template <class> class C> struct Of { typedef typename C<short>::type type; };
template <class T> int sizes(Of<T::template A>*) { return sizeof(typename Of<T::template A>::type); }
template <class T> int sizes(Of<T::template B>*) { return 100 + sizeof(typename Of<T::template B>::type); }
struct Two { template <class T> struct A { typedef T type; }; template <class T> struct B { typedef T type[2]; }; };
template <class T, int N> struct enable_if_size {};
template <class T> struct enable_if_size<T, 4> { typedef void type; };
template <class T, class = void> struct Kind { enum { value = 1 }; };
template <class T> struct Kind<T, typename enable_if_size<T, sizeof(T)>::type> { enum { value = 2 }; };

kernel void run(global int* out) {
  int n = 0;
  vec<int, 10> v;
  v.push_back(5); v.push_back(3); v.push_back(9); v.push_back(1);
  sort(v.begin(), v.end(), less<int>());
  for (int i = 0; i < v.n; ++i) out[n++] = v[i];
  sort(v.begin(), v.end(), greater<int>());
  for (int i = 0; i < v.n; ++i) out[n++] = v[i];
  out[n++] = find(v.begin(), v.end(), 3) - v.begin();
  out[n++] = find_if(v.begin(), v.end(), bind2nd(less<int>(), 4)) - v.begin();
  vec<short, 8> w;
  w.assign(v.begin(), v.end());
  const vec<short, 8>& cw = w;
  out[n++] = sum(cw.begin(), cw.end());
  Table<int, int, 16> t;
  t[3] = 4; t[19] = 5; t[3] += 10; t[7];
  out[n++] = t.each(Adder()).sum;
  out[n++] = t[3] * 10 + t[7];
  Table<Key, char, 5> u;
  Key k = {1, 2}, l = {2, 4};
  u[k] = 'a'; u[l] = 'b';
  out[n++] = u[k] * 1000 + u[l];
  out[n++] = Uses<Rebind<int> >::size;
  Of<Two::A>* a = 0;
  Of<Two::B>* b = 0;
  out[n++] = sizes<Two>(a) * 1000 + sizes<Two>(b);
  out[n++] = Kind<int>::value * 10 + Kind<char>::value;
}
