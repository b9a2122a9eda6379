// Connected processes of the user interface, which are restarted if they crash.
#pragma once

#include <map>
#include <mutex>

#include "tuva/datetime.h"
#include "tuva/service_locator.h"

namespace bl::bridge {

// Means no session. In other values, the low 32 bits are the Windows session or, if the highest bit is set,
// the session of a caller on another machine.
inline constexpr std::uint64_t kNoSession = ~std::uint64_t{0};

struct UiClientRestartInfo {
    std::uint64_t sessionId = kNoSession;
    tuva::string16_t path;
    tuva::string16_t commandLine;
};

class UiClients {
public:
    explicit UiClients(tuva::IServiceLocator& locator)
        : locator_(locator), tracer_(tuva::Get<tuva::ITracer>(locator)) {}

    // Returns 0x80010105 if the session already has a client.
    tuva::result_t RegisterUiClient(std::uint32_t processId, std::uint64_t session);
    // Resets `session`, so that each client disconnects only once.
    void ClientDisconnected(std::uint32_t processId, std::uint64_t& session, bool unexpected);

    void Shutdown();  // no client is restarted afterwards
    bool IsShutDown() const;

private:
    tuva::string16_t GetClientCommandLine(std::uint32_t processId, std::u16string_view path);
    void HideFromOthers(std::uint32_t processId);
    void RestartClient(std::uint32_t processId);

    tuva::IServiceLocator& locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    mutable std::mutex mutex_;
    std::map<std::uint32_t, UiClientRestartInfo> clients_;
    bool shutDown_ = false;
    std::uint32_t restarts_ = 0;  // in a row, at most 10 minutes apart
    tuva::DateTime lastRestart_ = tuva::DateTime::Invalid();
};

bool IsProductUi(std::u16string_view program);

// Starts the program in its session. Throws on failure.
void LaunchClient(tuva::ITracer* tracer, const UiClientRestartInfo& client);

}  // namespace bl::bridge
