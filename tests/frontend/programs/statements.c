// Statements and operators.
int printf(const char *, ...);

struct pair { int a, b; };

static struct pair make(int a, int b) {
  struct pair p = {a, b};
  return p;
}

static void say_goodbye(int *p) { printf("bye %d\n", *p); }

static int with_cleanup(int n) {
  int a __attribute__((cleanup(say_goodbye))) = n;
  {
    int b __attribute__((cleanup(say_goodbye))) = n + 1;
    if (n == 2) return a + b;
    if (n == 3) goto end;
  }
  printf("mid\n");
end:
  return a;
}

static void choose(int k) {
  switch (k) {
    case 0: printf("zero ");
    case 1: printf("one "); break;
    case 3 ... 6: printf("range "); return;
    default: printf("default "); if (k == 7) break; printf("more ");
  }
  printf("end ");
}

static void operators(int a, int c) {
  a <<= 3; c |= 0x10; a ^= c; a %= 7; a = a++ * 2 + --c;
  printf("%d %d %d %d %d\n", a, c, - -a, ~a, !a);
  unsigned u = 5;
  char small = 100; small += 100;
  unsigned char byte = 200; byte *= 3;
  volatile short v = -1; v++; --v;
  printf("%d %d %d %d %d %u\n", small, byte, v, v >> 1, u > a - 1000, u + a);
  long long wide = -123456789012LL;
  printf("%lld %lld %d %d\n", wide >> 3, (wide << 3) ^ (unsigned)wide >> 3, -7 / 2, -7 % 3);
  float f = 1.1f; f *= 2; f++;
  double d = f / 3;
  _Bool flag = 42; flag += 1;
  printf("%.17g %.9g %d %d %d\n", d, f, (int)-2.7, flag, (_Bool)0.5);
  int array[4] = {[1] = a, 3}, *p = array + 1, *q = &array[3];
  printf("%ld %d %d %d\n", q - p, p < q, *p++, p[0]);
  struct { int w : 7; unsigned x : 1; } bits = {0};
  bits.w = 70; bits.x = 3; bits.w += 2; bits.x ^= 1;
  printf("%d %d %d\n", bits.w, bits.x, (bits.w = 200));
  _Complex double z = 1.0 + 2.0i;
  z = z * z + 1;
  printf("%g %g %d\n", __real z, __imag z, z == 4.0i);
}

int main(void) {
  for (int i = 1; i < 4; i++) printf("%d\n", with_cleanup(i));
  for (int i = 0; i < 10; i++) choose(i);
  operators(1, 2);

  int i = 0;
again:
  if (i < 3) { i++; goto again; } else if (i == 9) i = 0; else i = 30;
  if (i) if (i == 31) i = 1; else i = 2;
  do { if (i == 4) continue; if (i > 6) break; printf("%d", i); } while (i++ < 10);
  void *targets[] = {&&first, &&second};
  goto *targets[i > 3];
first:
  printf("first\n");
second:
  printf("second\n");

  struct pair q = i ? make(7, 8) : make(9, 9);
  q = (i > 0) ? q : make(0, 0);
  printf("%d %d %d %d\n", q.a, make(3, 4).b, (struct pair){.b = 6}.b, (i++, i + 1));
  printf("%d %d\n", ({ int z = i; if (z > 1) z = 5; z; }), i ?: 77);
  int in = 3, out;
  __asm__ volatile("movl %1, %0\n\taddl $1, %0" : "=r"(out) : "r"(in) : "cc");
  printf("%d\n", out);
  return 3;
}
