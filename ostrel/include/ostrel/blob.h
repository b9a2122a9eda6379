// Converts records to bytes and back, for clients in other processes and for stored registries, which rely on
// the format.
#pragma once

#include <span>

#include "ostrel/record.h"
#include "tuva/vector.h"

namespace ost {

using Blob = tuva::vector_t<std::uint8_t>;  // empty if there is no record

// Default limit for the nesting depth of records.
inline constexpr int kBlobLevels = 32;

// Both functions leave their target unchanged on failure.
error_t Serialize(const Serializable& record, Blob& blob, int levels = kBlobLevels);
// If `record` holds a record of the same type, updates it. Otherwise a new record replaces it.
error_t Deserialize(SerializablePtr& record, std::span<const std::uint8_t> bytes, int levels = kBlobLevels);

// The same for parameters of calls, but failures are only traced.
void PutToBlob(const Serializable& record, Blob& blob);
void GetFromBlob(std::span<const std::uint8_t> bytes, SerializablePtr& record);

// Holds a client's parameter during a call. At the end, an in-out parameter is written back, unless the blob
// contained no record.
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
