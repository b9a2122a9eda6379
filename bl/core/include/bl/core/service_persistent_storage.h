// Records that a service object keeps in the host's storage, each under a key of its own. Nothing is cached.
// Failed writes throw.
#pragma once

#include <optional>
#include <vector>

#include "bl/core/serialization.h"

namespace product_platform {

// Its owner calls it under a lock.
class BlServicePersistentStorage {
public:
    BlServicePersistentStorage(tuva::IServiceLocator& locator, std::string_view store);

    // Throws for a record that can't be understood.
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
    // False when there is no such record. A key that is kept stays among the keys.
    bool Remove(std::string_view key, Key fate);
    std::vector<tuva::string8_t> GetKeys() const;  // the latest first

    // 0, 1 and so on, over restarts too; 0 again after 0x7FFFFFFF.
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
