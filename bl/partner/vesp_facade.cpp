// The facade that the partner suite gets, and two of the objects that it returns.
#include <map>

#include "bl/core/product_features.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/partner/other_product_connected.h"
#include "bl/product/task_profiles.h"
#include "bl/vpn/location_id.h"
#include "bl/vpn/locations_provider.h"
#include "bl/vpn_features/product_settings.h"
#include "bl/vpn_features/window_navigator.h"
#include "ostrel/records/bl_settings.h"
#include "published_objects.h"

namespace vesp {
namespace {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;

// Derives the list of regions from the locations provider. VpnClientController also uses it, to
// check a region before connecting.
class VpnClientCapability final : public tuva::Implements<IVpnCapability> {
public:
    explicit VpnClientCapability(Link link) : link_(std::move(link)) {}

    result_t GetAvailableRegions(tuva::vector_t<tuva::string8_t>& regions) override {
        return link_->Serve([&] {
            TUVA_TRACE(link_->tracer(), 700) << "VpnClientCapability::GetAvailableRegions";
            tuva::vector_t<RegionInfo> regionsInfo;
            bool unused;
            // GetRegionsInfo calls Serve again inside this Serve, so Serve must allow nested calls
            // on one thread.
            const result_t result = TUVA_TRY(link_->tracer(), GetRegionsInfo(regionsInfo, unused));
            if (Failed(result)) return result;
            // Appends without clearing, so entries that the caller already had in the vector stay.
            for (const RegionInfo& info : regionsInfo) regions.push_back(info.region);
            return tuva::sOk;
        });
    }

    result_t Reserved2() override { return tuva::eNotImplemented; }
    result_t Reserved3() override { return tuva::eNotImplemented; }

    result_t GetRegionsInfo(tuva::vector_t<RegionInfo>& regions, bool& complete) override {
        return link_->Serve([&] {
            TUVA_TRACE(link_->tracer(), 700) << "VpnClientCapability::GetRegionsInfo";
            complete = true;
            Locations locations;
            // Only sOk passes. Another success code, such as sFalse, fails this check too.
            tuva::Check(tuva::Get<ILocationsProvider>(link_->locator())->GetLocations(locations) ==
                        tuva::sOk);
            // Several locations can belong to one region, and the map merges them: each region
            // comes out once, sorted by its id. The keys are views and own no text, so the text
            // must outlive the loop that copies it.
            std::map<std::string_view, bool> allFlagged;
            // A region starts as true and is combined with the flag of each of its locations. With
            // the flags true, true, false it ends as false and is left out below; one location
            // without the flag is enough.
            for (const Location& location : locations)
                allFlagged.try_emplace(GetRegionId(location.id), true).first->second &= location.infraFlag;
            for (const auto& [region, offered] : allFlagged)
                if (offered) regions.push_back({tuva::string8_t(region)});
        });
    }

private:
    const Link link_;
};

class UiControl final : public tuva::Implements<IVespUiControl> {
public:
    explicit UiControl(Link link) : link_(std::move(link)) {}

    result_t Navigate(std::uint32_t controlId) override {
        return link_->Serve([&] {
            InterfacePtr<IUiWindowNavigator> navigator;
            // The variant that doesn't throw is used, so a missing navigator is returned to the
            // suite as a result code.
            const result_t found =
                TUVA_TRY(link_->tracer(), tuva::GetInterfaceNoThrow(link_->locator(), navigator));
            return Failed(found) ? found
                                 : TUVA_TRY(link_->tracer(), navigator->NavigateTo(WindowOf(controlId)));
        });
    }

private:
    // Translates the suite's numbers into this product's windows. An unknown number, such as 0 or
    // 3, opens the main window instead of failing.
    static UiWindow WindowOf(std::uint32_t controlId) {
        switch (controlId) {
            case 1:
                return UiWindow::SettingsWindow;
            case 2:
                // Given by value, so the compiler won't notice if UiWindow is renumbered.
                return UiWindow{9};
            default:
                return UiWindow::MainWindow;
        }
    }

