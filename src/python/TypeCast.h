// The arguments of `addtypecast`, which connections and cursors share.
#pragma once

#include <functional>
#include <string_view>

#include "python/PyRef.h"

namespace lumaris {

// One rule: columns of that name, or of that database type, become `dataType`. The length
// is -1 when none was given.
using TAddTypeCast = std::function<void(std::string_view name, uint16_t dbType, uint16_t dataType, int32_t length)>;

// Reads (target[, type]) and calls `add` for each rule in turn. Rules added before a wrong
// item stay.
void AddTypeCastRules(PyObject* args, const TAddTypeCast& add);

}  // namespace lumaris
