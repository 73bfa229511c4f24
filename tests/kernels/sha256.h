// SHA-256 of one block for each work-item, as a kernel of the corpus.
#pragma once
#include "kernels/corpus.h"

KernelLaunch Sha256();
// As one would write it by hand: unrolled, with the schedule's last sixteen words and the state in registers.
std::string Sha256Text();
