/*
 * Runs the host's checks on vxdw.exe in the product folder. Both entry points build its path from
 * the context's environment and pass it with the service locator to the helpers, each of which
 * looks up its own services. The helpers share no state, so an early return in one doesn't keep
 * the others from running.
 */
#include "warm_up.h"

#include "tuva/host/file_checks.h"
#include "tuva/host/file_factory.h"
#include "tuva/host/file_signature.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "winapi/files.h"

namespace bl::system {
namespace {

using product_platform::LogicContext;
using tuva::IServiceLocator;
using tuva::TryGet;

constexpr std::int32_t kNoProcess = -1;
constexpr std::uint32_t kCheckFlags = 44, kCheckTimeoutMs = 3000, kSignatureFlags = 8;

// Fills the two callback parameters of CheckFile with real objects that do nothing.
struct IdleCallback final : tuva::Implements<tuva::IObject> {};

tuva::string16_t DumpWriterPath(const LogicContext& context) {
    return tuva::filesystem::JoinPath(
        tuva::GetEnvironmentString(context.environment.get(), u"%ProductFolder%"), u"vxdw.exe");
}

void CheckFile(IServiceLocator& locator, std::u16string_view path) {
    using tuva::IFileFactory;
    const auto files = TryGet<IFileFactory>(locator, IFileFactory::kKey);
    const auto checker = TryGet<tuva::IFileChecker>(locator);
    // Both services are looked up before the file is opened, so it isn't opened for nothing.
    if (!files || !checker) return;
    tuva::InterfacePtr<tuva::IIO> file;
    if (Failed(files->OpenFile(path, IFileFactory::kRead, winapi::FILE_SHARE_READ, winapi::OPEN_ALWAYS,
                               winapi::FILE_ATTRIBUTE_NORMAL, file)))
        return;
    tuva::FileCheckResult result;
    // The two temporary callbacks live until the end of this statement, so they are valid for the
    // duration of the call but not beyond it.
    std::ignore =
        checker->CheckFile(file.get(), path, kNoProcess, kCheckFlags, kCheckTimeoutMs, {},
                           tuva::Make<IdleCallback>().get(), tuva::Make<IdleCallback>().get(), result);
}

void CheckApplication(IServiceLocator& locator, std::u16string_view path) {
    const auto applications = TryGet<tuva::IApplicationProvider>(locator);
    tuva::InterfacePtr<tuva::IObject> application;
    // The provider is tested first, so a missing one is never called.
    if (!applications || Failed(applications->GetApplication(path, application))) return;
    if (const auto checker = TryGet<tuva::IApplicationChecker>(locator, tuva::IApplicationChecker::kKey))
        std::ignore = checker->CheckApplication(application.get());
}

void CheckSignature(IServiceLocator& locator, std::u16string_view path) {
    tuva::FileSignatureResult result;
    if (const auto verifier = TryGet<tuva::IFileSignatureVerifier>(locator))
        std::ignore = verifier->VerifySignatureByFilename(path, {.flags = kSignatureFlags}, result);
}

}  // namespace

void WarmUpFileCheck(const LogicContext& context) {
    CheckFile(*context.locator, DumpWriterPath(context));
}

void WarmUpAllChecks(const LogicContext& context) {
    // Built once, so that all three checks work on the same path.
    const tuva::string16_t path = DumpWriterPath(context);
    CheckFile(*context.locator, path);
    CheckApplication(*context.locator, path);
    CheckSignature(*context.locator, path);
}

}  // namespace bl::system
