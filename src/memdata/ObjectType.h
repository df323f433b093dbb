// Structured values: object types with their attributes, and the values bound to
// them.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/SharedObject.h"
#include "memdata/DataTypes.h"

namespace lumaris {

class TObjectType;

struct TAttribute {
    virtual ~TAttribute() = default;

    std::string Name;
    uint16_t DataType = fdtUnknown;
    uint16_t SubDataType = 0;
    uint16_t Length = 0;
    uint16_t Scale = 0;
    int32_t Size = 0;             // in a record
    uint16_t DataSize = 0;        // in the object's own image,
    int32_t Offset = 0;           //   where the value
    int32_t IndicatorOffset = 0;  //   and its null indicator stand
    uint16_t AttributeNo = 0;     // from 1
    bool Fixed = false;
    TRef<TObjectType> ObjectType;        // of a structured attribute
    const TObjectType* Owner = nullptr;  // the type that lists the attribute
};

// One step of an attribute path; `Index` is -1 unless the step picks an element.
struct TAttributeStep {
    const TAttribute* Attribute = nullptr;
    int32_t Index = -1;
};
// A path such as ADDRESS.PHONES[2]. It is empty when nothing was found.
using TAttributePath = std::vector<TAttributeStep>;
std::string ToText(const TAttributePath& path, size_t first = 0);

class TObjectType : public TSharedObject {
public:
    uint16_t DataType = fdtUnknown;  // fdtObject, fdtArray or fdtTable
    int32_t Size = 0;                // elements of an array type

    // A collection type has one attribute, "ELEMENT".
    std::vector<std::unique_ptr<TAttribute>> Attributes;

    // Names match without regard to case. A path goes on only behind an attribute that
    // has a type of its own.
    TAttributePath FindAttributePath(std::string_view path) const;
    virtual const TAttribute* FindAttribute(std::string_view path) const;
    const TAttribute& AttributeByName(std::string_view path) const;   // EError "Attribute %s not found"
    TAttributePath AttributePathByName(std::string_view path) const;  // the same
};

// A structured value: an object, a reference, a collection. Records hold it by
// address; its attributes are reached by path.
class TDBObject : public TSharedObject {
public:
    const TRef<TObjectType>& ObjectType() const { return objectType_; }
    virtual void SetObjectType(TRef<TObjectType> type) { objectType_ = std::move(type); }

    virtual bool GetIsNull() const = 0;
    // The value of an attribute. `Kind` of the result is not set.
    virtual TValueRef GetAttributeValue(std::string_view) { return {}; }
    // A nullptr makes the attribute null.
    virtual void SetAttributeValue(std::string_view, const uint8_t*, uint16_t) {}
    virtual bool GetAttrIsNull(std::string_view) { return true; }

private:
    TRef<TObjectType> objectType_;
};

}  // namespace lumaris
