// What an Oracle database holds, from its data dictionary.
#pragma once

#include "access/MetaData.h"
#include "oracle/RecordSet.h"

namespace lumaris {

// Beside the common kinds there are Users, UserDefinedTypes, Packages, Sequences and Synonyms.
// The restriction SCOPE with the value "LOCAL" keeps to the current schema; without one its
// objects come first, then those of PUBLIC.
class TOCIMetaData final : public TQVMetaData {
public:
    TOCIMetaData();

    // The query that answers a question; REQUIRES a connected connection.
    std::string QueryText(TOCIConnection& connection, std::string_view kind, const TRestrictions& restrictions) const;

protected:
    TNames KindNames() const override;
    TNames RestrictionNames(std::string_view kind) const override;
    TMemData& Query(TQVConnection& connection, std::string_view kind, const TRestrictions& restrictions) override;

private:
    TOCIRecordSet rows_;
};

}  // namespace lumaris
