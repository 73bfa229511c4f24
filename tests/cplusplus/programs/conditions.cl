// Variables that conditions declare, which live in each iteration anew.
struct T {
  global int* log;
  int id;
  void note(int i) {
    log[0]++;
    log[log[0]] = i;
  }
};
void end(T* t) { t->note(t->id); }

int positive(int i) { return i > 0 ? i : 0; }

struct Uses {
  typedef short Number;
  int left;
  Uses(int n) : left(n) {}
  operator bool() { return left-- > 0; }
  operator int() const { return left; }
};
template <class T>
int cut(int i) {
  if (typename T::Number(i) != i) return 0;
  while (typename T::Number rest = i / 2) return rest;
  return 1;
}

kernel void run(global int* out) {
  T t = {out, 0};
  for (int i = -1; i < 3; ++i) {
    if (int p = positive(i))
      t.note(p);
    else
      t.note(p + 10);
    switch (int s = i + 5) {
      case 5: t.note(s);
      case 6: t.note(s + 1); break;
      default: t.note(50 + s);
    }
  }
  int n = 5;
  while (int left = n - 1) {
    T u __attribute__((cleanup(end))) = {out, 100 + left};
    n--;
    if (left == 3) continue;
    if (left == 1) break;
    t.note(left);
  }
  for (int i = 0; int rest = 6 - i; i += rest > 2 ? rest % 2 + 1 : 1) {
    if (rest == 5) continue;
    t.note(200 + rest);
  }
  if (Uses uses = Uses(3)) t.note(300 + uses.left);
  while (Uses uses = Uses(n--)) t.note(310 + uses.left);
  t.note(cut<Uses>(65537) * 100 + cut<Uses>(9) * 10 + cut<Uses>(1));
}
