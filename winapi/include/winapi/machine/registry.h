/*
 * Reads and changes the registry by path, without opening key handles. Each `Registry` holds only
 * a shared pointer to its `RegistryStore`, so copies of it work on the same data. Values pass
 * through as a type with raw bytes, or through the shorter calls for text and numbers.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "winapi/machine/security.h"
#include "winapi/registry.h"

namespace winapi {

struct RegistryStore;

struct RegistryValue {
    DWORD type = REG_NONE;
    // Raw data that may contain zero bytes, so go by its size.
    std::string bytes;
};

// Direct access for tests and the host. Paths begin with HKLM, HKU or HKCU.
class Registry {
public:
    explicit Registry(std::shared_ptr<RegistryStore> store);

    void Create(std::u16string_view path);
    void Delete(std::u16string_view path);  // including its subkeys
    bool Exists(std::u16string_view path) const;
    std::vector<std::u16string> Children(std::u16string_view path) const;

    void SetText(std::u16string_view path, std::u16string_view name, std::u16string_view text);
    void SetNumber(std::u16string_view path, std::u16string_view name, DWORD number);
    void Set(std::u16string_view path, std::u16string_view name, const RegistryValue& value);
    std::optional<RegistryValue> Get(std::u16string_view path, std::u16string_view name) const;
    std::optional<std::u16string> GetText(std::u16string_view path, std::u16string_view name) const;
    std::optional<DWORD> GetNumber(std::u16string_view path, std::u16string_view name) const;
    std::vector<std::u16string> ValueNames(std::u16string_view path) const;

    // The reference doesn't keep the store alive; some owner of the shared pointer must outlive
    // it.
    RegistryStore& store() { return *store_; }

private:
    std::shared_ptr<RegistryStore> store_;
};

}  // namespace winapi
