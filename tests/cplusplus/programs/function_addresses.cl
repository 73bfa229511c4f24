// The type that is asked for chooses among overloaded functions. The device has their addresses only where the
// optimiser can tell what is called.
int f(int a) { return a + 1; }
int f(float a) { return int(a * 2); }
int f(int a, int b) { return a * b; }
int apply(int (*g)(int), int v) { return g(v); }
int apply(int (*g)(int, int), int v, int w) { return g(v, w); }

kernel void run(global int* out) {
  int (*p)(float) = f;
  out[0] = p(5.5f);
  out[1] = apply(f, 8);
  out[2] = apply(&f, 8, 9);
  out[3] = static_cast<int (*)(int)>(f)(20);
}
