// One update on the disk: its downloaded files, and the product's own ones that it replaces.
//
//   %DataFolder%\UpdatableUi\ID\data.zip     the archive that was downloaded last
//                               index.json
//                               extracted\   the new files, by their names below the product's folder
//                               rollback\    copies of those that they replace; there when all are made
//
// The product's folder has all old files or all new ones. Where a step fails, the old ones come back; where
// that fails too, or the process ends in between, RestoreReplaced or the next start of the system brings them
// back.
#pragma once

#include <vector>

#include "bl/updatable_ui/modules_update_locker.h"
#include "tuva/service_locator.h"
#include "tuva/trace.h"
#include "update_index.h"

namespace bl::updatable_ui {

enum class UiUpdateApplyResult : std::uint32_t {
    Applied = 0,
    NotApplied = 1,  // nothing was touched
    RestoredFromRollback = 2,
    RestoreScheduledOnReboot = 3,
};

enum class UiUpdateRollbackResult : std::uint32_t {
    RolledBack = 0,
    ScheduledOnReboot = 1,
    IndexUnreadable = 2,  // and there are no copies either
};

using FileNames = std::vector<tuva::string16_t>;

class UiUpdateStorage {
public:
    // Throws for an id that is no plain name: it would lead to another folder.
    UiUpdateStorage(tuva::IServiceLocator& locator, tuva::ITracer* tracer, std::u16string_view contentId);
    static bool IsContentId(std::u16string_view contentId);

    void Create();  // empty; throws
    void RemoveAll();

    tuva::string16_t dataFile() const { return In(u"data.zip"); }
    tuva::string16_t indexFile() const { return In(u"index.json"); }
    tuva::string16_t extractedFolder() const { return In(u"extracted"); }

    // Only an index that the offer vouches for is looked into. 0x8000005A: it is another one; 0x8000005B: the
    // update was built for another product.
    tuva::result_t ReadIndex(std::string_view checksum, UpdateIndex& index) const;
    bool HasData(std::string_view checksum) const;  // whether the downloaded archive is the right one
    // 0x80010102: a file is missing; 0x8000005A: one is different.
    tuva::result_t VerifyFiles(std::u16string_view folder, const tuva::vector_t<EntryFileInfo>& files) const;
    // Checks extracted files. 0x8000005A: one isn't signed by the vendor, but is a program or library, or
    // would replace one or a file that decides what the product trusts.
    tuva::result_t VerifyPrograms(const tuva::vector_t<EntryFileInfo>& files) const;

    // Waits until nobody else replaces files of the product, and keeps others away until this object goes.
    // The rest needs that.
    tuva::result_t LockProduct(product_platform::IProductModulesUpdateLocker& locker);
    UiUpdateApplyResult Apply(const FileNames& names);
    UiUpdateRollbackResult Rollback();
    // For an Apply or a restore of which the end isn't known. False: it is scheduled for the next reboot.
    bool RestoreReplaced();

private:
    tuva::string16_t In(std::u16string_view name) const;
    tuva::string16_t InProduct(std::u16string_view name) const;

    tuva::string8_t GetFileSha256Hex(std::u16string_view path) const;  // empty when it can't be read
    tuva::result_t ParseIndex(UpdateIndex& index) const;
    bool PrepareRollback(const FileNames& names);
    tuva::result_t ListRollbackFiles(FileNames& names) const;
    bool Restore(const FileNames& names);

    // Whether a file of the product has to be there to be replaced.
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
