#include <signal.h>
#include <string.h>
#include <ucontext.h>
#include <unistd.h>

#include <atomic>

#include "frame/os.h"
#include "frame/threads.h"

// What happens to the process when the library is loaded, above all to its integer divisions that fault.
namespace kiv::Os {
namespace {

struct sigaction previous;                // the process's own action, which ours stands in front of
std::atomic<bool> previousSpent = false;  // it asked to be used once, and was
bool installed = false;

// Ends the process as if it had no handler. The signal stays pending until ours returns.
void takeDefaultAction(int signal) {
  ::signal(signal, SIG_DFL);
  raise(signal);
}

void stepOverDivision(int signal, const siginfo_t& info, ucontext_t& context) {
  greg_t& instructionPointer = context.uc_mcontext.gregs[REG_RIP];
  auto* instruction = reinterpret_cast<const uint8_t*>(instructionPointer);
  if (info.si_code == FPE_INTDIV && skipIDIV(instruction)) {
    instructionPointer = reinterpret_cast<greg_t>(instruction);
    return;
  }
  constexpr char text[] = "Unhandled signal in divisionErrorHandler()\n";
  [[maybe_unused]] ssize_t written = write(STDERR_FILENO, text, sizeof text - 1);
  takeDefaultAction(signal);
}

// As the system would.
void callPrevious(int signal, siginfo_t* info, void* context) {
  sigset_t mask = previous.sa_mask, interrupted;
  if (!(previous.sa_flags & SA_NODEFER)) sigaddset(&mask, signal);
  pthread_sigmask(SIG_SETMASK, &mask, &interrupted);
  if (previous.sa_flags & SA_SIGINFO)
    previous.sa_sigaction(signal, info, context);
  else
    previous.sa_handler(signal);
  pthread_sigmask(SIG_SETMASK, &interrupted, nullptr);
}

void divisionErrorHandler(int signal, siginfo_t* info, void* context) {
  bool once = previous.sa_flags & SA_RESETHAND;
  bool isDefault = previous.sa_handler == SIG_DFL || (once && previousSpent.exchange(true));
  if (isDefault) {
    stepOverDivision(signal, *info, *static_cast<ucontext_t*>(context));
  } else if (previous.sa_handler == SIG_IGN) {
    // Only a signal that somebody sent can be ignored; a fault would come again for ever.
    if (info->si_code > 0) takeDefaultAction(signal);
  } else {
    callPrevious(signal, info, context);
  }
}

bool installHandler() {
  struct sigaction action = {};
  action.sa_sigaction = divisionErrorHandler;
  action.sa_flags = SA_SIGINFO | SA_RESTART;
  sigfillset(&action.sa_mask);
  previousSpent = false;
  return sigaction(SIGFPE, &action, &previous) == 0;
}

struct Library {
  Library() { init(); }
  ~Library() { tearDown(); }
} library;

}  // namespace

bool init() {
  if (installed) return true;
  installed = installHandler();
  return installed && Thread::init();
}

void tearDown() {
  if (!installed) return;
  struct sigaction current;
  // A handler that was installed after ours may pass signals on to it: then ours stays.
  if (sigaction(SIGFPE, nullptr, &current) != 0 || current.sa_sigaction != divisionErrorHandler) return;
  if (previousSpent) previous.sa_handler = SIG_DFL;
  installed = sigaction(SIGFPE, &previous, nullptr) != 0;
}

bool skipIDIV(const uint8_t*& instruction) {
  const uint8_t* at = instruction;
  if (*at == 0x66) ++at;           // operand size
  if ((*at & 0xF0) == 0x40) ++at;  // REX
  if (*at != 0xF6 && *at != 0xF7) return false;
  uint8_t operand = at[1];
  at += 2;

  uint8_t mode = operand >> 6;
  uint8_t base = operand & 7;
  if (mode == 3) return instruction = at, true;  // a register
  if (base == 4) base = *at++ & 7;               // the scale-index byte names it
  if (mode == 1) at += 1;
  if (mode == 2 || (mode == 0 && base == 5)) at += 4;
  instruction = at;
  return true;
}

}  // namespace kiv::Os
