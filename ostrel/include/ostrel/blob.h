// Records as bytes, for clients in other processes.
#pragma once

#include <span>

#include "ostrel/record.h"
#include "tuva/vector.h"

namespace ost {

using Blob = tuva::vector_t<std::uint8_t>;  // empty: no record

// How deep records may lie in each other, unless the caller allows more.
inline constexpr int kBlobLevels = 32;

// A failure leaves the target as it was.
error_t Serialize(const Serializable& record, Blob& blob, int levels = kBlobLevels);
// The record that is held takes the new values when it is of the same type; else a new one replaces it.
error_t Deserialize(SerializablePtr& record, std::span<const std::uint8_t> bytes, int levels = kBlobLevels);

// The same for parameters of calls: failures are only traced.
void PutToBlob(const Serializable& record, Blob& blob);
void GetFromBlob(std::span<const std::uint8_t> bytes, SerializablePtr& record);

// A parameter of a client while the call runs. What an in-out parameter holds at the end goes back into the
// blob.
class BlobObjectHolder {
public:
    static BlobObjectHolder In(const Blob& blob) { return BlobObjectHolder(blob, nullptr); }
    static BlobObjectHolder InOut(Blob& blob) { return BlobObjectHolder(blob, &blob); }
    BlobObjectHolder(const BlobObjectHolder&) = delete;
    BlobObjectHolder& operator=(const BlobObjectHolder&) = delete;
    ~BlobObjectHolder() {
        if (target_ && record_) PutToBlob(*record_, *target_);
    }

    SerializablePtr& record() { return record_; }

private:
    BlobObjectHolder(const Blob& blob, Blob* target) : target_(blob.empty() ? nullptr : target) {
        if (!blob.empty()) GetFromBlob(blob, record_);
    }

    SerializablePtr record_;
    Blob* target_;
};

}  // namespace ost
