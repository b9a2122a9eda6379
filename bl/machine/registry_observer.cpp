#include "registry_observer.h"

#include "tuva/exception.h"
#include "tuva/text.h"

namespace registry_monitor {
namespace {

using tuva::result_t;

constexpr std::string_view kNoPath =
    "registry_monitor::detail::key_observer::NonExistentKeyObserver::ConstructRegKey"
    " Can`t find existing registry path for ";

struct Root {
    std::string_view name;
    winapi::HKEY key;
};
constexpr Root kRoots[] = {
    {"HKEY_LOCAL_MACHINE", winapi::HKEY_LOCAL_MACHINE},
    {"HKLM", winapi::HKEY_LOCAL_MACHINE},
    {"HKEY_CURRENT_USER", winapi::HKEY_CURRENT_USER},
    {"HKCU", winapi::HKEY_CURRENT_USER},
    {"HKEY_USERS", winapi::HKEY_USERS},
    {"HKU", winapi::HKEY_USERS},
    {"HKEY_CLASSES_ROOT", winapi::HKEY_CLASSES_ROOT},
    {"HKCR", winapi::HKEY_CLASSES_ROOT},
    {"HKEY_CURRENT_CONFIG", winapi::HKEY_CURRENT_CONFIG},
    {"HKCC", winapi::HKEY_CURRENT_CONFIG},
};

winapi::HKEY FindRoot(std::string_view name) {
    for (const Root& root : kRoots)
        if (root.name == name) return root.key;
    return {};
}

}  // namespace

RegistryKeyObserver::RegistryKeyObserver(RegistryObserverParams params) : params_(std::move(params)) {
    tuva::Check(!params_.path.empty() && params_.callback != nullptr && params_.notifyFlags != 0);
    const std::string_view path = params_.path;
    const std::size_t border = std::min(path.find('\\'), path.size());
    root_ = FindRoot(path.substr(0, border));
    tuva::Check(root_ != winapi::HKEY{});
    subKey_ = tuva::text::Cast<tuva::string16_t>(path.substr(std::min(border + 1, path.size())));
    tuva::Check(changed_.Create(true));

    switch (params_.keyOperationMode) {
        case KeyOperationMode::Create:
            tuva::Check(key_.Create(root_, subKey_, winapi::KEY_NOTIFY));
            return;
        case KeyOperationMode::Open:
            tuva::Check(key_.Open(root_, subKey_, winapi::KEY_NOTIFY));
            return;
        case KeyOperationMode::WaitForCreation:
            ConstructRegKey();
            return;
    }
    throw tuva::CheckFailedException()
        << "Invalid KeyOperationMode value: " << static_cast<std::uint64_t>(params_.keyOperationMode);
}

void RegistryKeyObserver::ConstructRegKey() {
    // Closing a key signals its pending notification, so reset the event.
    key_.Close();
    armed_ = keyDeleted_ = false;
    std::ignore = changed_.Reset();
    for (std::u16string candidate = subKey_;;) {
        const result_t result = key_.Open(root_, candidate, winapi::KEY_NOTIFY);
        if (tuva::Succeeded(result)) {
            targetExists_ = candidate == subKey_;
            return;
        }
        if (!IsNotFound(result)) throw tuva::CheckResultFailedException(result) << kNoPath << subKey_;
        const std::size_t border = candidate.rfind(u'\\');
        if (border == candidate.npos) throw tuva::CheckFailedException() << kNoPath << subKey_;
        candidate.resize(border);
    }
}

bool RegistryKeyObserver::Exists() const {
    tuva::windows::RegKey key;
    return tuva::Succeeded(key.Open(root_, subKey_, winapi::KEY_NOTIFY));
}

void RegistryKeyObserver::TurnOnNotification() {
    tuva::Check(key_.get() != winapi::HKEY{});
    bool subtree = params_.notifyFlags & WatchSubtree;
    winapi::DWORD filter = 0;
    if (params_.notifyFlags & NotifyNameChanges) filter |= winapi::REG_NOTIFY_CHANGE_NAME;
    if (params_.notifyFlags & NotifyValueChanges) filter |= winapi::REG_NOTIFY_CHANGE_LAST_SET;
    if (!targetExists_) {
        subtree = true;
        filter = winapi::REG_NOTIFY_CHANGE_NAME;
    }
    const winapi::LSTATUS error =
        winapi::RegNotifyChangeKeyValue(key_.get(), subtree, filter, changed_.get(), winapi::TRUE);
    keyDeleted_ = IsAwaited() && error == winapi::ERROR_KEY_DELETED;
    if (!keyDeleted_) tuva::Check(tuva::windows::ResultCodeFromSystemError(error));
    armed_ = true;
    // Windows doesn't report an awaited key that is already deleted, or was created just before this call.
    if (keyDeleted_ || (!targetExists_ && Exists())) std::ignore = changed_.Set();
}

void RegistryKeyObserver::ExecuteCallback(tuva::ITracer* tracer) {
    const bool existed = targetExists_;
    // If the key was recreated, `key_` still refers to the deleted one.
    if (IsAwaited() && (!existed || keyDeleted_ || !Exists())) {
        std::ignore = tuva::Guarded(tracer, [&] {
            ConstructRegKey();
            TurnOnNotification();
        });
    }
    if (existed || targetExists_) params_.callback();
}

}  // namespace registry_monitor
