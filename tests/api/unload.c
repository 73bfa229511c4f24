#include <dlfcn.h>
#include <signal.h>
#include <stdio.h>

/* A host that loads and unloads the library has its own handler of SIGFPE back afterwards: the library's is
 * gone with its code. Argument: the library's path. */

static void ownHandler(int signal) { (void)signal; }

static int hasOwnHandler(void) {
  struct sigaction action;
  return sigaction(SIGFPE, NULL, &action) == 0 && action.sa_handler == ownHandler;
}

int main(int count, char** arguments) {
  if (count != 2 || signal(SIGFPE, ownHandler) == SIG_ERR) return 1;
  for (int round = 0; round < 2; ++round) {
    void* library = dlopen(arguments[1], RTLD_NOW);
    if (!library) return puts(dlerror()), 1;
    if (hasOwnHandler()) return puts("the library has installed no handler"), 1;
    dlclose(library);
    if (!hasOwnHandler()) return puts("the library has left its handler behind"), 1;
  }
  return 0;
}
