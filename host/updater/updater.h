// Runs the task "Updater", which updates the machine's files to the index of a source.
#pragma once

#include "bl/updater/updater_identity.h"
#include "host/process/host.h"
#include "tuva/host/bases_info.h"

namespace host::updater {

class Updater final : public TaskRunner {
public:
    explicit Updater(Host& host) : host_(host) {}

    ost::error_t Run(const ost::Serializable* settings, std::stop_token stop) override;
    void ChangeSettings(const ost::Serializable& settings) override;  // applies only the speed

    ost::error_t RollBack(std::stop_token stop);

private:
    Host& host_;
    std::atomic<bool> slow_ = false;
    std::mutex running_;  // copies of the profile are separate tasks, but update the same files
};

// Runs the task "RollbackUpdate", which restores the files that the last update replaced.
class Rollback final : public TaskRunner {
public:
    explicit Rollback(Host& host) : updater_(host.Get<Updater>()) {}

    ost::error_t Run(const ost::Serializable*, std::stop_token stop) override {
        return updater_.RollBack(stop);
    }

private:
    Updater& updater_;
};

class Bases final : public tuva::Implements<antimalware::IAVBasesInfoProvider> {
public:
    tuva::result_t GetBasesInfo(antimalware::AVBasesInfo& info) override {
        using enum antimalware::AVBasesInfo::State;
        info = {.state = replaced_ ? NotLoaded : Loaded};
        return tuva::sOk;
    }
    // Reports the bases as not loaded until the result is released.
    std::shared_ptr<void> BeginReplacement() {
        replaced_ = true;
        return {this, [this](void*) { replaced_ = false; }};
    }

private:
    std::atomic<bool> replaced_ = false;
};

::updater::UpdaterClientIdentity AskForIdentity(Host& host);            // throws
std::string BuildOf(const ::updater::UpdaterClientIdentity& identity);  // such as "21.26.1.404"

}  // namespace host::updater
