// Receives long values, one piece after the other, while a call runs.
#pragma once

#include <exception>

#include "memdata/Blob.h"

namespace lumaris {

// Offers room for the next piece; the caller fills it and writes its length to where it was
// told. The piece joins the blob with the next offer, or with Finish.
//
// No exception may pass through the call: without memory there is no room for any further
// piece, and Finish raises what went wrong.
class TPieceReader {
public:
    // `target` gives the blob that the piece belongs to.
    template <class TTarget>
    void Offer(TTarget target, void** buffer, uint32_t** length) noexcept {
        *buffer = nullptr;
        *length = &length_;
        try {
            constexpr size_t pieceSize = 65536;
            Append();
            if (failure_) return;
            TBlob& blob = target();
            *buffer = blob.Reserve(pieceSize).data();
            blob_ = &blob;
            length_ = pieceSize;
        } catch (...) { failure_ = std::current_exception(); }
    }
    void Finish() {
        if (!failure_) Append();
        if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
    }

private:
    void Append() {
        const uint32_t length = std::exchange(length_, 0);
        if (TBlob* blob = std::exchange(blob_, nullptr)) blob->Append(length);
    }

    TBlob* blob_ = nullptr;
    uint32_t length_ = 0;
    std::exception_ptr failure_;
};

}  // namespace lumaris
