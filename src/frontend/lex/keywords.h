// The words that are keywords from the start.
#pragma once

namespace fe {

void keyword_init();

}  // namespace fe
