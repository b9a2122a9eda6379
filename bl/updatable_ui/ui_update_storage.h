// Manages the files of one update: the downloaded ones, and those of the product that it replaces.
//
//   %DataFolder%\UpdatableUi\ID\data.zip     the archive that was downloaded last
//                               index.json
//                               extracted\   the new files, by their names relative to the product's folder
//                               rollback\    copies of the replaced files; appears when all are complete
//
// In the end, the product's folder contains either all old files or all new ones. If a step fails, the old
// files are restored. If that fails too, or the process ends meanwhile, RestoreReplaced or the next system
// start restores them.
#pragma once

#include <vector>

#include "bl/updatable_ui/modules_update_locker.h"
#include "tuva/service_locator.h"
#include "tuva/trace.h"
#include "update_index.h"

namespace bl::updatable_ui {

enum class UiUpdateApplyResult : std::uint32_t {
    Applied = 0,
    NotApplied = 1,  // nothing was changed
    RestoredFromRollback = 2,
    RestoreScheduledOnReboot = 3,
};

enum class UiUpdateRollbackResult : std::uint32_t {
    RolledBack = 0,
    ScheduledOnReboot = 1,
    IndexUnreadable = 2,  // and there are no copies to restore
};

using FileNames = std::vector<tuva::string16_t>;

class UiUpdateStorage {
public:
    // Throws if the ID isn't a plain name, because it could lead to another folder.
    UiUpdateStorage(tuva::IServiceLocator& locator, tuva::ITracer* tracer, std::u16string_view contentId);
    static bool IsContentId(std::u16string_view contentId);

    void Create();  // creates an empty folder; throws on failure
    void RemoveAll();

    tuva::string16_t dataFile() const { return In(u"data.zip"); }
    tuva::string16_t indexFile() const { return In(u"index.json"); }
    tuva::string16_t extractedFolder() const { return In(u"extracted"); }

    // Checks the index before parsing it. Returns 0x8000005A if the checksum doesn't match, and 0x8000005B if
    // the update was built for other files of the product.
    tuva::result_t ReadIndex(std::string_view checksum, UpdateIndex& index) const;
    bool HasData(std::string_view checksum) const;  // whether the downloaded archive matches
    // Returns 0x80010102 if a file is missing or unreadable, and 0x8000005A if one is different.
    tuva::result_t VerifyFiles(std::u16string_view folder, const tuva::vector_t<EntryFileInfo>& files) const;
    // Returns 0x8000005A if an extracted file isn't signed by the vendor, but is a program or library,
    // replaces one, or controls what the product trusts.
    tuva::result_t VerifyPrograms(const tuva::vector_t<EntryFileInfo>& files) const;

    // Waits for the product's lock, and holds it until this object is destroyed. The functions below need it.
    tuva::result_t LockProduct(product_platform::IProductModulesUpdateLocker& locker);
    UiUpdateApplyResult Apply(const FileNames& names);
    UiUpdateRollbackResult Rollback();
    // Restores the old files after an interrupted Apply or restore. Returns false if that has to wait for the
    // next system start.
    bool RestoreReplaced();

private:
    tuva::string16_t In(std::u16string_view name) const;
    tuva::string16_t InProduct(std::u16string_view name) const;

    tuva::string8_t GetFileSha256Hex(std::u16string_view path) const;  // empty if the file can't be read
    tuva::result_t ParseIndex(UpdateIndex& index) const;
    bool PrepareRollback(const FileNames& names);
    tuva::result_t ListRollbackFiles(FileNames& names) const;
    bool Restore(const FileNames& names);

    // Whether replacing a file fails if the product doesn't have it.
    enum class Missing { Fails, IsFine };
    bool Replace(const FileNames& names, std::u16string_view source, std::u16string_view suffix,
                 Missing missing);
    bool Replace(const tuva::string16_t& target, const tuva::string16_t& with, const tuva::string16_t& aside,
                 Missing missing);

    tuva::ITracer* tracer() const { return tracer_.get(); }

    tuva::IServiceLocator& locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::string16_t contentId_;
    const tuva::string16_t root_, product_;
    tuva::InterfacePtr<product_platform::IProductModulesUpdateLock> lock_;
};

}  // namespace bl::updatable_ui
