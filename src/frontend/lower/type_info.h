// What a program knows of its types while it runs: a name, and for a class its bases.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// The variable that describes the type. `typeid` is it, and tables of virtual functions lead to it.
a_variable* type_info_for(const a_type* type);

void lower_dynamic_cast(an_expr_node* node);
void lower_typeid(an_expr_node* node);

// For the end of the file scope, once no more will be asked for.
void define_type_infos();

}  // namespace fe
