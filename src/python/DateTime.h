// The interface of the datetime module, of which every file that makes dates has a pointer
// of its own.
#pragma once

#include "python/Errors.h"

#include <datetime.h>

namespace lumaris {

[[maybe_unused]] static void ImportDateTime() {
    if (!PyDateTimeAPI) PyDateTime_IMPORT;
    if (!PyDateTimeAPI) throw TPythonErrorSet();
}

}  // namespace lumaris
