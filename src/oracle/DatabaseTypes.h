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
    // unknown one. Only texts and CLOBs are national.
    static uint16_t GetDBType(uint16_t type, bool isNational);
    // What the fields of such a column keep of it, whatever data type they have; 0 for nothing.
    static uint16_t GetSubDataType(uint16_t dbType);

private:
    TOraConverterManager();
};

// What the precision and scale say that a NUMBER is described with.
struct TNumberSize {
    uint16_t SubDataType;  // fdtNumber; fdtFloat for FLOAT(n), fdtNumberFloat without a precision
    int32_t Digits;        // decimal ones
    int32_t Scale;         // negative before the point; -127 of a FLOAT
};
// NUMBER is (0, 0) or (0, -127), FLOAT(n) is (n, -127) with n binary digits. Without a precision
// there are 39 digits, and as many places if the scale doesn't say how many.
TNumberSize NumberSize(int32_t precision, int32_t scale);

}  // namespace lumaris
