// Makes the language that the options ask for consistent.
#pragma once

#include <vector>

#include "frontend/driver/option_words.h"

namespace fe {

// Settles the dialect and what it is compatible with, before anything is derived from them. Modes that
// exclude one another end the run, and so do options that the language doesn't have.
void reconcile_language_modes(const std::vector<an_applied_option>& applied);

// The same for what has been derived.
void check_derived_settings(const std::vector<an_applied_option>& applied);

}  // namespace fe
