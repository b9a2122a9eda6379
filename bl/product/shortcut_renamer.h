// Renames the product's shortcuts: the files, and their names in the installer's list.
//
// The file is renamed before its entry in the list. A file in use is copied, and the old one is deleted when
// possible. A journal in the registry records the current step, so that neither crashes nor failures leave
// two shortcuts.
#pragma once

#include "bl/core/logic_base.h"
#include "bl/core/persistent_param.h"
#include "bl/product/product_locale.h"
#include "tuva/host/storage.h"

namespace bl::product {

// Functions may throw if the list, the journal, or a file can't be read or changed.
class ShortcutRenamer {
public:
    // Stores the journal with the logic's values.
    ShortcutRenamer(const product_platform::LogicBase& logic, std::string_view section);

    static std::u16string_view NameOf(std::u16string_view path);  // without folder and extension

    // Completes or reverts an interrupted renaming. Call this first.
    void Settle();
    // Returns a shortcut's name in the installer's list, or an empty text.
    tuva::string16_t GetName(std::string_view nameKey);
    // Returns false if the file can't be renamed now.
    bool Rename(const tuva::string16_t& path, const ShortcutInfo& info);
    // Deletes files that were replaced by copies, now or at the next reboot. Call this last. Returns false if
    // neither is possible for one of them.
    bool RemoveReplaced();

private:
    struct Journal {
        tuva::string8_t nameKey;  // of the shortcut being renamed
        tuva::string16_t from, to;
        tuva::vector_t<tuva::string16_t> replaced;  // old files that have been copied
        TUVA_RECORD(Journal, 0x07D82483, nameKey, from, to, replaced)
    };

    tuva::IStorage& List();
    void SetName(std::string_view nameKey, std::u16string_view name);
    bool Move(const tuva::string16_t& path, const tuva::string16_t& newPath);
    void EndMove();

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    tuva::InterfacePtr<tuva::IStorage> list_;
    product_platform::PersistentParam<Journal> journal_;
};

}  // namespace bl::product
