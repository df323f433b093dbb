// The parameters of an Oracle connection string.
#pragma once

#include "access/ConnectionString.h"

namespace lumaris {

// Of the name of the server, direct connections take the parts (Host, Port, SID or Service
// Name) as well as the whole (Data Source); either way they keep the whole.
class TOraConnectionStringBuilder : public TConnectionStringBuilder {
public:
    TOraConnectionStringBuilder(TGetProp getProp, TSetProp setProp);

protected:
    TVariant GetParamValue(const TConnectionStringParam& param) override;
    void SetParamValue(const TConnectionStringParam& param, const TVariant& value) override;
};

}  // namespace lumaris
