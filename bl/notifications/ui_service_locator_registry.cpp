/*
 * Keeps a service locator per user interface and lists those that offer a requested interface,
 * with the active Windows session first. Locators come in through Register and leave through
 * Unregister or when their user interface disconnects; both ways end in Remove. generalLock_
 * guards the list, and calls that may reach other processes are kept outside it by working on
 * copies or moved-out entries.
 */
#include <algorithm>

#include "bl/core/logic.h"
#include "bl/notifications/ui_sessions.h"
#include "tuva/windows/sessions.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

using Locators = tuva::vector_t<UiServiceLocator>;

class UiServiceLocatorRegistry final
    : public Logic<UiServiceLocatorRegistry, ManagedByHost, Serves<IUiServiceLocatorProvider>,
                   Follows<IUiSessionEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x734FFA2C};
    static constexpr char kName[] = "UiServiceLocatorRegistry";

    using Logic::Logic;

    result_t Register(UiSessionId ui, tuva::IServiceLocator* locator) override {
        if (!locator) return tuva::eInvalidArgument;
        return Guarded([&] {
            // Replaces an earlier locator of the same user interface. Remove takes the lock
            // itself, so it is called before locking here.
            Remove(ui);
            std::scoped_lock lock(generalLock_);
            locators_.push_back({ui, tuva::InterfacePtr(locator)});
        });
    }
    result_t Unregister(UiSessionId ui) override { return Remove(ui) ? tuva::sOk : tuva::eNotFound; }

    result_t GetLocators(tuva::InterfaceId iid, std::uint32_t serviceKey, Locators& locators) override {
        return Guarded([&] {
            // Emptied first, so a caller gets no old entries when nothing is found.
            locators.clear();
            Locators all = [&] {
                std::scoped_lock lock(generalLock_);
                return locators_;
            }();
            // Nothing is registered at all, as opposed to eInterfaceNotSupported below, where no
            // registered locator offers the interface.
            if (all.empty()) return tuva::eNotFound;
            // Calls other processes, so not under the lock.
            std::erase_if(all, [&](const UiServiceLocator& ui) {
                tuva::InterfacePtr<tuva::IObject> offered;
                return Failed(ui.locator->GetInterface(iid, serviceKey, offered.PutVoid()));
            });
            // Stable, so locators keep their order of registration within the active and the
            // inactive group.
            std::ranges::stable_partition(all, [](const UiServiceLocator& ui) {
                return tuva::windows::IsSessionActive(WindowsSessionOf(ui.ui));
            });
            locators = std::move(all);
            return locators.empty() ? tuva::eInterfaceNotSupported : tuva::sOk;
        });
    }

    result_t OnUiConnected(const UiSessionInfo&) override { return tuva::sOk; }
    result_t OnUiDisconnected(const UiSessionInfo& ui) override {
        Remove(ui.guiId);
        return tuva::sOk;
    }

private:
    bool Remove(UiSessionId ui) {
        UiServiceLocator removed;  // releasing it may call another process
        std::scoped_lock lock(generalLock_);
        const auto found = std::ranges::find(locators_, ui, &UiServiceLocator::ui);
        if (found == locators_.end()) return false;
        // Moved out before erasing, so the locator lives on in removed until the lock is gone.
        removed = std::move(*found);
        locators_.erase(found);
        return true;
    }

    Locators locators_;
};

}  // namespace

extern const LogicRegistryRecord kUiServiceLocatorRegistry =
    LogicRegistryRecord::Of<UiServiceLocatorRegistry>();

}  // namespace bl::notifications
