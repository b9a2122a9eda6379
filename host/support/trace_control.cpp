/*
 * Keeps the level of each trace channel in memory and in the host's storage, and directs the
 * tracer to a log file while the first channel is on. Enabling and disabling both go through
 * Switch, which creates a log if needed, stores the level, updates the memory, and only then fires
 * events. A failure in the first two steps leaves the channel as it was. Resume uses the stored
 * levels to continue a log after a restart. The mutex guards the levels and the log, but isn't
 * held while events are fired.
 */
#include "trace_control.h"

#include "host/framework/store.h"
#include "host/process/installation.h"
#include "host/support/trace_name.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/notices.h"
#include "winapi/processes.h"

namespace host::support {
namespace {

using product_platform::traces::channel_id::FileChannel;
using tuva::result_t;

constexpr char kNode[] = "TraceChannels";

// Channel 2 gives "Channel2". These names are stored, so changing them would lose the levels saved
// by earlier runs.
std::string ValueName(std::uint32_t channel) {
    return "Channel" + std::to_string(channel);
}

}  // namespace

TraceLevels ReadTraceLevels(tuva::IStorage& area) {
    TraceLevels levels{};
    tuva::InterfacePtr<tuva::IStorage> node;
    if (Failed(area.GetNode(kNode, node))) return levels;  // no channel was ever turned on or off
    for (std::uint32_t channel = 1; channel <= kLastChannel; ++channel) {
        auto level = tuva::variant_t::Ref(levels[channel]);
        // A channel without a stored value keeps the 0 from above, which means off, so the result
        // doesn't matter.
        std::ignore = node->GetValue(ValueName(channel), level);
    }
    return levels;
}

TraceControl::TraceControl(Host& host)
    : tracer_(host.tracer),
      environment_(host.environment),
      storage_(host.storage),
      events_(host.Get<Events<tuva::ITraceChannelEvents>>()),
      tracesEnabled_(host.Get<Events<tuva::IHostTracesEnabledEvent>>()),
      stored_(ReadTraceLevels(*storage_)),
      levelOfRun_(host.announcedTraceLevel) {}

void TraceControl::Resume() {
    std::scoped_lock lock(mutex_);
    // Only a stored level starts a log here; the level from "--trace" doesn't. An open log makes a
    // second call do nothing.
    if (stored_[FileChannel] == 0 || log_.file) return;
    // If this fails, the stored level stays, so the next start tries again.
    if (Failed(tuva::Guarded(tracer_.get(), [&] { log_ = CreateLog(); })))
        return winapi::Notice("Traces are on, but their log can't be created.");
    tracer_->SetLog(log_.path, stored_[FileChannel]);
}

TraceControl::Log TraceControl::CreateLog() const {
    const tuva::string16_t folder = tuva::GetEnvironmentString(environment_.get(), u"%TraceRoot%");
    if (folder.empty()) throw tuva::ResultCodeException(tuva::ePathNotFound);
    winapi::Files& files = winapi::Machine::Current().files();
    files.MakeFolder(folder);
    const std::u16string name = PathIn(folder, TraceName(environment_.get(), winapi::GetCurrentProcessId()));
    // CREATE_NEW fails if the file exists, so a taken name moves on to the next number:
    // "name.log", "name.2.log", "name.3.log". This happens when one process creates two logs
    // within a minute. Any other error must throw, or the loop would never end.
    for (unsigned number = 1;; ++number) {
        std::u16string path = name;
        if (number > 1) path.append(u".").append(tuva::ToString16(number));
        path += u".log";
        tuva::windows::Handle file(winapi::CreateFileW(path.c_str(), winapi::GENERIC_WRITE,
                                                       winapi::FILE_SHARE_READ, nullptr, winapi::CREATE_NEW,
                                                       0, {}));
        if (file) return {files.NativePath(path), std::move(file)};
        if (winapi::GetLastError() != winapi::ERROR_FILE_EXISTS)
            throw tuva::ResultCodeException(tuva::windows::ResultCodeFromLastError());
    }
}

// A stored level wins over the one from "--trace". With 300 from the option, channel 1 reports 300
// while its stored level is 0, and 700 once 700 is stored.
std::uint32_t TraceControl::LevelOf(std::uint32_t channel) const {
    return channel == FileChannel && stored_[channel] == 0 ? levelOfRun_ : stored_[channel];
}

// Level 0 is rejected because it is the stored form of "off".
result_t TraceControl::EnableChannel(std::uint32_t channel, std::uint32_t level) {
    return level == 0 ? tuva::eInvalidArgument : Switch(channel, level);
}

result_t TraceControl::DisableChannel(std::uint32_t channel) {
    return Switch(channel, 0);
}

result_t TraceControl::Switch(std::uint32_t channel, std::uint32_t level) {
    if (!IsChannel(channel)) return tuva::eInvalidArgument;
    return tuva::Guarded(tracer_.get(), [&] {
        std::unique_lock lock(mutex_);
        // After "--trace" the channel already counts as on. Enabling it then still creates a log,
        // as none is open, but fires no event.
        const bool wasOn = LevelOf(channel) != 0, isOn = level != 0;
        const bool needsLog = channel == FileChannel && isOn && !log_.file;
        Log log = needsLog ? CreateLog() : Log();
        const auto store = [&] {
            tuva::InterfacePtr<tuva::IStorage> node;
            tuva::Check(storage_->AppendNode(kNode, node));
            tuva::Check(node->SetValue(ValueName(channel), level));
        };
        // An unchanged level skips the commit but not the steps below. Turning off a channel that
        // is on only through "--trace" stores nothing, yet must still clear levelOfRun_.
        if (const result_t result = stored_[channel] == level ? tuva::sOk : Commit(*storage_, store);
            Failed(result)) {
            // The error code overload keeps a failed removal from throwing and hiding the storage
            // error.
            if (std::error_code error; needsLog) std::filesystem::remove(log.path, error);
            return result;
        }
        stored_[channel] = level;
        if (channel == FileChannel) {
            levelOfRun_ = 0;
            // When turned off, the channel gets the empty log, which closes the old file. A mere
            // change of level, such as 700 to 900, keeps the open one.
            if (needsLog || !isOn) log_ = std::move(log);
            tracer_->SetLog(log_.path, level);
        }
        // Sinks run without the lock, so they can call GetChannelState from their handlers.
        lock.unlock();

        if (isOn == wasOn) return tuva::sOk;
        using Sink = tuva::ITraceChannelEvents;
        events_.Fire(isOn ? &Sink::OnChannelEnabled : &Sink::OnChannelDisabled, channel);
        if (isOn && channel == FileChannel)
            tracesEnabled_.Fire(&tuva::IHostTracesEnabledEvent::OnTracesEnabled);
        return tuva::sOk;
    });
}

result_t TraceControl::GetChannelState(std::uint32_t channel, std::uint32_t& level, bool& enabled) {
    if (!IsChannel(channel)) return tuva::eInvalidArgument;
    std::scoped_lock lock(mutex_);
    level = LevelOf(channel);
    enabled = level != 0;
    return tuva::sOk;
}

}  // namespace host::support