    const Link link_;
};

// Shared by the suite's event and EndQuiet. The activity's kind isn't known to either, so it is
// passed as Unknown.
result_t UpdateImportantActivity(const SuiteLink& link, UiSessionId session, bool hasActivity) {
    TUVA_TRACE(link.tracer(), 700) << "UpdateImportantActivity, uiSession = " << session
                                   << ", hasActivity = " << hasActivity;
    InterfacePtr<IUserActivities> activities;
    const result_t found = TUVA_TRY(link.tracer(), tuva::GetInterfaceNoThrow(link.locator(), activities));
    if (Failed(found)) return found;
    return TUVA_TRY(link.tracer(),
                    activities->UpdateImportantActivity(session, ActivityKind::Unknown, hasActivity));
}

// Changes the two flags in the held profile settings through a callback, and leaves the other
// fields as they were.
result_t SetDndMode(const SuiteLink& link, const DndModeSettings& mode) {
    const auto modify = [&](ost::SerializablePtr& held) {
        auto* const settings = held.As<ost::cBLSettingsBase>();
        // Must come before the assignments, which would otherwise write through a null pointer.
        tuva::Check(settings != nullptr);
        settings->useLightDnd = mode.useLightDnd != 0;
        settings->useFullDnd = mode.useFullDnd != 0;
        return tuva::sOk;
    };
    return TUVA_TRY(link.tracer(), bl::product::ModifyProfileSettings(link.locator(), "Product", modify));
}

// Returns the payload as a Record only if its descriptor has that record's id, otherwise null. The
// cast itself checks nothing, so the id comparison must come first. The descriptor must not be
// null; OnCompoundEvent makes sure of that.
template <class Record>
const Record* PayloadAs(tuva::anydescrptr_t payload) {
    return payload.descriptor->id == Record::kSerId ? static_cast<const Record*>(payload.object) : nullptr;
}

// The suite's entry point. Objects that it hands out get their own copy of the link, so they don't
// depend on the facade staying alive.
class VespFacade final : public tuva::Implements<IVespFacade, IAntiBannerQuery, IAntiTrackingQuery> {
public:
    VespFacade(Link link, IVespFacadeControl* control) : link_(std::move(link)), control_(control) {}

    result_t GetController(IVpnControl** controller) override {
        return HandOut(controller, "controller", MakeVpnClientController);
    }
    result_t GetCapabilityInfo(IVpnCapability** capabilityInfo) override {
        return HandOut(capabilityInfo, "capabilityInfo", MakeVpnClientCapability);
    }
    result_t GetUiControl(IVespUiControl** uiControl) override {
        // The template arguments are spelled out because HandOut takes the function itself, and
        // there is no call here to deduce them from.
        return HandOut(uiControl, "uiControl", tuva::Make<UiControl, const Link&>);
    }

    result_t OnEvent(SuiteEvent event) override {
        return link_->Serve([&] {
            TUVA_TRACE(tracer(), 700) << "OnEvent: eventId = " << static_cast<std::uint32_t>(event);
            // Other events are answered with sOk, so the suite doesn't see an error for an event
            // that has no handler here.
            if (event != SuiteEvent::TolkConnected) return tuva::sOk;
            InterfacePtr<IOtherProductConnectedNotification> tolkEventsSink;
            const result_t found =
                tuva::TraceFailure(tracer(), tuva::GetInterfaceNoThrow(link_->locator(), tolkEventsSink),
                                   "tuva::GetInterface(GetServiceLocator(), tolkEventsSink.Ref())");
            return Failed(found) ? found : TUVA_TRY(tracer(), tolkEventsSink->OnTolkConnected());
        });
    }

    result_t OnDisconnecting() override {
        return link_->Serve([&] {
            // MakeVespFacade accepts a null control, and this is the one method that needs it.
            if (!tuva::Expect(tracer(), control_ != nullptr, "m_facadeControl")) return;
            std::ignore = control_->NotifyDisconnecting();
        });
    }

