// Message digests. Feed a message with Update in pieces of any size, then take its
// digest with Final, which also makes the object ready for the next message.
#pragma once

#include <memory>
#include <span>

#include "base/Bytes.h"

namespace lumaris {

class THashAlgorithm {
public:
    virtual ~THashAlgorithm() = default;

    virtual size_t HashSize() const = 0;   // bytes of the digest
    virtual size_t BlockSize() const = 0;  // bytes that the algorithm takes at once
    virtual void Initialize() = 0;
    virtual void Update(TByteView data) = 0;
    // REQUIRES: digest.size() == HashSize()
    virtual void Final(std::span<uint8_t> digest) = 0;
    // A copy in the same state, in the midst of a message too.
    virtual std::unique_ptr<THashAlgorithm> Clone() const = 0;
    // Takes over the state of another object of the same class.
    virtual void CopyFrom(const THashAlgorithm& other) = 0;

    virtual TBytes Final();
    TBytes ComputeHash(TByteView message);
};

// A kind of hash, to be made when it is needed.
using THashFactory = std::unique_ptr<THashAlgorithm> (*)();
template <class T>
std::unique_ptr<THashAlgorithm> MakeHash() {
    return std::make_unique<T>();
}

}  // namespace lumaris
