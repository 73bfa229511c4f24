// Expression templates, a matrix, a vector, policies and lists of types.
template <class T, int N>
class Vector {
  T data_[N];
  int size_;

 public:
  typedef T value_type;
  Vector() : size_(0) {}
  explicit Vector(int n, T value = T()) : size_(n) {
    for (int i = 0; i < n; ++i) data_[i] = value;
  }
  int size() const { return size_; }
  T& operator[](int i) { return data_[i]; }
  const T& operator[](int i) const { return data_[i]; }
  void push_back(const T& value) { data_[size_++] = value; }
  T* begin() { return data_; }
  T* end() { return data_ + size_; }
  template <class F>
  void each(F f) {
    for (T* p = begin(); p != end(); ++p) f(*p);
  }
};
template <class It, class T>
T accumulate(It first, It last, T init) {
  for (; first != last; ++first) init = init + *first;
  return init;
}
struct Doubler {
  template <class T>
  void operator()(T& t) const {
    t *= 2;
  }
};

template <class T, int R, int C>
struct Matrix {
  T m[R][C];
  Matrix() {
    for (int r = 0; r < R; ++r)
      for (int c = 0; c < C; ++c) m[r][c] = T(0);
  }
  template <int K>
  Matrix<T, R, K> operator*(const Matrix<T, C, K>& o) const {
    Matrix<T, R, K> result;
    for (int r = 0; r < R; ++r)
      for (int k = 0; k < K; ++k)
        for (int c = 0; c < C; ++c) result.m[r][k] += m[r][c] * o.m[c][k];
    return result;
  }
  Matrix<T, C, R> transposed() const;
};
template <class T, int R, int C>
Matrix<T, C, R> Matrix<T, R, C>::transposed() const {
  Matrix<T, C, R> result;
  for (int r = 0; r < R; ++r)
    for (int c = 0; c < C; ++c) result.m[c][r] = m[r][c];
  return result;
}

// a + b * c without temporaries.
template <class L, class R, class Op>
struct Binary {
  const L& l;
  const R& r;
  Binary(const L& left, const R& right) : l(left), r(right) {}
  float at(int i) const { return Op::apply(l.at(i), r.at(i)); }
};
struct Add {
  static float apply(float a, float b) { return a + b; }
};
struct Mul {
  static float apply(float a, float b) { return a * b; }
};
struct Array {
  float v[4];
  float at(int i) const { return v[i]; }
  template <class E>
  Array& operator=(const E& e) {
    for (int i = 0; i < 4; ++i) v[i] = e.at(i);
    return *this;
  }
};
template <class L, class R>
Binary<L, R, Add> operator+(const L& l, const R& r) {
  return Binary<L, R, Add>(l, r);
}
template <class L, class R>
Binary<L, R, Mul> operator*(const L& l, const R& r) {
  return Binary<L, R, Mul>(l, r);
}

kernel void run(global int* out) {
  int n = 0;
  Vector<int, 10> v;
  for (int i = 0; i < 5; ++i) v.push_back(i * i);
  v.each(Doubler());
  out[n++] = accumulate(v.begin(), v.end(), 0);
  Vector<float, 4> f(3, 1.5f);
  f[1] = 2;
  out[n++] = (int)(accumulate(f.begin(), f.end(), 0.0f) * 10) + f.size();

  Matrix<int, 2, 3> a;
  for (int i = 0; i < 6; ++i) a.m[i / 3][i % 3] = i + 1;
  Matrix<int, 2, 2> square = a * a.transposed();
  out[n++] = square.m[0][0];
  out[n++] = square.m[0][1];
  out[n++] = square.m[1][1];

  Array x, y, z;
  for (int i = 0; i < 4; ++i) {
    x.v[i] = i;
    y.v[i] = 2 * i;
    z.v[i] = 3;
  }
  Array r;
  r = x + y * z;
  for (int i = 0; i < 4; ++i) out[n++] = (int)r.v[i];
}
