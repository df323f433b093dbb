// The columns of a query as the server describes them.
//
// A description comes with the first execution, or as the answer to a call of its own. A
// query that runs again mostly gets the one it had: that is seen from its bytes, and the
// columns stay, with the number that tells callers so.
#pragma once

#include <memory>
#include <vector>

#include "oranet/Params.h"

namespace lumaris {

class TNetSvcCtx;

class TColumnList {
public:
    // Columns are handles, which belong to their statement.
    explicit TColumnList(TNetHandle* statement) : statement_(statement) {}

    size_t Size() const { return columns_.size(); }
    bool Empty() const { return columns_.empty(); }
    TNetParam& operator[](size_t index) const { return *columns_[index]; }

    // Another number means other columns; 0 that none were described.
    uint32_t Number() const { return number_; }
    // Described since Expire was called.
    bool IsCurrent() const { return current_; }
    void Expire() { current_ = false; }
    void Clear() { columns_.clear(); }
    // For another statement text.
    void Forget() { columns_.clear(), number_ = 0, current_ = false; }

    // Each reads a description behind its type byte. `combined`: in the form of function 94.
    void ReadDescription(TNetSvcCtx& svc, bool combined);  // with what surrounds the list
    void ReadList(TNetSvcCtx& svc, bool combined);
    // Of a server below release 8, as many columns as went into one answer. Moves `position`
    // to the next one to be asked for; to 0 with the last.
    void ReadOldList(TNetSvcCtx& svc, uint32_t& position);
    // The description that stands in front of a cursor in a row.
    static void SkipCursorDescription(TNetSvcCtx& svc);

private:
    TNetHandle* statement_;
    std::vector<std::unique_ptr<TNetParam>> columns_;
    bool current_ = false;
    uint32_t number_ = 0;
    TBytes bytes_;  // the list as it came, when one packet held it
};

}  // namespace lumaris
