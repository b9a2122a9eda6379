#pragma once

#include <atomic>
#include <mutex>
#include <set>

#include "ostrel/task_manager.h"
#include "tuva/host/self_defence.h"

namespace host {
class Host;
}

namespace host::migration {

class SelfDefence final : public tuva::Implements<tuva::ISelfDefenceControl> {
public:
    explicit SelfDefence(Host& host);

    tuva::result_t RegisterInvisibleProcess(std::uint32_t processId) override;
    tuva::result_t RegisterProtectedProcess(std::uint32_t processId) override;
    tuva::result_t IsActive() override { return isActive() ? tuva::sOk : tuva::eInvalidState; }
    // While active, protects everything in the product's folder and its data folder.
    tuva::result_t IsFileProtected(std::u16string_view path) override;

    tuva::result_t FollowSettings(const bool&, bool& changed) override;

    void SetAvailable(bool available) { available_ = available; }
    std::set<std::uint32_t> invisibleProcesses() const;
    std::set<std::uint32_t> protectedProcesses() const;

private:
    bool isActive() const { return available_ && wanted_; }

    ost::ITaskManager& tasks_;
    std::atomic<bool> available_ = true, wanted_ = true;
    mutable std::mutex mutex_;
    std::set<std::uint32_t> invisible_, protected_;
};

}  // namespace host::migration
