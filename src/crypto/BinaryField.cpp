#include "crypto/BinaryField.h"

#include <wmmintrin.h>

#include <algorithm>
#include <utility>

#include "base/HxErrors.h"
#include "crypto/Carryless.h"
#include "crypto/Cpu.h"

namespace lumaris {

namespace {

using TProduct = std::array<uint64_t, 2 * TBinaryField::Words>;

void MultiplyPortable(TProduct& product, const uint64_t* a, const uint64_t* b, size_t words) {
    for (size_t i = 0; i < words; ++i) {
        for (size_t j = 0; j < words; ++j) {
            product[i + j] ^= CarrylessLow(a[i], b[j]);
            product[i + j + 1] ^= CarrylessHigh(a[i], b[j]);
        }
    }
}

__attribute__((target("pclmul,sse4.1"))) void MultiplyHardware(TProduct& product, const uint64_t* a, const uint64_t* b,
                                                               size_t words) {
    for (size_t i = 0; i < words; ++i) {
        __m128i factor = _mm_cvtsi64_si128(int64_t(a[i]));
        for (size_t j = 0; j < words; ++j) {
            auto* target = reinterpret_cast<__m128i*>(&product[i + j]);
            __m128i value = _mm_clmulepi64_si128(factor, _mm_cvtsi64_si128(int64_t(b[j])), 0);
            _mm_storeu_si128(target, _mm_xor_si128(_mm_loadu_si128(target), value));
        }
    }
}

}  // namespace

TBinaryField::TBinaryField(const TBigInteger& polynomial) {
    for (size_t bit = polynomial.BitCount(); bit-- > 0;)
        if (polynomial.TestBit(bit)) exponents_.push_back(bit);
    size_t terms = exponents_.size();
    if ((terms != 3 && terms != 5) || exponents_.back() != 0 || Degree() >= 64 * Words)
        throw EHxError(heInvalidInputArgs);
}

// Folds the words above the degree down, each once for every lower term. In all fields in use
// the second term lies so low that a word is gone then; else what comes back is folded again.
// (Only then does the time depend on the values.)
TBinaryField::TElement TBinaryField::Reduce(TProduct& product) const {
    const size_t degree = Degree();
    const bool again = degree - exponents_[1] < 64;
    // Moves `word`, which stands at bit `position`, down to where x^degree equals the rest.
    auto fold = [&](uint64_t word, size_t position) {
        for (size_t i = 1; i < exponents_.size(); ++i) {
            size_t target = position - degree + exponents_[i];
            product[target / 64] ^= word << target % 64;
            if (target % 64) product[target / 64 + 1] ^= word >> (64 - target % 64);
        }
    };
    for (size_t i = product.size() - 1; i > degree / 64; --i) {
        do { fold(std::exchange(product[i], 0), 64 * i); } while (again && product[i]);
    }
    do {
        uint64_t word = product[degree / 64] >> degree % 64;
        product[degree / 64] ^= word << degree % 64;
        fold(word, degree);
    } while (again && product[degree / 64] >> degree % 64);
    TElement result;
    std::copy_n(product.begin(), Words, result.begin());
    return result;
}

TBinaryField::TElement TBinaryField::Multiply(const TElement& a, const TElement& b) const {
    TProduct product{};
    size_t words = Degree() / 64 + 1;
    if (Cpu().CarrylessMultiply) MultiplyHardware(product, a.data(), b.data(), words);
    else MultiplyPortable(product, a.data(), b.data(), words);
    return Reduce(product);
}

// a^(2^m - 2). From a^(2^k - 1), k squarings and one product lead to twice the k.
TBinaryField::TElement TBinaryField::Inverse(const TElement& a) const {
    if (a == TElement{}) throw EHxError(heInvalidInputArgs);
    TElement result = a;
    size_t count = Degree() - 1, k = 1;
    for (int bit = 62 - std::countl_zero(uint64_t(count)); bit >= 0; --bit) {
        TElement power = result;
        for (size_t i = 0; i < k; ++i) power = Square(power);
        result = Multiply(result, power);
        k *= 2;
        if (count >> bit & 1) {
            result = Multiply(Square(result), a);
            ++k;
        }
    }
    result = Square(result);
    // Not so when the polynomial is a product of others: there is no field then.
    if (Multiply(result, a) != TElement{1}) throw EHxError(heInvalidInputArgs);
    return result;
}

TBinaryField::TElement TBinaryField::Enter(const TBigInteger& value) const {
    TProduct words{};
    if (value.IsNegative() || value.Words().size() > words.size()) throw EHxError(heInvalidInputArgs);
    std::copy(value.Words().begin(), value.Words().end(), words.begin());
    return Reduce(words);
}

}  // namespace lumaris
