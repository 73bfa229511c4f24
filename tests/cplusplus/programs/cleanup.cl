// Each object writes its number into the log when its life ends.
typedef struct {
  global int* log;
  int id;
} T;
void end(T* t) {
  int n = t->log[0];
  t->log[0] = n + 1;
  t->log[n + 1] = t->id;
}
#define OBJECT(i) T t##i __attribute__((cleanup(end))) = {out, i}

int work(global int* out, int k) {
  OBJECT(1);
  for (int i = 0; i < 4; ++i) {
    OBJECT(2);
    if (i == 1) continue;
    {
      OBJECT(3);
      if (i == 2 && k == 0) break;
      if (i == 2 && k == 1) return t3.id * 10 + t1.id;
      if (k == 2) goto done;
      switch (k + i) {
        case 3: {
          OBJECT(4);
          break;
        }
        case 4:
          t3.id = 30;
      }
    }
    OBJECT(5);
    while (t5.id < 7) {
      OBJECT(6);
      t5.id++;
    }
  }
  { OBJECT(8); }
done:
  return t1.id + 6;
}

kernel void run(global int* out) {
  for (int k = 0; k < 4; ++k) {
    out[0] = 0;
    int result = work(out, k);
    out[out[0] + 1] = result;
    out += 64;
  }
}
