// The table of converters between the common data types.
#include "typemap/ConverterManager.h"

namespace lumaris {

const std::vector<TOnDemandConverter>& GenericConverters() {
    static const std::vector<TOnDemandConverter> table = {};
    return table;
}

}  // namespace lumaris
