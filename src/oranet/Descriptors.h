// The descriptors of direct mode that hold a plain value: date-times, intervals, ROWIDs.
#pragma once

#include "oranet/SvcCtx.h"
#include "oravalues/Interval.h"
#include "oravalues/OCIDateTime.h"
#include "oravalues/RowId.h"

namespace lumaris {

class TNetDateTimeDescriptor final : public TNetDescriptor {
public:
    TNetDateTimeDescriptor(TNetHandle* parent, int type) : TNetDescriptor(parent), Value(type) {}
    TOCIDateTime Value;
};

class TNetIntervalDescriptor final : public TNetDescriptor {
public:
    TNetIntervalDescriptor(TNetHandle* parent, int type) : TNetDescriptor(parent), Value(type) {}
    TOCIInterval Value;
};

class TNetRowIdDescriptor final : public TNetDescriptor {
public:
    using TNetDescriptor::TNetDescriptor;
    std::string ToText() const {
        if (Rowid.Logical.empty()) return RowIdToString(Rowid.Physical);
        TBytes address{2};
        address.insert(address.end(), Rowid.Logical.begin(), Rowid.Logical.end());
        return URowIdToString(address);
    }
    TNetRowid Rowid;
};

}  // namespace lumaris
