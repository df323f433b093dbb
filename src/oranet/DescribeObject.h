// What the server tells about a procedure, a table or any other object: a tree of
// objects and lists.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "oranet/Handles.h"

namespace lumaris {

class TNetSvcCtx;
class TNetDescribeParam;

// A list of columns, arguments or subprograms. Positions count from 0; the arguments of a
// procedure have a placeholder there, where those of a function have its result.
class TNetParamList final : public TNetHandle {
public:
    using TNetHandle::TNetHandle;
    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
    int32_t ParamGet(TNetErrorHandle* error, void** param, uint32_t position) override;

    uint8_t ListType = 0;
    std::vector<std::unique_ptr<TNetDescribeParam>> Items;
};

class TNetDescribeParam final : public TNetHandle {
public:
    using TNetHandle::TNetHandle;
    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;

    uint8_t Kind = oci::KindPlaceholder;
    uint16_t SubProgram = 0;  // not 0: a member of a package
    std::unique_ptr<TNetParamList> SubList;
    std::string Name, Schema, TypeName;
    uint8_t DataType = 0;
    uint32_t DataSize = 0;
    uint16_t Precision = 0, Scale = 0;
    uint16_t CharsetId = 0;
    uint8_t CharsetForm = 0;
    uint8_t IoMode = 0;
    uint8_t HasDefault = 0;
};

// Asks the server about an object of the kind, or of any kind with 0, and puts the answer
// into the describe handle.
int32_t DescribeObject(TNetSvcCtx& svc, TNetDescribeHandle& describe, std::string_view name, uint8_t kind,
                       TNetErrorHandle* error);

}  // namespace lumaris
