// What the compiler knows about types. Each line of answers is one type.
struct Plain {
  int a;
};
struct Empty {};
struct Derived : Plain {
  int b;
};
struct Made {
  int a;
  Made(int value) : a(value) {}
};
struct Copied {
  int a;
  Copied() : a(0) {}
  Copied(const Copied& other) : a(other.a + 1) {}
  Copied& operator=(const Copied& other) {
    a = other.a;
    return *this;
  }
  ~Copied() { a = 0; }
};
struct Holder {
  Copied inside;
};
struct Constant {
  const int a;
  int& b;
};
class Hidden {
  int a;

 public:
  int b;
};
struct Convertible {
  operator Made() const { return Made(1); }
};
union Either {
  int a;
  float b;
};
enum Colour { red, green };

template <class T>
int traits() {
  const bool answers[] = {
      __is_class(T),
      __is_union(T),
      __is_enum(T),
      __is_empty(T),
      __is_pod(T),
      __is_trivial(T),
      __is_standard_layout(T),
      __is_polymorphic(T),
      __is_abstract(T),
      __has_trivial_constructor(T),
      __has_trivial_copy(T),
      __has_trivial_assign(T),
      __has_trivial_destructor(T),
      __has_virtual_destructor(T),
      __has_nothrow_constructor(T),
      __has_nothrow_copy(T),
      __has_nothrow_assign(T),
      __is_trivially_copyable(T),
  };
  int bits = 0;
  for (int i = 0; i < int(sizeof(answers) / sizeof(bool)); ++i) bits |= answers[i] << i;
  return bits;
}

// A choice between two functions by what a type is.
template <bool>
struct Way {};
template <class T>
int copy(T* to, const T* from, Way<true>) {
  *(int*)to = *(const int*)from;
  return 1;
}
template <class T>
int copy(T* to, const T* from, Way<false>) {
  *to = *from;
  return 2;
}
template <class T>
int copy(T* to, const T* from) {
  return copy(to, from, Way<__has_trivial_assign(T)>());
}

kernel void run(global int* out) {
  *out++ = traits<Plain>();
  *out++ = traits<Empty>();
  *out++ = traits<Derived>();
  *out++ = traits<Made>();
  *out++ = traits<Copied>();
  *out++ = traits<Holder>();
  *out++ = traits<Constant>();
  *out++ = traits<Hidden>();
  *out++ = traits<Either>();
  *out++ = traits<Colour>();
  *out++ = traits<int>();
  *out++ = traits<const int>();
  *out++ = traits<float*>();
  *out++ = traits<Plain[3]>();
  *out++ = traits<Copied[3]>();
  *out++ = traits<const Plain>();
  *out++ = __is_base_of(Plain, Derived) * 100 + __is_base_of(Derived, Plain) * 10 + __is_base_of(Plain, Plain);
  *out++ = __is_base_of(int, int) * 10 + __is_base_of(Plain, const Derived);

  Plain plain = {3}, other;
  Copied copied, made;
  copied.a = 4;
  *out++ = copy(&other, &plain) * 100 + copy(&made, &copied) * 10 + other.a + made.a;
}
