#include "http/HttpStatus.h"

#include <algorithm>

namespace lumaris {

namespace {

// In the order of THxHttpStatusCode.
constexpr short Codes[] = {202, 208, 502, 400, 409, 100, 201, 103, 417, 424, 403, 302, 504, 410, 505, 226, 507,
                           500, 411, 423, 508, 405, 421, 301, 300, 207, 511, 204, 203, 406, 510, 404, 501, 304,
                           200, 206, 402, 308, 412, 428, 102, 407, 302, 307, 303, 416, 413, 431, 408, 414, 205,
                           303, 503, 101, 307, 429, 401, 451, 422, 415, 306, 426, 305, 506, 0};
static_assert(std::size(Codes) == scUnknown + 1);

}  // namespace

THxHttpStatusCode ToHttpStatusCode(int code) {
    auto found = std::find(std::begin(Codes), std::end(Codes) - 1, code);
    return THxHttpStatusCode(found - std::begin(Codes));
}

int ToInt(THxHttpStatusCode code) { return Codes[code]; }

}  // namespace lumaris
