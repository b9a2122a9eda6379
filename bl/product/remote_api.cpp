#include "bl/product/remote_api.h"

#include "bl/core/logic.h"
#include "bl/core/message_dispatcher.h"

namespace bl::product {
namespace {

using namespace product_platform;
using ost::error_t;

class OstRemoteApiLogic final : public Logic<OstRemoteApiLogic, Serves<IOstRemoteApi>> {
public:
    static constexpr tuva::ClassId kClassId{0x8BC626DF};
    static constexpr char kName[] = "OstRemoteApiLogic";

    explicit OstRemoteApiLogic(Context context) : Logic(std::move(context)), loaded_(Load(api_)) {}

    const ost::RemoteApi* GetApi() override { return &api_; }
    error_t GetProcessId(ost::Object& client, std::uint32_t& processId) override {
        return Failed(loaded_) ? loaded_ : api_.GetProcessId(client, processId);
    }

private:
    static error_t Load(ost::RemoteApi& api) {
        ost::Root* const root = ost::GetRoot();
        if (!root) return error_t{Code(tuva::eNotInitialized)};
        const ost::RemoteApi* functions = nullptr;
        const error_t error = root->LoadComponent("cpnOSTREL_REMOTE_API", functions);
        if (Failed(error)) return error;
        if (!functions) return ost::eNoFunctionTable;
        api = *functions;
        return error;
    }

    ost::RemoteApi api_{};
    const error_t loaded_;
};

// Returns 0 if the process ID is unknown.
std::uint32_t GetGuiPid(const ost::Message& message, const std::function<IOstRemoteApi*()>& getRemoteApi,
                        tuva::ITracer* tracer) {
    ost::Object* const* const client = std::get_if<ost::Object*>(&message.data);
    ost::Root* const root = ost::GetRoot();
    if (!client || !root || !root->IsValid(*client)) return 0;
    std::uint32_t pid = 0;
    if (Succeeded(ost::GetProperty(**client, ost::PropertyId::ProcessId, pid))) return pid;
    const error_t error = getRemoteApi()->GetProcessId(**client, pid);
    if (Succeeded(error)) return pid;
    TUVA_TRACE(tracer, 300) << "Failed to get GUI PID, err = " << tuva::trace::hex << Code(error);
    return 0;
}

}  // namespace

extern const LogicRegistryRecord kOstRemoteApi = LogicRegistryRecord::Of<OstRemoteApiLogic>();

}  // namespace bl::product

std::shared_ptr<void> product_platform::ListenToGuis(const std::weak_ptr<LogicBase>& logic,
                                                     std::function<IOstRemoteApi*()> getRemoteApi,
                                                     std::function<void(std::uint32_t, bool)> handler) {
    const auto owner = logic.lock();
    const auto onMessage = [getRemoteApi = std::move(getRemoteApi), handler = std::move(handler),
                            tracer = owner->tracer()](const ost::Message& message) {
        if (message.id != ost::kGuiConnected && message.id != ost::kGuiDisconnected) return ost::sOk;
        std::ignore = tuva::Guarded(tracer, [&] {
            if (const std::uint32_t pid = bl::product::GetGuiPid(message, getRemoteApi, tracer))
                handler(pid, message.id == ost::kGuiConnected);
        });
        return ost::sOk;
    };
    return owner->context().dispatcher->RegisterHandler(MessageDispatcher::Mode::Listening,
                                                        MessageDispatcher::Target::Object,
                                                        ost::MessageClass::Core, onMessage, logic);
}
