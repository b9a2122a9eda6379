/*
 * Answers questions about the machine, such as its version, processors, names and power, from
 * shared facts, and keeps the build number across runs. A typical call passes Enter, reads the
 * facts and converts them to the form that Windows callers expect. The calling program is treated
 * as a 32-bit one, so some answers depend on whether the machine's processor is 64-bit. A new
 * build goes through steps: InstallBuild notes it, OnReboot makes it current, and LoadBuilds
 * restores both from the store.
 */
#include "winapi/system.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <tuple>
#include <utility>

#include "kernel.h"

namespace winapi {
namespace {

constexpr std::string_view kStoredBuild = "windows:build", kStoredNextBuild = "windows:next";

constexpr auto kInvalidClass = static_cast<NTSTATUS>(0xC0000003);

struct Processor {
    WORD architecture;
    WORD machine;
    DWORD type;
    bool is64;
};
constexpr Processor kProcessors[] = {
    {PROCESSOR_ARCHITECTURE_INTEL, IMAGE_FILE_MACHINE_I386, 586, false},
    {PROCESSOR_ARCHITECTURE_ARM, IMAGE_FILE_MACHINE_ARM, 0, false},
    {PROCESSOR_ARCHITECTURE_IA64, IMAGE_FILE_MACHINE_IA64, 2200, true},
    {PROCESSOR_ARCHITECTURE_AMD64, IMAGE_FILE_MACHINE_AMD64, 8664, true},
    {PROCESSOR_ARCHITECTURE_ARM64, IMAGE_FILE_MACHINE_ARM64, 0, true},
};

Processor Find(WORD architecture) {
    for (const Processor& processor : kProcessors)
        if (processor.architecture == architecture) return processor;
    return {architecture, IMAGE_FILE_MACHINE_UNKNOWN, 0, false};
}
Processor NativeProcessor() {
    return Find(Parts().facts->processorArchitecture);
}
// What a 32-bit program sees: on AMD64 it's Intel with type 586, while a 32-bit ARM machine shows
// itself. IsWow64Process and IsWow64Process2 use the same test of is64 and have to stay consistent
// with this.
Processor OwnProcessor() {
    const Processor native = NativeProcessor();
    return native.is64 ? Find(PROCESSOR_ARCHITECTURE_INTEL) : native;
}

SYSTEM_INFO Describe(const Processor& processor) {
    return {.wProcessorArchitecture = processor.architecture,
            .dwPageSize = 4096,
            .dwNumberOfProcessors = Parts().facts->processors,
            .dwProcessorType = processor.type,
            .dwAllocationGranularity = 65536};
}

}  // namespace

void SystemFacts::SetVersion(DWORD major, DWORD minor, DWORD build, WORD servicePack) {
    std::scoped_lock lock(mutex_);
    values_.version.dwMajorVersion = major;
    values_.version.dwMinorVersion = minor;
    values_.version.dwBuildNumber = build;
    values_.version.wServicePackMajor = servicePack;
}

void SystemFacts::InstallBuild(DWORD build) {
    std::scoped_lock lock(mutex_);
    // Stored first: if the disk fails, this throws and nextBuild_ stays as it was. The current
    // version doesn't change before OnReboot.
    store_.Put(kStoredNextBuild, std::to_string(build));
    nextBuild_ = build;
}

void SystemFacts::OnReboot() {
    std::scoped_lock lock(mutex_);
    if (!nextBuild_) return;
    store_.Put(kStoredBuild, std::to_string(*nextBuild_));
    // If the process is killed before the dropped key leaves the file, the next run loads it as
    // pending again, and another reboot just sets the same build. That's why Drop is enough here.
    store_.Drop(kStoredNextBuild);
    values_.version.dwBuildNumber = *std::exchange(nextBuild_, std::nullopt);
}

void SystemFacts::LoadBuilds() {
    DWORD& build = values_.version.dwBuildNumber;
    // A stored text that isn't a number leaves the build as it was; a pending build then counts as
    // none.
    store_.ForEach(kStoredBuild, [&](auto, auto value) { build = ParseNumber(value).value_or(build); });
    store_.ForEach(kStoredNextBuild, [&](auto, auto value) { nextBuild_ = ParseNumber(value); });
}

// --- Version and edition ------------------------------------------------------------------------------

NTSTATUS RtlGetVersion(OSVERSIONINFOEXW* version) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    if (version->dwOSVersionInfoSize != sizeof(OSVERSIONINFOEXW)) return StatusOf(ERROR_INVALID_PARAMETER);
    *version = Parts().facts->version;
    return 0;
}

