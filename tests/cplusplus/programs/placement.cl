// Placement new, arrays of it, `operator new` of the program and of a class, and casts between related classes.
struct Counter {
  int* log;
  int id;
  Counter(int* to, int number) : log(to), id(number) { log[0] += id; }
  ~Counter() { log[1] += id; }
};

struct Cell {
  int value;
  Cell() : value(7) {}
  Cell(int number) : value(number * 2) {}
  int get() const { return value; }
};

struct Plain {
  int a, b;
};

struct Pool {
  int bytes[64];
  int used;
};
void* take(Pool& pool, size_t size) {
  void* memory = &pool.bytes[pool.used];
  pool.used += (int)(size / sizeof(int));
  return memory;
}
struct Pooled : Cell {
  Pooled() {}
  Pooled(int number) : Cell(number) {}
  void* operator new(size_t size, Pool& pool) { return take(pool, size); }
  void* operator new[](size_t size, Pool& pool) { return take(pool, size); }
};

struct Own {
  int* log;
  int value;
  Own(int* to, int number) : log(to), value(number) {}
  void* operator new(size_t size, int* memory, int offset) {
    memory[0] = size == sizeof(Own);
    return memory + offset;
  }
  void operator delete(void* memory) { ((int*)memory)[-1] = 6; }
  ~Own() { log[0] = value * 2; }
};

struct Left {
  int l;
};
struct Right {
  int r;
  int sum() const { return r + 1; }
};
struct Both : Left, Right {
  int b;
};
struct Last : Both {
  int z;
};
template <class T>
struct Ended {
  T* at;
  Ended(T* to) : at(to) {}
  ~Ended() { *at += 4; }
};

kernel void run(global int* out) {
  int log[2] = {0, 0};
  int memory[64];
  for (int i = 0; i < 64; ++i) memory[i] = 5;
  Counter* counter = new (memory) Counter(log, 3);
  counter->~Counter();
  out[0] = log[0] * 10 + log[1];
  Cell* cell = new (memory + 8) Cell;
  out[1] = cell->get() + (new (cell) Cell(4))->get() * 100 + cell->get() * 10000;
  int n = 3;
  Cell* cells = new (memory) Cell[n + 1];
  out[2] = cells[0].value + cells[3].value * 10 + memory[4] * 100;
  Plain* plain = new (memory) Plain();
  out[3] = plain->a + plain->b;
  int* number = new (&memory[9]) int(42);
  out[4] = memory[9] + *number;
  int(*table)[3] = new (memory + 10) int[2][3]();
  out[5] = table[1][2] + memory[16];
  int** pointer = new (memory + 20) int*(number);
  out[6] = **pointer;

  Pool pool;
  pool.used = 0;
  Pooled* a = new (pool) Pooled(1);
  Pooled* b = new (pool) Pooled[5];
  out[7] = pool.used * 1000 + a->value * 100 + (int)(b - a) * 10 + b[4].value;
  Own* own = new (memory, 2) Own(log, 6);
  out[8] = memory[0] * 100 + own->value;
  delete own;
  out[9] = memory[1] * 100 + log[0];
  Ended<int>* ended = new (memory) Ended<int>(log);
  ended->~Ended();
  out[20] = log[0];

  // In another address space the object is built there.
  global Plain* far = new (out + 100) Plain();
  far->b = 9;
  out[10] = out[100] + out[101];
  global int* word = new (out + 102) int(8);
  out[11] = *word;

  Last last;
  last.l = 1, last.r = 2, last.b = 3, last.z = 4;
  Right* right = &last;
  out[12] = static_cast<Last*>(right)->z + static_cast<Both&>(*right).b * 10 + ((Last*)right)->l * 100;
  const Right& view = last;
  out[13] = static_cast<const Last&>(view).z + ((const Both&)view).l * 10 + view.sum() * 100;
  const_cast<Right&>(view).r = 8;
  out[14] = last.r;
  right = 0;
  Last* none = static_cast<Last*>(right);
  Right* again = none;
  out[15] = (none == 0) + (again == 0) * 2;
  right = static_cast<Right*>(&last);
  out[16] = (int)((char*)right - reinterpret_cast<char*>(&last));
  out[17] = reinterpret_cast<Left*>(right)->l;
  out[18] = static_cast<Right>(last).r + Right(last).sum() + ((Right)last).r;
  void* memory_of_last = &last;
  out[19] = static_cast<Last*>(memory_of_last)->z;
}
