// Objects of one class in private, local and global memory.
struct P {
  int x, y;
  int sum() const { return x + y; }
  void set(int a, int b) {
    x = a;
    y = b;
  }
  P twice() {
    P r;
    r.set(2 * x, 2 * y);
    return r;
  }
  static int three() { return 3; }
  int add(P o) const;
  class N {
    int n;

   public:
    void take(P p) { n = p.x; }
    int get() { return n; }
  };
};
int P::add(P o) const { return sum() + o.sum(); }
struct Cache {
  int n;
  mutable int last, uses;
  explicit Cache(int i) : n(i), last(0), uses(0) {}
  int square() const {
    if (!last) last = n * n;
    ++uses;
    return last;
  }
};

namespace space {
struct P {
  int z;
  int sum() { return z; }
};
int f(P p) { return p.sum() + 100; }
}  // namespace space
int f(P p) { return p.sum(); }

kernel void run(global int* out) {
  local P l;
  P p;
  p.set(3, 4);
  out[0] = p.sum();
  out[1] = p.twice().sum();
  out[2] = p.add(p.twice()) + P::three();
  l.set(5, 6);
  out[3] = l.sum();
  global P* g = (global P*)(out + 8);
  g->set(l.sum(), 9);
  out[4] = g->sum();
  P::N n;
  n.take(p);
  space::P q;
  q.z = n.get();
  out[5] = space::f(q) + f(p);
  const Cache cache(7);
  out[6] = cache.square() + cache.square() * 2 + cache.uses;
}