// If `type` has several bits, only the highest gets the condition.
ULONGLONG VerSetConditionMask(ULONGLONG mask, DWORD type, BYTE condition) {
    // Each part has three bits, at three times its bit number: VER_MAJORVERSION, 2, is bit 1, so
    // VER_GREATER_EQUAL, 3, becomes 3 << 3 = 0x18. A type of 0 has no highest bit, and the shift
    // would be negative.
    return type ? mask | ULONGLONG{condition} << (3 * (std::bit_width(type) - 1)) : mask;
}

BOOL VerifyVersionInfoW(const OSVERSIONINFOEXW* wanted, DWORD types, ULONGLONG conditions) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const bool ofType = types == VER_PRODUCT_TYPE;
    ULONGLONG known = 0;
    // Rebuilds the one mask that is supported for these types; others are refused below. Major and
    // minor version give 0x18 | 0x3 = 0x1B, and the product type alone gives VER_EQUAL at bit 21.
    // Bits not in `types` pass 0, which adds nothing.
    for (DWORD type = 1; type <= VER_PRODUCT_TYPE; type <<= 1)
        known = VerSetConditionMask(known, types & type, ofType ? VER_EQUAL : VER_GREATER_EQUAL);
    if (conditions != known) return Fail(ERROR_INVALID_PARAMETER);
    const OSVERSIONINFOEXW version = Parts().facts->version;
    if (ofType) return version.wProductType == wanted->wProductType ? TRUE : Fail(ERROR_OLD_WIN_VERSION);
    // Compares the requested parts together, from the most significant down.
    const auto key = [&](const OSVERSIONINFOEXW& v) {
        return std::tuple(types & VER_MAJORVERSION ? v.dwMajorVersion : 0,
                          types & VER_MINORVERSION ? v.dwMinorVersion : 0,
                          types & VER_BUILDNUMBER ? v.dwBuildNumber : 0,
                          types & VER_SERVICEPACKMAJOR ? v.wServicePackMajor : 0);
    };
    return key(version) >= key(*wanted) ? TRUE : Fail(ERROR_OLD_WIN_VERSION);
}

BOOL GetProductInfo(DWORD, DWORD, DWORD, DWORD, DWORD* edition) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    *edition = Parts().facts->edition;
    return TRUE;
}

int GetSystemMetrics(int index) {
    if (const DWORD error = Enter(__func__)) return Fail<int>(error);
    // One lock for the search and the reading, so the map can't change while the iterator is in
    // use.
    const auto facts = Parts().facts.Lock();
    const auto metric = facts->metrics.find(index);
    return metric == facts->metrics.end() ? 0 : metric->second;
}

// --- Processors ---------------------------------------------------------------------------------------

void GetNativeSystemInfo(SYSTEM_INFO* info) {
    // This function can't report an error, so the result is ignored and the answer given anyway.
    Enter(__func__);
    *info = Describe(NativeProcessor());
}

void GetSystemInfo(SYSTEM_INFO* info) {
    Enter(__func__);
    *info = Describe(OwnProcessor());
}

BOOL IsWow64Process2(HANDLE process, WORD* processMachine, WORD* nativeMachine) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!Parts().handles.Find<Process>(process)) return Fail(ERROR_INVALID_HANDLE);
    const Processor native = NativeProcessor();
    *processMachine = native.is64 ? IMAGE_FILE_MACHINE_I386 : IMAGE_FILE_MACHINE_UNKNOWN;
    if (nativeMachine) *nativeMachine = native.machine;
    return TRUE;
}

BOOL IsWow64Process(HANDLE process, BOOL* wow64) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!Parts().handles.Find<Process>(process)) return Fail(ERROR_INVALID_HANDLE);
    *wow64 = NativeProcessor().is64;
    return TRUE;
}

// All processes see the same folders, so there is nothing to redirect.
BOOL Wow64DisableWow64FsRedirection(void** old) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    *old = nullptr;
    return TRUE;
}
BOOL Wow64RevertWow64FsRedirection(void*) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return TRUE;
}

// --- Names and regions --------------------------------------------------------------------------------

namespace {

// On entry, `size` is the room including the terminator. On success it becomes the length without
// it, otherwise the room needed. For "PC", a room of 2 fails and gives 3, and 3 succeeds and gives
// 2. On failure the buffer isn't touched, so it may be null in a call that only asks for the size.
template <class Char>
BOOL AnswerName(const std::basic_string<Char>& name, Char* buffer, DWORD* size, DWORD tooSmall) {
    const DWORD room = *size;
    const auto length = static_cast<DWORD>(name.size());
    *size = room > length ? length : length + 1;
    if (room <= length) return Fail(tooSmall);
    std::copy_n(name.c_str(), length + 1, buffer);
    return TRUE;
}

// The short name has at most 15 characters.
std::u16string ShortName() {
    return Parts().facts->computerName.substr(0, 15);
}

}  // namespace

BOOL GetComputerNameW(WCHAR* buffer, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return AnswerName(ShortName(), buffer, size, ERROR_BUFFER_OVERFLOW);
}

