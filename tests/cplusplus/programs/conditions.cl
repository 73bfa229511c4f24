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
}
