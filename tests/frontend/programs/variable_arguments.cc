// What goes through an ellipsis, in registers and behind them.
#include <stdarg.h>
extern "C" int printf(const char*, ...);

struct Pair {
  int a;
  double b;
};
struct Big {
  int a[9];
};

void show(const char* kinds, va_list list) {
  for (; *kinds; ++kinds) {
    switch (*kinds) {
      case 'i':
        printf("%d ", va_arg(list, int));
        break;
      case 'l':
        printf("%ld ", va_arg(list, long));
        break;
      case 'd':
        printf("%g ", va_arg(list, double));
        break;
      case 's':
        printf("%s ", va_arg(list, const char*));
        break;
      case 'p': {
        Pair pair = va_arg(list, Pair);
        printf("%d,%g ", pair.a, pair.b);
        break;
      }
      case 'b':
        printf("%d ", va_arg(list, Big).a[8]);
        break;
    }
  }
}

void write(const char* kinds, ...) {
  va_list list;
  va_start(list, kinds);
  show(kinds, list);
  va_end(list);
}

int twice(int count, ...) {
  va_list list, again;
  int sum = 0;
  va_start(list, count);
  sum += va_arg(list, int);
  va_copy(again, list);
  for (int i = 1; i < count; ++i) sum += va_arg(list, int);
  for (int i = 1; i < count; ++i) sum += 100 * va_arg(again, int);
  va_end(again);
  va_end(list);
  return sum;
}

int main() {
  Pair pair = {7, 2.5};
  Big big = {{0, 0, 0, 0, 0, 0, 0, 0, 81}};
  char c = 'A';
  float f = 0.5f;
  write("idlsidlsidlsidls", 1, 2.5, 3L, "four", c, f, -5L, "x", 6, 7.5, 8L, "y", 9, 10.5, 11L, "z");
  write("ddddddddddi", 1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0, 8.0, 9.0, 10.0, 11);
  write("pbip", pair, big, 3, pair);
  printf("%d\n", twice(3, 1, 2, 3));
  return 0;
}
