// Renames the product's shortcuts: their files, and what the installer's list calls them.
//
// A file has its new name before the list can. One that is in use is copied, and the old one goes when it
// can. A journal on the disk tells what is under way, so that no kill and no failure leaves two entries.
#pragma once

#include "bl/core/logic_base.h"
#include "bl/core/persistent_param.h"
#include "bl/product/product_locale.h"
#include "tuva/host/storage.h"

namespace bl::product {

// Everything throws when the list, the journal or the disk can't be read or written.
class ShortcutRenamer {
public:
    // The journal is stored among the logic's values.
    ShortcutRenamer(const product_platform::LogicBase& logic, std::string_view section);

    static std::u16string_view NameOf(std::u16string_view path);  // without folder and extension

    // Finishes what was cut short. Before the first of several renamings.
    void Settle();
    // What the installer's list calls a shortcut; empty when it doesn't know it.
    tuva::string16_t GetName(std::string_view nameKey);
    // False when the file can't get its new name now.
    bool Rename(const tuva::string16_t& path, const ShortcutInfo& info);
    // After the last of them. False when an old file stays for now.
    bool RemoveReplaced();

private:
    struct Journal {
        tuva::string8_t nameKey;  // of the one that is under way
        tuva::string16_t from, to;
        tuva::vector_t<tuva::string16_t> replaced;  // old files, of which there are copies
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
