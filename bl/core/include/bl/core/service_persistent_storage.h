// Stores records of a service object in the host's storage, each under its own key. Caches nothing. Failed
// writes throw.
#pragma once

#include <optional>
#include <vector>

#include "bl/core/serialization.h"

namespace product_platform {

// Not thread-safe: the owner must hold a lock.
class BlServicePersistentStorage {
public:
    BlServicePersistentStorage(tuva::IServiceLocator& locator, std::string_view store);

    // Throws if the record can't be deserialized.
    template <tuva::Serializable T>
    std::optional<T> Load(std::string_view key) const {
        tuva::vector_t<std::uint8_t> bytes;
        if (!LoadBytes(key, bytes)) return std::nullopt;
        T record;
        Deserialize(bytes, &record, tuva::DescriptorOf<T>());
        return record;
    }
    template <tuva::Serializable T>
    void Save(std::string_view key, const T& record) {
        tuva::vector_t<std::uint8_t> bytes;
        const tuva::result_t result = serializer_.Serialize(record, bytes, &tuva::DescriptorOf<T>());
        if (tuva::Failed(result)) throw tuva::SystemException(result, u"Can not serialize!");
        SaveBytes(key, bytes);
    }

    enum class Key { Keep, Forget };
    // Returns false if there is no such record. With Key::Keep, GetKeys still returns the key.
    bool Remove(std::string_view key, Key fate);
    std::vector<tuva::string8_t> GetKeys() const;  // newest first

    // Returns 0, 1 and so on, and continues after restarts. Starts again at 0 after 0x7FFFFFFF.
    std::uint32_t NextSequence();

private:
    bool LoadBytes(std::string_view key, tuva::vector_t<std::uint8_t>& bytes) const;
    void SaveBytes(std::string_view key, const tuva::vector_t<std::uint8_t>& bytes);
    void Deserialize(const tuva::vector_t<std::uint8_t>& bytes, void* record,
                     const tuva::SerObjDescriptor& descriptor) const;

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const BinarySerializer serializer_;
    const tuva::InterfacePtr<tuva::IStorage> records_;
};

}  // namespace product_platform
