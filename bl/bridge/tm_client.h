// The task manager's facade for one client.
#pragma once

#include "message_receiver.h"
#include "profile_conversion.h"
#include "ui_clients.h"

namespace ost {
struct cCfg;
}

namespace bl::bridge {

class RemoteOstrelClient final : public MessageReceiver<ost::IOstrelTmFacade> {
public:
    // `owner` keeps `clients` alive.
    RemoteOstrelClient(tuva::IServiceLocator& locator, client_type type, std::uint32_t processId,
                       std::uint64_t session, UiClients& clients, tuva::InterfacePtr<tuva::IObject> owner);

    // Keeps a refused client from counting as one that crashed.
    void Refuse() { session_ = kNoSession; }

    tuva::result_t RegisterTmMessageHandlers(std::span<const ost::TmMessageSubscription> subscriptions,
                                             ost::IOstrelMessageHandler* handler) override;
    tuva::result_t UnregisterTmMessageHandlers(std::span<const ost::TmMessageSubscription> subscriptions,
                                               ost::IOstrelMessageHandler* handler) override;
    tuva::result_t RegisterClient() override;
    tuva::result_t UnregisterClient() override;

    tuva::result_t GetProfileInfo(std::string_view profile, ost::Blob& info) override;
    tuva::result_t SetProfileInfo(std::string_view profile, const ost::Blob& info,
                                  std::uint32_t delay) override;
    tuva::result_t QueryProfileFlag(std::string_view profile, bool& enabled) override;
    tuva::result_t EnableProfile(std::string_view profile, bool enabled, bool recursive) override;
    tuva::result_t DeleteProfile(std::string_view profile) override;
    tuva::result_t CloneProfile(std::string_view profile, std::uint32_t flags, ost::Blob& clone) override;
    tuva::result_t ExchangeProfileObject(std::string_view profile, std::int32_t level, bool flag,
                                         ost::Blob& object) override;

    tuva::result_t SetProfileState(std::string_view profile, ost::TaskRequest request, std::uint32_t delay,
                                   std::uint32_t wait) override;
    tuva::result_t SetProfileStateAsync(std::string_view profile, ost::TaskRequest request,
                                        std::uint32_t delay) override;
    tuva::result_t OpenTask(std::uint32_t first, std::string_view profile, std::uint32_t third) override;
    tuva::result_t ReleaseTask(std::uint32_t taskId) override;
    tuva::result_t SetTaskState(std::uint32_t taskId, ost::TaskRequest request, std::uint32_t third) override;
    tuva::result_t GetTaskState(std::uint32_t taskId, ost::TaskState& state) override;
    tuva::result_t GetTaskInfo(std::uint32_t taskId, ost::Blob& info) override;
    tuva::result_t SetTaskInfo(std::uint32_t taskId, const ost::Blob& info) override;

    tuva::result_t AskAction(std::uint32_t task, ost::ActionId id, ost::Blob& record) override;
    tuva::result_t SysSendMessage(ost::MessageClass messageClass, ost::MessageId id,
                                  ost::Blob& parameter) override;
    tuva::result_t ExpandPathString(tuva::string16_t& text) override;
    tuva::result_t TaskManagerCall() override;
    tuva::result_t GetServiceProcessId(std::uint32_t& processId) override;
    tuva::result_t Exit() override;

    // To restrict a client, put another facade in front of this one.
    tuva::result_t CanGetProfileInfo(std::string_view) override { return tuva::sOk; }
    tuva::result_t CanSetProfileInfo(std::string_view, const ost::Blob&, std::uint32_t) override {
        return tuva::sOk;
    }
    tuva::result_t CanEnableProfile(std::string_view, bool, bool) override { return tuva::sOk; }
    tuva::result_t CanCloneProfile(std::string_view, std::uint32_t, const ost::Blob&) override {
        return tuva::sOk;
    }
    tuva::result_t CanSetProfileState(std::string_view, ost::TaskRequest, std::uint32_t) override {
        return tuva::sOk;
    }

private:
    ~RemoteOstrelClient() override;

    template <class Action>
    tuva::result_t Call(Action action);
    template <class... Parameters, class... Arguments>
    void RequireApproval(tuva::result_t (ost::IOstrelTmFacadeSecurityController::*question)(Parameters...),
                         Arguments&&... arguments);
    ost::error_t SetProfile(std::string_view profile, const ost::Serializable& record, std::uint32_t delay);
    template <class Profiles>
    ost::error_t SetProfiles(const Profiles& profiles, std::uint32_t delay);
    tuva::result_t ApplyConfig(ost::cProfile& clone, const ost::cCfg& config, std::uint32_t delay);

    bool IsChecked() const { return type_ == client_type::Ui || type_ == client_type::Process; }
    ost::ITaskManager& tm() const { return receiver_.taskManager(); }
    ost::Object& client() const { return receiver_.client(); }
    tuva::ITracer* tracer() const { return receiver_.tracer(); }

    const client_type type_;
    const std::uint32_t processId_;
    std::uint64_t session_;
    UiClients& clients_;
    const tuva::InterfacePtr<tuva::IObject> owner_;
};

}  // namespace bl::bridge
