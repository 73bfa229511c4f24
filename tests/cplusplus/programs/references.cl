// References to objects, results and temporaries, and operators that yield an object.
struct P {
  int x, y;
  P& set(int a, int b) {
    x = a;
    y = b;
    return *this;
  }
  int& part(int i) { return i ? y : x; }
  const P* me() const { return this; }
  P& add(const P& o) {
    x += o.x;
    y += o.y;
    return *this;
  }
};
void swap(int& a, int& b) {
  int t = a;
  a = b;
  b = t;
}
inline int twice(int& a, int b) {
  a = a + 1;
  return b;
}
void bump(global int& g) { g++; }
const P& choose(const P& a, const P& b, bool c) { return c ? a : b; }
int last_of(const int (&a)[3]) { return a[2]; }
template <class T, int N>
int size_of(const T (&)[N]) {
  return N;
}

// Members that are references stay bound to what the list names.
struct View {
  const int& read;
  int& write;
};
struct Named {
  View view;
  int n;
};
const int& larger(int& a, const int& b) { return a > b ? a : b; }
typedef char (&TwoChars)[2];

kernel void run(global int* out) {
  int a = 1, b = 2;
  swap(a, b);
  out[0] = a * 10 + b;
  P p, q;
  p.set(3, 4).part(1) = 9;
  out[1] = p.y;
  int& r = p.part(0);
  r += 5;
  out[2] = p.x;
  int x = 7;
  out[3] = twice(x, x) * 100 + x;
  out[4] = 40;
  bump(out[4]);
  q.set(1, 2);
  P s = p;
  s.add(q);
  out[5] = s.x * 100 + s.y;
  const int& c = a + b;
  out[6] = c;
  out[7] = choose(p, q, a == 1).me()->x;
  (a = 5) = 6;
  ++(++a);
  out[8] = a;
  (b == 1 ? a : b) = 77;
  out[9] = a;
  local P l;
  l.x = 6;
  out[10] = l.x;
  int three[3] = {1, 2, 3};
  const int(&seen)[3] = three;
  three[1] = 8;
  out[11] = (last_of(three) * 10 + size_of(three)) * 10 + seen[1];
  // A choice between an object and a constant one is one of the two.
  const int fixed = 2;
  int free = 9;
  const int& chosen = a > 0 ? free : fixed;
  const int& larger_one = larger(free, fixed);
  free = 11;
  out[12] = chosen * 100 + larger_one;
  Named named = {{free, x}, 5};
  free = 3;
  named.view.write = 4;
  out[13] = (named.view.read * 10 + x) * 10 + named.n;
  View views[2] = {{free, x}, {x, free}};
  views[1].write = 6;
  out[14] = views[0].read * 10 + views[1].read;
  out[15] = (sizeof(TwoChars) * 10 + sizeof(short&)) * 10 + __alignof(char&);
  out[16] = sizeof(a, three) * 10 + (a, three)[1];
}