BOOL GetComputerNameA(char* buffer, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    // The cut to 15 happens before the conversion, so the UTF-8 text can have more bytes than
    // that.
    return AnswerName(ToUtf8(ShortName()), buffer, size, ERROR_BUFFER_OVERFLOW);
}

BOOL GetComputerNameExW(int format, WCHAR* buffer, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (format != ComputerNamePhysicalDnsFullyQualified) return Fail(ERROR_INVALID_PARAMETER);
    std::u16string name = Parts().facts->computerName;
    const std::u16string domain = Parts().facts->dnsDomain;
    if (!domain.empty()) name += u'.' + domain;
    return AnswerName(name, buffer, size, ERROR_MORE_DATA);
}

// ID of the only region, which is the user's.
constexpr int kRegionId = 1;

int GetUserGeoID(int geoClass) {
    if (const DWORD error = Enter(__func__)) return Fail(error, GEOID_NOT_AVAILABLE);
    return geoClass == GEOCLASS_NATION && !Parts().facts->region.empty() ? kRegionId : GEOID_NOT_AVAILABLE;
}

int GetGeoInfoW(int location, int type, WCHAR* buffer, int size, WORD) {
    if (const DWORD error = Enter(__func__)) return Fail<int>(error);
    const std::u16string region = Parts().facts->region;
    if (location != kRegionId || type != GEO_ISO2 || region.empty())
        return Fail<int>(ERROR_INVALID_PARAMETER);
    // The terminator counts, unlike in AnswerName's result on success: "DE" needs and returns 3. A
    // size of 0 only asks for that number.
    const int needed = static_cast<int>(region.size()) + 1;
    if (size == 0) return needed;
    if (size < needed) return Fail<int>(ERROR_INSUFFICIENT_BUFFER);
    std::copy_n(region.c_str(), needed, buffer);
    return needed;
}

int CompareStringW(DWORD, DWORD flags, const WCHAR* a, int lengthA, const WCHAR* b, int lengthB) {
    if (const DWORD error = Enter(__func__)) return Fail<int>(error);
    // A negative length means that the text ends with a terminator. Otherwise exactly that many
    // units are compared, and zeros among them count.
    const auto text = [&](const WCHAR* from, int length) {
        const auto view =
            length < 0 ? View(from) : std::u16string_view(from, static_cast<std::size_t>(length));
        return flags & NORM_IGNORECASE ? FoldCase(view) : std::u16string(view);
    };
    // Compares UTF-16 units, not by the rules of a language. None of the three results is 0, which
    // remains free for failure.
    const int order = text(a, lengthA).compare(text(b, lengthB));
    return order < 0 ? CSTR_LESS_THAN : order > 0 ? CSTR_GREATER_THAN : CSTR_EQUAL;
}

// --- Power and code integrity -------------------------------------------------------------------------

BOOL GetSystemPowerStatus(SYSTEM_POWER_STATUS* status) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    *status = Parts().facts->power;
    return TRUE;
}

NTSTATUS NtPowerInformation(int level, void*, ULONG, void* out, ULONG outSize) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    if (level != SystemPowerCapabilities) return StatusOf(ERROR_INVALID_PARAMETER);
    const auto capabilities = Parts().facts->powerCapabilities;
    if (outSize < capabilities.size()) return StatusOf(ERROR_INSUFFICIENT_BUFFER);
    std::memcpy(out, capabilities.data(), capabilities.size());
    return 0;
}

BOOL ShutdownBlockReasonCreate(HWND, const WCHAR* reason) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    // There is one reason for the whole machine: a later call replaces it, and
    // ShutdownBlockReasonDestroy clears it whichever window is passed.
    Parts().facts->shutdownBlock = reason;
    return TRUE;
}

BOOL ShutdownBlockReasonDestroy(HWND) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    Parts().facts->shutdownBlock.clear();
    return TRUE;
}

NTSTATUS NtQuerySystemInformation(int informationClass, void* data, ULONG size, ULONG* returned) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    if (informationClass != SystemCodeIntegrityInformation) return kInvalidClass;
    SYSTEM_CODEINTEGRITY_INFORMATION information;
    if (size != sizeof(information)) return StatusOf(ERROR_BAD_LENGTH);
    // Copied in and out, as `data` may not be aligned for the structure. The caller must have
    // filled in Length, which is checked besides the size.
    std::memcpy(&information, data, sizeof(information));
    if (information.Length != sizeof(information)) return StatusOf(ERROR_BAD_LENGTH);
    information.CodeIntegrityOptions = Parts().facts->codeIntegrity;
    std::memcpy(data, &information, sizeof(information));
    if (returned) *returned = sizeof(information);
    return 0;
}

}  // namespace winapi
