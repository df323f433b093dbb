#include "base/Hash.h"

#include <bit>

namespace lumaris {

// Three words take up the data, 12 bytes at a time; missing bytes count as 0. The length
// goes into the first words four times, unlike in the published function.
uint32_t HashLittle(TByteView data, uint32_t start) {
    using std::rotl;
    uint32_t a = 0xDEADBEEF + 4 * uint32_t(data.size()) + start, b = a, c = a;
    auto take = [&](size_t count) {
        uint32_t words[3] = {};
        std::memcpy(words, data.data(), count);
        data = data.subspan(count);
        a += words[0];
        b += words[1];
        c += words[2];
    };
    while (data.size() > 12) {
        take(12);
        a -= c, a ^= rotl(c, 4), c += b;
        b -= a, b ^= rotl(a, 6), a += c;
        c -= b, c ^= rotl(b, 8), b += a;
        a -= c, a ^= rotl(c, 16), c += b;
        b -= a, b ^= rotl(a, 19), a += c;
        c -= b, c ^= rotl(b, 4), b += a;
    }
    if (data.empty()) return c;
    take(data.size());
    c ^= b, c -= rotl(b, 14);
    a ^= c, a -= rotl(c, 11);
    b ^= a, b -= rotl(a, 25);
    c ^= b, c -= rotl(b, 16);
    a ^= c, a -= rotl(c, 4);
    b ^= a, b -= rotl(a, 14);
    c ^= b, c -= rotl(b, 24);
    return c;
}

}  // namespace lumaris
