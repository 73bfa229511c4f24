// Members of less than a byte, and of more.
extern "C" int printf(const char *, ...);

struct bits { int a : 3; unsigned b : 5; int c : 9; unsigned d : 15; int e; unsigned long f : 40; bool g : 1; signed char h : 7; unsigned : 0; unsigned i : 31; };
union either { unsigned low : 4; int whole; };
enum color { red, green = 5, blue };
struct narrow { enum color c : 4; unsigned x : 28; unsigned y : 32; long z : 63; };
static struct bits global = {-1, 2, -3, 4, 5, 0x1234567890, 1, -7, 77};
static struct bits none;
static struct narrow table[3] = {{blue, 3, 4, -5}, {green, 0, 0, 0}, {red, 0xfffffff, ~0u, -1}};

static void show(const char *name, const struct bits *s) {
  printf("%s %d %u %d %u %d %lx %d %d %u\n", name, s->a, s->b, s->c, s->d, s->e, (unsigned long)s->f, s->g, s->h, s->i);
}
static struct bits changed(struct bits s, int by) {
  s.a += by; s.b -= by; s.c *= by; s.d ^= 0x7fff; s.f <<= by; s.g = by; s.h--; s.i = ~s.i;
  return s;
}
int main() {
  struct bits s = global;
  show("global", &global); show("none", &none); show("copy", &s);
  int i;
  for (i = 1; i < 6; ++i) { s = changed(s, i); show("changed", &s); }
  int much = 77;
  int r = (s.a = much) + 100 * (s.b = much) + 100000 * ++s.c;
  printf("%d %d\n", r, s.a++);
  printf("%d %d\n", s.a, (int)sizeof s);
  const int odd = i & 1; struct bits t = {i, unsigned(i * 9), i * 99, unsigned(i), i, 6ul * i, odd != 0, (signed char)i, unsigned(i)};
  show("computed", &t);
  s.b = t.c = t.a = i * 3; show("chained", &t); show("chained", &s);
  union either u; u.whole = 0x7654; u.low = 9; printf("%x %x %d\n", u.whole, u.low, (int)sizeof u);
  for (i = 0; i < 3; ++i) { table[i].c = color((table[i].c + 1) % 7); table[i].z >>= 1; table[i].y += i;
    printf("%d %u %u %ld\n", table[i].c, table[i].x, table[i].y, (long)table[i].z); }
  struct bits *p = &t; p->d |= 0x1111; p->e = p->d > 5 ? p->b : p->h; show("last", p);
  volatile struct bits v = t; v.b++; v.h = v.b; printf("%u %d\n", v.b, v.h);
  return s.b < 0 ? 1 : -1 < (int)s.b;
}
