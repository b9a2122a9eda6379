#include "wait_chain.h"

#include <optional>
#include <span>
#include <sstream>

#include "tuva/exception.h"
#include "tuva/windows/library.h"
#include "tuva/windows/system.h"
#include "winapi/base.h"
#include "winapi/processes.h"
#include "winapi/security.h"

namespace bl::product {
namespace {

using tuva::result_t;
using Node = winapi::WAITCHAIN_NODE_INFO;

constexpr std::uint32_t kFirstBuild = 18363, kLastBuild = 22630;
constexpr winapi::DWORD kTooManyThreads = 565;

struct WaitChain {
    winapi::BOOL isCycle = winapi::FALSE;
    winapi::DWORD nodeCount = 0;
    Node nodes[16]{};
};

class WctHelper {
public:
    explicit WctHelper(tuva::ITracer* tracer) {
        if (const result_t result = Open(tracer); Failed(result)) {
            TUVA_TRACE(tracer, 500) << "WctHelper initialization failed, rc: " << result;
        }
    }
    ~WctHelper() {
        if (session_ != winapi::HWCT{}) close_(session_);
    }

    // Returns a chain without nodes if it's too long to report.
    std::optional<WaitChain> Read(std::uint32_t threadId) const {
        if (session_ == winapi::HWCT{}) return std::nullopt;
        WaitChain chain;
        chain.nodeCount = std::size(chain.nodes);
        if (get_(session_, 0, 0, threadId, &chain.nodeCount, chain.nodes, &chain.isCycle)) return chain;
        const winapi::DWORD error = winapi::GetLastError();
        if (error == winapi::ERROR_MORE_DATA || error == kTooManyThreads) return WaitChain{};
        return std::nullopt;
    }

private:
    result_t Open(tuva::ITracer* tracer) {
        using namespace tuva::system;
        using namespace tuva::windows;
        if (GetOsVersionCode() != 0x0A00 || !IsWindowsBuildAtLeast(kFirstBuild) ||
            IsWindowsBuildAtLeast(kLastBuild + 1))
            return tuva::eNotSupported;
        winapi::BYTE wasEnabled = 0;
        if (const auto adjust = OptionalEntries().RtlAdjustPrivilege)
            adjust(winapi::SE_DEBUG_PRIVILEGE, winapi::TRUE, winapi::FALSE, &wasEnabled);

        decltype(&winapi::OpenThreadWaitChainSession) open = nullptr;
        result_t result = TUVA_TRY(tracer, LoadModule(u"advapi32.dll", library_));
        if (Succeeded(result))
            result = TUVA_TRY(tracer, GetModuleSymbol(library_.get(), "OpenThreadWaitChainSession", open));
        if (Succeeded(result))
            result = TUVA_TRY(tracer, GetModuleSymbol(library_.get(), "GetThreadWaitChain", get_));
        if (Succeeded(result))
            result = TUVA_TRY(tracer, GetModuleSymbol(library_.get(), "CloseThreadWaitChainSession", close_));
        if (Failed(result)) return result;
        session_ = open(0, nullptr);
        return session_ != winapi::HWCT{} ? tuva::sOk : ResultCodeFromLastError();
    }

    tuva::windows::Module library_;
    decltype(&winapi::GetThreadWaitChain) get_ = nullptr;
    decltype(&winapi::CloseThreadWaitChainSession) close_ = nullptr;
    winapi::HWCT session_{};
};

// The codes of types and statuses start at 1.
constexpr const char* kTypes[] = {
    "WctCriticalSectionType", "WctSendMessageType", "WctMutexType",  "WctAlpcType",          "WctComType",
    "WctThreadWaitType",      "WctProcessWaitType", "WctThreadType", "WctComActivationType", "WctUnknownType",
    "WctSocketIoType",        "WctSmbIoType"};
constexpr const char* kStatuses[] = {"WctStatusNoAccess", "WctStatusRunning",      "WctStatusBlocked",
                                     "WctStatusPidOnly",  "WctStatusPidOnlyRpcss", "WctStatusOwned",
                                     "WctStatusNotOwned", "WctStatusAbandoned",    "WctStatusUnknown",
                                     "WctStatusError"};

std::string Named(std::int32_t value, std::span<const char* const> names, const char* otherwise) {
    const bool known = value >= 1 && value <= std::ssize(names);
    return std::string(known ? names[value - 1] : otherwise) + "(" + std::to_string(value) + ")";
}

// Any program can name an object, and the name must not become a debugger command.
std::string HarmlessName(std::span<const char16_t> name) {
    std::string text;
    for (const char16_t c : name) {
        if (c == 0) break;
        const bool printable = (c >= 0x20 && c < 0x7F) || (c >= 0xA0 && c <= 0xFF);
        const bool special = std::u16string_view(u"\";%${}<>").find(c) != std::u16string_view::npos;
        text += c == u'\\' ? '/' : printable && !special ? static_cast<char>(c) : '_';
    }
    return text;
}

std::string Format(const WaitChain& chain) {
    if (chain.nodeCount == 0) return R"(.printf "empty"; )";
    std::ostringstream out;
    out.exceptions(std::ios::badbit);
    for (const Node& node : std::span(chain.nodes, chain.nodeCount)) {
        const std::string status = Named(node.ObjectStatus, kStatuses, "WctStatusUnknown");
        out << R"(.printf /D ")";
        if (node.ObjectType == Node::WctThreadType) {
            const winapi::DWORD id = node.ThreadObject.ThreadId;
            out << std::hex << R"(Thread <link cmd=\"~~[)" << id << R"(]s; kb\">0x)" << id << "</link> ["
                << status << "]" << std::dec;
        } else {
            out << Named(node.ObjectType, kTypes, "WctUnknownType") << " [" << status << ") "
                << HarmlessName(node.LockObject.ObjectName) << "]";
        }
        out << (&node == &chain.nodes[chain.nodeCount - 1] ? "" : " -> ") << R"(\n"; )";
    }
    out << R"(.printf "Cycle detected: )" << chain.isCycle << R"(\n"; )";
    return out.str();
}

}  // namespace

std::string DescribeWaitChain(std::uint32_t threadId, tuva::ITracer* tracer) try {
    const WctHelper helper(tracer);
    const auto chain = helper.Read(threadId);
    return chain ? Format(*chain) : std::string();
} catch (const std::exception&) {
    return R"(.printf "exception occured"; )";
}

}  // namespace bl::product
