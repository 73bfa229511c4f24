// Vectors of GNU C.
int printf(const char *, ...);
typedef int ints __attribute__((vector_size(16)));
typedef float floats __attribute__((vector_size(16)));
typedef unsigned char bytes __attribute__((vector_size(4)));
struct with_vector { char c; floats f; };
static ints table[2] = {{1, 2, 3, 4}, {5, 6, 7, 8}};

static ints mix(ints a, int by) {
  ints b = a * a + (ints){by, by, 0, 1};
  b[1] = by;
  b -= a;
  return -b;
}

static void show(ints v) {
  for (int i = 0; i < 4; i++) printf("%d ", v[i]);
  printf("\n");
}

int main(void) {
  ints a = {1, 2, 3, 4}, b = mix(a, 7);
  show(b); show(a & ~b); show(table[0] << a); show(a / table[0]); show(a < b);
  floats f = {1.5f, 2, -3, 0};
  f = f * f;
  struct with_vector s = {'c', f};
  s.f[3] = 9;
  s.f += f;
  printf("%g %g %g %g %lu\n", s.f[0], s.f[1], s.f[2], s.f[3], sizeof s);
  bytes c = {250, 1, 2, 3};
  c += c;
  volatile int i = 2;
  a[i]++;
  a[i] += 5;
  printf("%d %d %d %d\n", c[0], c[1], a[i], mix(a, 1)[0]);
  return 0;
}
