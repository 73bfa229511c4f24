// Names that C would see in another place than the source has them, and what GNU C says of functions.
int printf(const char *, ...);

int x = 10;
enum colour { red, green = 5, blue };
enum sign { minus = -1, zero };
typedef int number;

static int shadowed(int a) {
  int result = x;
  int x = 5;
  {
    int before = x + result;
    int x = before;
    result = x;
  }
  {
    extern int x;
    result += x;
  }
  return result + x + a;
}

static int local_types(int number) {
  struct S { int a, b; } s = {1, 2};
  {
    struct S { char c[7]; } s = {"xyz"};
    enum { red = 4 };
    typedef long T;
    T t = red;
    return number + t + sizeof s + s.c[1];
  }
}

static int other_local_types(void) {
  struct S { double d; } s = {2.5};
  typedef char T;
  T t = 'a';
  return s.d * 2 + sizeof(T) + t;
}

static int counter(void) {
  static int count;
  count += 5;
  {
    static int count = 100;
    count++;
    printf("%d ", count);
  }
  return count;
}

static enum colour next(enum colour c) { return c == red ? green : c == green ? blue : red; }

static int add(int a, int b) { return a + b; }
static int subtract(int a, int b) { return a - b; }
static int (*operations[])(int, int) = {add, subtract, [4] = add};
static int (*pick(int n))(int, int) { return n ? add : subtract; }
static int (*(*picker)(int))(int, int) = pick;

int target(int n) { return n + 1; }
int alias(int) __attribute__((alias("target")));
extern int renamed(int) __asm__("target");
int undefined(void) __attribute__((weak));
static void __attribute__((constructor)) early(void) { printf("early\n"); }
static void __attribute__((destructor)) late(void) { printf("late\n"); }
inline int external_inline(int n) { return n - 1; }
extern int external_inline(int);

int main(void) {
  printf("%d %d %d\n", shadowed(1), local_types(1), other_local_types());
  printf("%d ", counter());
  printf("%d\n", counter());
  printf("%d %d %d\n", next(red), next(green), minus < zero);
  printf("%d %d %d %d\n", operations[1](3, 4), operations[4](1, 1), operations[2] == 0, picker(0)(9, 3));
  printf("%d %d %d %d\n", alias(4), renamed(5), undefined ? 1 : 0, external_inline(6));
  return 0;
}
