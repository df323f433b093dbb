// Receives long values, one piece after the other, while a call runs.
#pragma once

#include <exception>

#include "memdata/Blob.h"

namespace lumaris {

// Offers room for the next piece; the caller fills it and writes its length to where it was
// told. The piece joins the blob with the next offer, or with Finish. A value whose last piece is
// in keeps no more memory than it needs.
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
            if (value_ != &blob) EndValue();
            *buffer = blob.Reserve(pieceSize).data();
            value_ = blob_ = &blob;
            length_ = pieceSize;
        } catch (...) { failure_ = std::current_exception(); }
    }
    void Finish() {
        if (!failure_) Append();
        EndValue();
        if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
    }

private:
    void Append() {
        const uint32_t length = std::exchange(length_, 0);
        if (TBlob* blob = std::exchange(blob_, nullptr)) blob->Append(length);
    }

    void EndValue() {
        if (TBlob* blob = std::exchange(value_, nullptr)) blob->GiveBackRoom();
    }

    TBlob* value_ = nullptr;  // the last one that got a piece
    TBlob* blob_ = nullptr;   // while its piece is being filled
    uint32_t length_ = 0;
    std::exception_ptr failure_;
};

}  // namespace lumaris
