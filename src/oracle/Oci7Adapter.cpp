#include "oracle/Oci7Table.h"

namespace lumaris {

const TOciTable& Oci7Adapter() {
    static const TOciTable table;
    return table;
}

}  // namespace lumaris
