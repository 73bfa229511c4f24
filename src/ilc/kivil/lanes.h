// The modifiers of "read_other": which lane each lane reads, and which ones don't.
#pragma once
#include <string>

#include "ilc/kivil/statement.h"
#include "ilc/kivil/text_cursor.h"

namespace ilc::kivil {

// Reads one modifier.
void readLanes(TextCursor& cursor, Statement& statement);
std::string textOfLanes(const Statement& statement);

}  // namespace ilc::kivil
