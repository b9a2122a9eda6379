// Shows or reports the result of an automatic registration.
#include "bl/core/logic.h"
#include "bl/portal/automatic_registration.h"
#include "bl/portal/registration.h"
#include "tuva/host/event_reports.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tuva::result_t;

// Used both to show the notification and to remove it. If the two differed,
// RemoveAutoRegisterNotification would not find its toast.
constexpr char kAutoRegisterTag[] = "TolkAutoRegisterToastTag";
constexpr std::uint32_t kConnectedEventId = 2401;
constexpr std::uint32_t kConnectedEventKind = 4;

// Results go one of two ways: as a toast through the balloon queue, or as an event report through
// the host's writer. Report mode switches only the message about a successful registration; a
// connection failure goes to the queue in both modes.
class TolkAutomaticRegistrationNotifications final
    : public Logic<TolkAutomaticRegistrationNotifications, Requires<IBalloonQueue>,
                   Publishes<ITolkAutomaticRegistrationNotifications,
                             ITolkAutomaticRegistrationNotificationsSettings>> {
public:
    static constexpr tuva::ClassId kClassId = kTolkAutomaticRegistrationNotificationsClass;
    static constexpr char kName[] = "TolkAutomaticRegistrationNotifications";

    explicit TolkAutomaticRegistrationNotifications(Context context) : Logic(std::move(context)) {
        TUVA_TRACE(tracer(), 700) << "TolkAutomaticRegistrationNotificationsLogic";
    }

    result_t ShowConnectionFailureNotification(result_t error) override {
        return Guarded([&] {
            // The display mode set by SetToastDisplayMode applies to this toast only. The one for
            // a successful registration leaves it at the default of `ToastInfo`.
            return Push(TolkConnectionFailure{error},
                        {.tag = "TolkConnectionFailureToastTag", .displayMode = displayMode_});
        });
    }

    result_t ShowAutoRegisterNotification(std::u16string_view login) override {
        return Guarded([&] {
            return reportMode_ ? WriteReport(login)
                               : Push(TolkAutoRegistered{tuva::string16_t(login)}, {.tag = kAutoRegisterTag});
        });
    }

    result_t RemoveAutoRegisterNotification() override {
        return Guarded([&] { return Get<IBalloonQueue>().RemoveByToastTag(kAutoRegisterTag); });
    }

    // Affects notifications pushed from now on, since the mode is copied into each toast. This
    // setter and the next take no lock, which is why the fields are atomic.
    result_t SetToastDisplayMode(BalloonDisplayMode mode) override {
        displayMode_ = mode;
        return tuva::sOk;
    }
    result_t SetReportMode(bool report) override {
        reportMode_ = report;
        return tuva::sOk;
    }

private:
    // Works for record types that define `kNotificationId`, which ties the content to its
    // notification.
    template <class Record>
    result_t Push(const Record& record, const ToastInfo& toast) {
        return Get<IBalloonQueue>().Push(Record::kNotificationId, tuva::any_struct_t(record), 0, toast);
    }

    result_t WriteReport(std::u16string_view login) const {
        if (!reports_) {
            TUVA_TRACE(tracer(), 300) << "There is no report writer";
            return tuva::eNotFound;
        }
        const tuva::LoginReport report{
            {.eventId = kConnectedEventId, .kind = kConnectedEventKind, .time = tuva::DateTime::Now()},
            tuva::string16_t(login)};
        TUVA_TRACE(tracer(), 700) << "DWEL Connection using other product. WriteReport. login:" << login;
        // Passes the address of a local variable together with its type descriptor, so the report
        // is valid only during this call.
        return reports_->WriteReport({&report, &tuva::DescriptorOf<tuva::LoginReport>()});
    }

    std::atomic<BalloonDisplayMode> displayMode_ = BalloonDisplayMode::Show;
    std::atomic<bool> reportMode_ = false;
    // Looked up once, at construction, and may be null. WriteReport then returns a "not found"
    // error instead of falling back to a toast.
    const tuva::InterfacePtr<tuva::IEventReportWriter> reports_ =
        tuva::TryGet<tuva::IEventReportWriter>(*context().locator);
};

}  // namespace

extern const LogicRegistryRecord kTolkAutomaticRegistrationNotifications =
    LogicRegistryRecord::Of<TolkAutomaticRegistrationNotifications>();

}  // namespace bl::portal
