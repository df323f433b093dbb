// Header lines in the order of their arrival, names as often as they came.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/NamedList.h"

namespace lumaris {

class THxWebHeaderCollection : public TNamedList<std::string> {
public:
    // "Name: value" lines, each with CR LF.
    virtual std::string GetText() const;

    // For settings files: "Name=value" lines. Of a name that comes twice, the first value
    // counts for both.
    std::string GetNameValueText() const;
    void SetNameValueText(std::string_view text);
};

using THxWebResponseHeaderCollection = THxWebHeaderCollection;

// The lines that a request sends besides those it makes of its own settings, whose names it
// refuses.
class THxWebRequestHeaderCollection : public THxWebHeaderCollection {
public:
    // `head` gives the request's whole head, which is this collection's text.
    explicit THxWebRequestHeaderCollection(std::function<std::string()> head) : head_(std::move(head)) {}
    THxWebRequestHeaderCollection(const THxWebRequestHeaderCollection&) = delete;
    THxWebRequestHeaderCollection& operator=(const THxWebHeaderCollection& other);

    std::string GetText() const override { return head_(); }

    // Decides in place of the list of refused names, by raising.
    std::function<void(std::string_view name, std::string_view value)> OnCheckNewStrValue;

protected:
    void CheckItem(std::string_view name, const std::string& value) const override;

private:
    std::function<std::string()> head_;
};

// What goes into a head mustn't end its line: raises ArgumentException.
void CheckHeaderText(std::string_view text);

}  // namespace lumaris
