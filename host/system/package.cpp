// Services for the system's state, files, and reports. Also installs the tunnel driver.
#include "host/process/package.h"

#include "host/console/console.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "host/process/settings.h"
#include "host/system/report_file.h"
#include "host/system/system_state.h"
#include "host/system/tunnel_driver.h"
#include "tuva/host/file_factory.h"
#include "tuva/windows/file.h"
#include "winapi/files.h"
#include "winapi/machine/services.h"

namespace host::system {
namespace {

using tuva::result_t;

struct FileFactory final : tuva::Implements<tuva::IFileFactory> {
    result_t OpenFile(std::u16string_view path, std::uint32_t access, std::uint32_t sharing,
                      std::uint32_t disposition, std::uint32_t attributes,
                      tuva::InterfacePtr<tuva::IIO>& file) override {
        file.reset();
        if (access & ~(kRead | kWrite)) return tuva::eInvalidArgument;
        const winapi::DWORD rights =
            (access & kRead ? winapi::GENERIC_READ : 0) | (access & kWrite ? winapi::GENERIC_WRITE : 0);
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            tuva::windows::Handle handle(winapi::CreateFileW(tuva::string16_t(path).c_str(), rights, sharing,
                                                             nullptr, disposition, attributes, {}));
            if (!handle) return tuva::windows::ResultCodeFromLastError();
            file = tuva::Make<tuva::filesystem::File>(std::move(handle));
            return tuva::sOk;
        });
    }
};

// Flushes the reports when the product requests it with a message of the older framework.
class ReportFlusher {
public:
    explicit ReportFlusher(Host& host) {
        ost::Root& root = host.framework->root();
        Require(Succeeded(
                    root.RegisterClass({kClass, &ost::CreateImplementation<Receiver, kClass.interfaceId>})) &&
                    Succeeded(root.CreateObject(kClass, receiver_)),
                "the receiver of the reports can't be created");
        static_cast<Receiver*>(receiver_->Implementation())->reports = &host.Get<ReportFile>();
        Require(Succeeded(receiver_->CompleteCreation()) &&
                    Succeeded(root.Subscribe(ost::MessageClass::Reports, /*decides=*/false, *receiver_)),
                "the receiver of the reports can't subscribe");
    }

private:
    // A separate class, because the standard receivers are in the module, which isn't loaded yet.
    static constexpr ost::ObjectClass kClass{ost::kReceiverClass.interfaceId, 1};

    struct Receiver final : ost::ObjectBase {
        using ObjectBase::ObjectBase;
        ost::error_t OnMessage(const ost::Message& message) override {
            if (message.id == ost::kFlushReports)
                std::ignore = TUVA_TRY(tuva::ModuleTracer(), reports->Flush());
            return ost::sOk;
        }
        ReportFile* reports = nullptr;
    };

    ost::ObjectPtr receiver_;
};

void Install() {
    winapi::Services& services = winapi::Machine::Current().services();
    services.Add({.name = kTunnelDriver});
    services.AddNetworkComponent(kTunnelComponent);
}

void Serve(Host& host) {
    host.Serve<SystemState>();
    host.Serve<ReportFile>();
    host.Get<ReportFlusher>();
    host.locator->Add<tuva::IFileFactory>(tuva::Make<FileFactory>(), tuva::IFileFactory::kKey);
}

constexpr Option kOptions[] = {
    {"OsSupportFlags", "NUMBER", "Set whether the host supports this Windows; 0: unsupported",
     [](Host& host, std::string_view value) {
         host.Get<SystemState>().osSupportFlags = OptionNumber(value);
     }},
};

std::string DescribeStartType(Console&) {
    const bool automatic =
        winapi::Machine::Current().services().StartTypeOf(kServiceName) == winapi::SERVICE_AUTO_START;
    return automatic ? "starts with Windows" : "starts on demand";
}

constexpr StatusLine kStatus[] = {{"Service", DescribeStartType}};

}  // namespace

extern const Package kPackage{
    .install = Install,
    .serve = Serve,
    .options = kOptions,
    .status = kStatus,
};

}  // namespace host::system
