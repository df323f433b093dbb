// Receives long values, one piece after the other, while a call runs.
#pragma once

#include "memdata/Blob.h"

namespace lumaris {

// Offers room for the next piece; the caller fills it and writes its length to where it was
// told. The piece joins the blob with the next offer, or with Finish.
class TPieceReader {
public:
    void Offer(TBlob& blob, void** buffer, uint32_t** length) {
        Finish();
        constexpr size_t pieceSize = 65536;
        blob_ = &blob;
        length_ = pieceSize;
        *buffer = blob.Reserve(pieceSize).data();
        *length = &length_;
    }
    void Finish() {
        if (blob_) blob_->Append(length_);
        blob_ = nullptr;
    }

private:
    TBlob* blob_ = nullptr;
    uint32_t length_ = 0;
};

}  // namespace lumaris
