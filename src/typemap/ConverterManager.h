// Finds converters: as which type a column is fetched, and what turns a value of one
// type into another.
#pragma once

#include <unordered_map>
#include <vector>

#include "typemap/Convert.h"

namespace lumaris {

// Bounds on a column's length and scale; -1 is no bound, and a length or scale of -1
// (unknown) meets every bound.
struct TDBTypeBounds {
    int32_t LengthMin = -1;
    int32_t LengthMax = -1;
    int32_t ScaleMin = -1;
    int32_t ScaleMax = -1;

    bool Admits(int32_t length, int32_t scale) const;
    friend bool operator==(const TDBTypeBounds&, const TDBTypeBounds&) = default;
};

// A column of DBType within the bounds, asked for as DestDataType, is fetched as
// FetchDataType.
struct TFetchConverter {
    uint16_t DBType = 0;
    TDBTypeBounds Bounds;
    uint16_t DestDataType = 0;
    uint16_t FetchDataType = 0;
};

struct TOnDemandConverter {
    uint16_t SourceDataType = 0;
    uint16_t DestDataType = 0;
    TConvertProcedure GetConverter = nullptr;  // source to destination
    TConvertProcedure PutConverter = nullptr;  // destination to source
    TCalcSizeFunc LengthSizeFunc = nullptr;    // may be absent
    TCalcSizeFunc ScaleSizeFunc = nullptr;     // may be absent
};

// Filled while the system starts and only read afterwards, by any thread. Adding a
// key that is there already raises EDataTypeMappingError. Found converters stay where
// they are as long as the manager lives.
class TConverterManager {
public:
    // Starts with the converters between the common data types: GenericConverters().
    TConverterManager();
    virtual ~TConverterManager() = default;
    TConverterManager(const TConverterManager&) = delete;
    TConverterManager& operator=(const TConverterManager&) = delete;

    void AddFetchConverter(uint16_t dbType, uint16_t dataType) { AddFetchConverter({dbType, {}, dataType, dataType}); }
    void AddFetchConverter(const TFetchConverter& converter);
    void AddOnDemandConverter(const TOnDemandConverter& converter);
    // For drivers that convert such a pair in their own way.
    void RemoveOnDemandConverter(uint16_t sourceType, uint16_t destType);

    // The first one added whose bounds admit the column wins; null when there is none.
    const TFetchConverter* FindFetchConverter(uint16_t dbType, int32_t length, int32_t scale, uint16_t destType) const;
    const TOnDemandConverter* FindOnDemandConverter(uint16_t sourceType, uint16_t destType) const;

    // For drivers whose types are like others.
    // Gives newType every converter that type has now, in both roles.
    void CloneOnDemandConverters(uint16_t type, uint16_t newType);
    // Copies the converter of one pair, if there is one, under another source or destination.
    void CloneWithSource(uint16_t source, uint16_t dest, uint16_t newSource);
    void CloneWithDest(uint16_t source, uint16_t dest, uint16_t newDest);

private:
    static uint32_t Key(uint16_t a, uint16_t b) { return uint32_t(a) << 16 | b; }

    std::unordered_map<uint32_t, std::vector<TFetchConverter>> fetch_;  // by (DBType, DestDataType)
    std::unordered_map<uint32_t, TOnDemandConverter> onDemand_;         // by (source, destination)
};

// The converters between the common data types (codes 1 to 39), in the order in which
// they are registered. The table stands in a file of its own.
const std::vector<TOnDemandConverter>& GenericConverters();

}  // namespace lumaris
