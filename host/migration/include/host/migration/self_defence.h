// The protection of the product's own processes and files.
#pragma once

#include <atomic>
#include <mutex>
#include <set>

#include "tuva/host/self_defence.h"

namespace host::migration {

class SelfDefence final : public tuva::Implements<tuva::ISelfDefenceControl> {
public:
    tuva::result_t RegisterInvisibleProcess(std::uint32_t processId) override;
    tuva::result_t RegisterProtectedProcess(std::uint32_t processId) override;
    tuva::result_t IsActive() override { return active_ ? tuva::sOk : tuva::eInvalidState; }
    // While it is active: all below the product's folder and its data folder.
    tuva::result_t IsFileProtected(std::u16string_view path) override;

    void SetActive(bool active) { active_ = active; }
    std::set<std::uint32_t> invisibleProcesses() const;
    std::set<std::uint32_t> protectedProcesses() const;

private:
    std::atomic<bool> active_ = true;
    mutable std::mutex mutex_;
    std::set<std::uint32_t> invisible_, protected_;
};

}  // namespace host::migration
