// The object tells what it is, whatever the pointer's type.
struct Animal {
  int legs;
  Animal(int n) : legs(n) {}
  virtual ~Animal() {}
};
struct Swimmer {
  int depth;
  Swimmer(int d) : depth(d) {}
  virtual int dive() { return depth; }
};
struct Dog : Animal {
  Dog() : Animal(4) {}
};
struct Duck : Animal, Swimmer {
  Duck() : Animal(2), Swimmer(3) {}
};
struct Hidden : Animal, private Swimmer {
  Hidden() : Animal(0), Swimmer(9) {}
};
struct Left : virtual Animal {
  Left() : Animal(1) {}
};
struct Right : virtual Animal {
  Right() : Animal(1) {}
};
struct Both : Left, Right, Swimmer {
  int own;
  Both() : Animal(6), Swimmer(7), own(8) {}
};

static int describe(Animal *animal) {
  int result = dynamic_cast<void *>(animal) == (void *)animal ? 1 : 0;
  if (Swimmer *swimmer = dynamic_cast<Swimmer *>(animal)) result += 10 * swimmer->dive();
  if (dynamic_cast<Dog *>(animal)) result += 1000;
  if (const Both *both = dynamic_cast<const Both *>(animal)) result += 10000 * both->own;
  return result;
}

extern "C" void run(int *out) {
  Animal animal(8);
  Dog dog;
  Duck duck;
  Hidden hidden;
  Both both;
  out[0] = describe(&animal), out[1] = describe(&dog), out[2] = describe(&duck), out[3] = describe(&hidden);
  out[4] = describe(&both), out[5] = describe(0);
  Swimmer &swimmer = both;
  out[6] = dynamic_cast<Left &>(swimmer).legs;
  out[7] = dynamic_cast<Animal *>(&swimmer)->legs;
  out[8] = dynamic_cast<Duck *>(&swimmer) == 0;
}