    result_t OnCompoundEvent(SuiteEvent event, tuva::anydescrptr_t payload) override {
        return link_->Serve([&] {
            // Both pointers are checked before the trace, which already reads the descriptor.
            if (!TUVA_EXPECT(tracer(), payload.object && payload.descriptor)) return tuva::eInvalidArgument;
            TUVA_TRACE(tracer(), 700)
                << "OnCompoundEvent: eventId = " << static_cast<std::uint32_t>(event) << ", payload serId = "
                << tuva::trace::WriteHex32{static_cast<std::uint32_t>(payload.descriptor->id)};
            switch (event) {
                case SuiteEvent::UserImportantActivity: {
                    // The event number doesn't prove the payload's type. A DndModeSettings record
                    // sent with this event gives null here and is refused as an invalid argument.
                    const auto* const activity = PayloadAs<UserImportantActivityInfo>(payload);
                    if (!TUVA_EXPECT(tracer(), activity != nullptr)) return tuva::eInvalidArgument;
                    return UpdateImportantActivity(*link_, static_cast<UiSessionId>(activity->uiSession),
                                                   activity->hasActivity);
                }
                case SuiteEvent::DndModeSettings: {
                    const auto* const dndMode = PayloadAs<DndModeSettings>(payload);
                    if (!TUVA_EXPECT(tracer(), dndMode != nullptr)) return tuva::eInvalidArgument;
                    return SetDndMode(*link_, *dndMode);
                }
                default:
                    TUVA_TRACE(tracer(), 300) << "No event handler";
                    return tuva::sOk;
            }
        });
    }

    result_t IsAntiBannerEnabled() override {
        return IsEnabled("AntiBanner", &ProductSettings::antiBannerEnabled);
    }
    result_t IsAntiTrackingEnabled() override {
        return IsEnabled("AntiTracking", &ProductSettings::antiTrackingEnabled);
    }

private:
    tuva::ITracer* tracer() const { return link_->tracer(); }

    // Creates an object with the given maker and passes its reference to the caller. A null out is
    // refused; otherwise *out is cleared before Serve, so it stays null if the object isn't made.
    template <class Interface, class Make>
    result_t HandOut(Interface** out, const char* name, Make make) {
        if (!tuva::Expect(tracer(), out != nullptr, name)) return tuva::eInvalidArgument;
        *out = nullptr;
        return link_->Serve([&] {
            // Detach gives up the pointer's reference without releasing it, so the caller must
            // release the object. If the maker throws, the assignment doesn't happen.
            return tuva::Guarded(
                tracer(), [&] { *out = make(link_).Detach(); }, "Exception during object construction: ");
        });
    }

    // Answers sOk for on and sFalse for off, so callers must tell these two apart and not just
    // test for success. A setting that is on still gives sFalse if the product lacks the feature.
    // A failure to read the settings is returned as it is.
    result_t IsEnabled(std::string_view feature, bool ProductSettings::* flag) {
        return link_->Serve([&] {
            if (!IsProductFeatureEnabled(link_->locator(), feature)) return tuva::sFalse;
            ProductSettings settings;
            const result_t read = TUVA_TRY(tracer(), GetSettings(link_->locator(), settings));
            if (Failed(read)) return read;
            return settings.*flag ? tuva::sOk : tuva::sFalse;
        });
    }

    const Link link_;
    const InterfacePtr<IVespFacadeControl> control_;
};

}  // namespace

// Reports that no session has important activity, then writes both flags as true. The first result
// is dropped so that its failure doesn't keep the settings from being written; the caller learns
// only the second.
result_t EndQuiet(const SuiteLink& link) {
    std::ignore = UpdateImportantActivity(link, UiSessionId::Any, false);
    return SetDndMode(link, {.useLightDnd = true, .useFullDnd = true});
}

// The control may be null: only OnDisconnecting uses it, and it checks first.
InterfacePtr<IVespFacade> MakeVespFacade(Link link, IVespFacadeControl* control) {
    return tuva::Make<VespFacade>(std::move(link), control);
}

InterfacePtr<IVpnCapability> MakeVpnClientCapability(Link link) {
    return tuva::Make<VpnClientCapability>(std::move(link));
}

}  // namespace vesp
