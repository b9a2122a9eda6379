// Events of the host's updater about its runs.
#pragma once

#include "tuva/events.h"
#include "tuva/vector.h"

namespace bl::product {
struct TaskSessionState;  // in bl/product/task_profiles.h
}

namespace updater {

// Result of a run that failed because of TLS.
inline constexpr tuva::result_t eTlsFailure = tuva::Result(0xA042000A);

struct FileRecord {
    tuva::string16_t fileName;
    tuva::string16_t folder;
    std::uint32_t marker = 0;        // 0: the record is ignored
    tuva::string16_t actions;        // restarts that this file requires
    std::uint64_t restartDelay = 0;  // in units of 100 ns
    bool binaryReplaced = false;
    tuva::string16_t componentName;

    bool ReplacesBinary() const { return binaryReplaced && marker != 0; }
};

struct ComponentUpdate {
    tuva::vector_t<FileRecord> files;
    tuva::string16_t componentName;
};

struct IUpdateProcessEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD88596DA};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x932D78D5};
    virtual tuva::result_t OnUpdateStarted() = 0;
    virtual tuva::result_t OnComponentsUpdating(const ComponentUpdate& update) = 0;
    virtual tuva::result_t OnUpdateFinished(bool success) = 0;
};

// Called for each component that is updated, in this order, until a step fails.
struct IUpdateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBA5FAFC2};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xF0B820EC};
    virtual tuva::result_t ComponentInstalling(std::u16string_view name) = 0;
    virtual tuva::result_t CheckingComponentUpdate(const ComponentUpdate& update) = 0;
    virtual tuva::result_t ComponentInstalled(std::u16string_view name) = 0;
};

struct IUpdaterTaskStateEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x939628D5};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x7C1A1510};
    virtual tuva::result_t OnTaskStateChanged(std::uint32_t, std::string_view task, std::uint32_t,
                                              const bl::product::TaskSessionState& state) = 0;
};

}  // namespace updater
