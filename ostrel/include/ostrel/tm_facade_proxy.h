// Base of facades that wrap another one. Forwards every call that the derived class doesn't override.
#pragma once

#include "ostrel/tm_facade.h"

namespace ost {

class TmFacadeProxy : public IOstrelTmFacade {
public:
    using Subscriptions = std::span<const TmMessageSubscription>;
    using result_t = tuva::result_t;

    result_t RegisterMessageHandler(bool processOnly, MessageClass messageClass,
                                    IOstrelMessageHandler* handler) override {
        return inner_->RegisterMessageHandler(processOnly, messageClass, handler);
    }
    result_t RegisterTmMessageHandler(bool processOnly, MessageClass messageClass,
                                      IOstrelMessageHandler* handler) override {
        return inner_->RegisterTmMessageHandler(processOnly, messageClass, handler);
    }
    result_t RegisterMessageHandlerFor(bool processOnly, MessageClass messageClass, Object* source,
                                       std::uint32_t reserved, IOstrelMessageHandler* handler) override {
        return inner_->RegisterMessageHandlerFor(processOnly, messageClass, source, reserved, handler);
    }
    result_t UnregisterMessageHandler(MessageClass messageClass, IOstrelMessageHandler* handler) override {
        return inner_->UnregisterMessageHandler(messageClass, handler);
    }
    result_t GetObjectProperty(Object* object, std::uint32_t context, std::uint32_t& value) override {
        return inner_->GetObjectProperty(object, context, value);
    }
    result_t RegisterTmMessageHandlers(Subscriptions subscriptions, IOstrelMessageHandler* handler) override {
        return inner_->RegisterTmMessageHandlers(subscriptions, handler);
    }
    result_t UnregisterTmMessageHandlers(Subscriptions subscriptions,
                                         IOstrelMessageHandler* handler) override {
        return inner_->UnregisterTmMessageHandlers(subscriptions, handler);
    }
    result_t RegisterClient() override { return inner_->RegisterClient(); }
    result_t UnregisterClient() override { return inner_->UnregisterClient(); }

    result_t GetProfileInfo(std::string_view profile, Blob& info) override {
        return inner_->GetProfileInfo(profile, info);
    }
    result_t CanGetProfileInfo(std::string_view profile) override {
        return inner_->CanGetProfileInfo(profile);
    }
    result_t SetProfileInfo(std::string_view profile, const Blob& info, std::uint32_t delay) override {
        return inner_->SetProfileInfo(profile, info, delay);
    }
    result_t CanSetProfileInfo(std::string_view profile, const Blob& info, std::uint32_t delay) override {
        return inner_->CanSetProfileInfo(profile, info, delay);
    }
    result_t QueryProfileFlag(std::string_view profile, bool& enabled) override {
        return inner_->QueryProfileFlag(profile, enabled);
    }
    result_t EnableProfile(std::string_view profile, bool enabled, bool recursive) override {
        return inner_->EnableProfile(profile, enabled, recursive);
    }
    result_t CanEnableProfile(std::string_view profile, bool enabled, bool recursive) override {
        return inner_->CanEnableProfile(profile, enabled, recursive);
    }
    result_t DeleteProfile(std::string_view profile) override { return inner_->DeleteProfile(profile); }
    result_t CloneProfile(std::string_view profile, std::uint32_t flags, Blob& clone) override {
        return inner_->CloneProfile(profile, flags, clone);
    }
    result_t CanCloneProfile(std::string_view profile, std::uint32_t flags, const Blob& clone) override {
        return inner_->CanCloneProfile(profile, flags, clone);
    }

    result_t SetProfileState(std::string_view profile, TaskRequest request, std::uint32_t delay,
                             std::uint32_t wait) override {
        return inner_->SetProfileState(profile, request, delay, wait);
    }
    result_t CanSetProfileState(std::string_view profile, TaskRequest request, std::uint32_t delay) override {
        return inner_->CanSetProfileState(profile, request, delay);
    }
    result_t SetProfileStateAsync(std::string_view profile, TaskRequest request,
                                  std::uint32_t delay) override {
        return inner_->SetProfileStateAsync(profile, request, delay);
    }
    result_t ExchangeProfileObject(std::string_view profile, std::int32_t level, bool flag,
                                   Blob& object) override {
        return inner_->ExchangeProfileObject(profile, level, flag, object);
    }
    result_t OpenTask(std::uint32_t first, std::string_view profile, std::uint32_t third) override {
        return inner_->OpenTask(first, profile, third);
    }
    result_t ReleaseTask(std::uint32_t taskId) override { return inner_->ReleaseTask(taskId); }
    result_t SetTaskState(std::uint32_t taskId, TaskRequest request, std::uint32_t third) override {
        return inner_->SetTaskState(taskId, request, third);
    }
    result_t GetTaskState(std::uint32_t taskId, TaskState& state) override {
        return inner_->GetTaskState(taskId, state);
    }
    result_t GetTaskInfo(std::uint32_t taskId, Blob& info) override {
        return inner_->GetTaskInfo(taskId, info);
    }
    result_t SetTaskInfo(std::uint32_t taskId, const Blob& info) override {
        return inner_->SetTaskInfo(taskId, info);
    }

    result_t AskAction(std::uint32_t task, ActionId id, Blob& record) override {
        return inner_->AskAction(task, id, record);
    }
    result_t SysSendMessage(MessageClass messageClass, MessageId id, Blob& parameter) override {
        return inner_->SysSendMessage(messageClass, id, parameter);
    }
    result_t ExpandPathString(tuva::string16_t& text) override { return inner_->ExpandPathString(text); }
    result_t TaskManagerCall() override { return inner_->TaskManagerCall(); }
    result_t GetServiceProcessId(std::uint32_t& processId) override {
        return inner_->GetServiceProcessId(processId);
    }
    result_t Exit() override { return inner_->Exit(); }

protected:
    tuva::InterfacePtr<IOstrelTmFacade> inner_;
};

}  // namespace ost
