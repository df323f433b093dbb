/*
 * Keeps two tables under keys made of two type codes: fetch converters in lists that are searched
 * in the order of adding, and on-demand converters, one for each pair. The constructor loads the
 * generic on-demand converters; drivers then add, remove or clone entries. Cloning goes through
 * AddOnDemandConverter too, so a pair that is taken raises there as well.
 */
#include "typemap/ConverterManager.h"

namespace lumaris {

namespace {

constexpr const char* kDuplicate = "List does not allow duplicates";

// -1 opens either side: with a minimum of 5 and a maximum of -1, 4 fails, while 5, 900 and an
// unknown length pass.
bool Within(int32_t value, int32_t min, int32_t max) {
    return value == -1 || ((min == -1 || value >= min) && (max == -1 || value <= max));
}

}  // namespace

bool TDBTypeBounds::Admits(int32_t length, int32_t scale) const {
    return Within(length, LengthMin, LengthMax) && Within(scale, ScaleMin, ScaleMax);
}

TConverterManager::TConverterManager() {
    for (const TOnDemandConverter& converter : GenericConverters()) AddOnDemandConverter(converter);
}

void TConverterManager::AddFetchConverter(const TFetchConverter& converter) {
    auto& list = fetch_[Key(converter.DBType, converter.DestDataType)];
    // Only equal bounds are refused; overlapping ones are decided by order. With 1 to 10 added
    // before 1 to 100, a length of 5 finds the first and 50 the second.
    for (const TFetchConverter& other : list)
        if (other.Bounds == converter.Bounds) throw EDataTypeMappingError(kDuplicate);
    // May move the entries of this list, so pointers from FindFetchConverter last only once
    // filling is over.
    list.push_back(converter);
}

void TConverterManager::AddOnDemandConverter(const TOnDemandConverter& converter) {
    if (!onDemand_.try_emplace(Key(converter.SourceDataType, converter.DestDataType), converter).second)
        throw EDataTypeMappingError(kDuplicate);
}

// Does nothing when the pair is missing. A driver that replaces a pair must remove it before it
// adds its own.
void TConverterManager::RemoveOnDemandConverter(uint16_t sourceType, uint16_t destType) {
    onDemand_.erase(Key(sourceType, destType));
}

const TFetchConverter* TConverterManager::FindFetchConverter(uint16_t dbType, int32_t length, int32_t scale,
                                                             uint16_t destType) const {
    auto found = fetch_.find(Key(dbType, destType));
    if (found == fetch_.end()) return nullptr;
    for (const TFetchConverter& converter : found->second)
        if (converter.Bounds.Admits(length, scale)) return &converter;
    return nullptr;
}

const TOnDemandConverter* TConverterManager::FindOnDemandConverter(uint16_t sourceType, uint16_t destType) const {
    auto found = onDemand_.find(Key(sourceType, destType));
    return found == onDemand_.end() ? nullptr : &found->second;
}

void TConverterManager::CloneOnDemandConverters(uint16_t type, uint16_t newType) {
    std::vector<TOnDemandConverter> copies;  // collected first: copies aren't copied again
    for (const auto& [key, converter] : onDemand_) {
        if (converter.SourceDataType != type && converter.DestDataType != type) continue;
        TOnDemandConverter& copy = copies.emplace_back(converter);
        (converter.SourceDataType == type ? copy.SourceDataType : copy.DestDataType) = newType;
    }
    // Adding inside the loop above could also rehash the map under its iterator. Cloning 4 as 50
    // turns (4, 7) into (50, 7) and (7, 4) into (7, 50). If a pair is taken, the copies added
    // before it stay.
    for (const TOnDemandConverter& copy : copies) AddOnDemandConverter(copy);
}

void TConverterManager::CloneWithSource(uint16_t source, uint16_t dest, uint16_t newSource) {
    if (auto found = FindOnDemandConverter(source, dest)) {
        TOnDemandConverter copy = *found;
        copy.SourceDataType = newSource;
        AddOnDemandConverter(copy);
    }
}

// The copy keeps the same procedures, so values of newDest must have the form of dest's.
void TConverterManager::CloneWithDest(uint16_t source, uint16_t dest, uint16_t newDest) {
    if (auto found = FindOnDemandConverter(source, dest)) {
        TOnDemandConverter copy = *found;
        copy.DestDataType = newDest;
        AddOnDemandConverter(copy);
    }
}

}  // namespace lumaris
