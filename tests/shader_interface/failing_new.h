#pragma once

// C++'s own memory in this program's tests, which a thread can make fail and count.
struct CppMemory {
  int requests = 0;
  int failAt = 0;  // this request, counted from 1, throws; 0: none does
  int live = 0;    // pieces that this thread took and nobody gave back
};
extern thread_local CppMemory cppMemory;
