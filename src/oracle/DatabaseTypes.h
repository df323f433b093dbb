// Oracle's part of type mapping: its database types, as which types their columns can be
// fetched, and the converters of Oracle's own values.
#pragma once

#include "oracle/DataTypes.h"
#include "typemap/ConverterManager.h"

namespace lumaris {

class TOraConverterManager final : public TConverterManager {
public:
    // The first call also registers the database types, so that rules can name them.
    static const TOraConverterManager& Instance();

    // The database type of a column whose type the call interface gives as `type`; 0 for an
    // unknown one.
    static uint16_t GetDBType(uint16_t type, bool isNational);
    // What the fields of such a column keep of it, whatever data type they have; 0 for nothing.
    static uint16_t GetSubDataType(uint16_t dbType);

private:
    TOraConverterManager();
};

}  // namespace lumaris
