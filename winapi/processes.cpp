#include "winapi/machine/processes.h"

#include <cstdlib>

#include "kernel.h"

namespace winapi {

std::shared_ptr<ProcessStore> MakeProcessStore(Clock& clock) {
    auto store = std::make_shared<ProcessStore>();
    auto system = std::make_shared<Token>();
    system->user = kLocalSystem;
    system->privileges = {
        Privilege::LockMemory,      Privilege::IncreaseQuota, Privilege::ProfileSingleProcess,
        Privilege::CreatePermanent, Privilege::Debug,         Privilege::ChangeNotify};
    system->groups = {{kAdministrators, 0x0E}, {kEveryone}, {"S-1-5-11"}};

    auto service = std::make_shared<Process>();
    service->id = 1000;
    service->path = u"C:\\Program Files\\Product\\service.exe";
    service->commandLine = u"\"C:\\Program Files\\Product\\service.exe\"";
    service->token = std::move(system);
    service->created = clock.Now();
    service->environment = {{u"SystemDrive", u"C:"},
                            {u"SystemRoot", u"C:\\Windows"},
                            {u"windir", u"C:\\Windows"},
                            {u"ProgramFiles", u"C:\\Program Files"},
                            {u"ProgramFiles(x86)", u"C:\\Program Files (x86)"},
                            {u"ProgramData", u"C:\\ProgramData"},
                            {u"PATH", u"C:\\Windows\\System32;C:\\Windows"},
                            {u"TEMP", u"C:\\Windows\\Temp"}};
    store->service = std::move(service);
    return store;
}

void EndServiceProcess(DWORD exitCode) {
    ProcessStore& processes = Parts().processes.store();
    std::function<void(DWORD)> handler;
    {
        std::scoped_lock lock(processes.mutex);
        handler = processes.onServiceEnd;
    }
    if (!handler) std::_Exit(static_cast<int>(exitCode));
    {
        std::scoped_lock lock(Parts().scheduler.mutex());
        processes.service->exitCode = exitCode;
        Parts().scheduler.WakeAll();
    }
    handler(exitCode);
    throw ProcessEnded{};
}

Processes::Processes(std::shared_ptr<ProcessStore> store) : store_(std::move(store)) {}

std::u16string Processes::ServicePath() const {
    return store_->service->path;
}

void Processes::OnException(std::function<void(const RaisedException&)> handler) {
    std::scoped_lock lock(store_->mutex);
    store_->onException = std::move(handler);
}

void Processes::OnServiceEnd(std::function<void(DWORD)> handler) {
    std::scoped_lock lock(store_->mutex);
    store_->onServiceEnd = std::move(handler);
}

}  // namespace winapi
