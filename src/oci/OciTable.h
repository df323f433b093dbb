// The seam between the Oracle layer and whatever reaches the server: one table of
// entry points. A client library fills it by name; the direct protocol fills it with
// functions of its own; tests fill it with lambdas. Statuses cross this seam, and the
// error's text is fetched with OCIErrorGet.
#pragma once

#include "base/Errors.h"
#include "oci/OciEntries.h"
#include "oci/OciTypes.h"

namespace lumaris {

// Stands in every entry that nobody serves.
template <class F>
struct TNotLinked;
template <class R, class... Args>
struct TNotLinked<R (*)(Args...)> {
    static R Call(Args...) { throw EError("OCI function is not linked"); }
};

struct TOciTable {
#define LUMARIS_OCI_FIELD(group, result, name, arguments) \
    using F##name = result(*) arguments;                   \
    F##name name = &TNotLinked<F##name>::Call;
    LUMARIS_OCI_ENTRIES(LUMARIS_OCI_FIELD)
#undef LUMARIS_OCI_FIELD
};

}  // namespace lumaris
