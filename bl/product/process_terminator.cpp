#include "bl/product/process_terminator.h"

#include "bl/core/package.h"
#include "tuva/windows/handle.h"
#include "winapi/processes.h"
#include "winapi/sync.h"

namespace bl::product {
namespace {

using namespace product_platform;
using namespace tuva;

class ProcessTerminator final : public Implements<IProcessTerminator> {
public:
    static constexpr ClassId kClassId{0xE5C355C9};

    explicit ProcessTerminator(IServiceLocator&) {}

    result_t Terminate(std::uint32_t processId, std::uint32_t milliseconds) override {
        using namespace winapi;
        constexpr UINT kExitCode = 0xDEAD;
        const windows::Handle process(OpenProcess(PROCESS_TERMINATE | SYNCHRONIZE, FALSE, processId));
        if (!process) return eNotFound;
        if (!TerminateProcess(process.get(), kExitCode)) return windows::ResultCodeFromLastError();
        switch (WaitForSingleObjectEx(process.get(), milliseconds, FALSE)) {
            case WAIT_OBJECT_0:
                return sOk;
            case WAIT_TIMEOUT:
                return eOperationTimeout;
            case WAIT_ABANDONED:  // sets no last error
                return eWaitAbandoned;
            case WAIT_FAILED:
                return windows::ResultCodeFromLastError();
            default:
                return eUnknownException;
        }
    }
};

}  // namespace

extern const ServiceObject kProcessTerminator = ServiceObject::Of<ProcessTerminator>();

}  // namespace bl::product
