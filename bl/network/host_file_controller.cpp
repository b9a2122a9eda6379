/*
 * Finds lines of the hosts file that name a protected site or one of its parent domains, and can
 * remove them. Examine does the work for both public methods: it loads the configured sites, reads
 * the file and splits it into bad lines and the rest. CheckHostsFile returns the bad lines, and
 * CureHostsFile writes the rest back. Each call reads everything anew, so no findings are kept
 * between a check and a cure. Helpers report errors by throwing, and the public methods turn that
 * into result codes.
 */
#include <algorithm>

#include "bl/core/logic.h"
#include "bl/network/hosts_file.h"
#include "site_lists.h"
#include "tuva/letter_case.h"
#include "tuva/utf8.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"

namespace bl::network {
namespace {

using namespace product_platform;
using namespace tuva::filesystem;
using tuva::result_t;
using tuva::string16_t;
using tuva::string8_t;

constexpr char16_t kHostsFile[] = u"%SystemRoot%\\system32\\drivers\\etc\\hosts";
constexpr char16_t kBlanks[] = u" \t";

// Returns the host in lower case, without scheme, port, and path.
string16_t NormalizeHost(std::u16string_view text) {
    // The scheme has to go first, as its colon would otherwise end the host and leave only
    // "https".
    if (const std::size_t scheme = text.find(u"://"); scheme != text.npos) text.remove_prefix(scheme + 3);
    string16_t host(text.substr(0, text.find_first_of(u"/:")));
    tuva::text::ToLowerInPlace(host);
    return host;
}

// Returns the first name after the address, or an empty text.
string16_t ParseHostsLine(std::u16string_view line) {
    line = line.substr(0, line.find(u'#'));
    const std::size_t address = line.find_first_not_of(kBlanks);
    // If there is no address or no blank after it, npos passes through both searches, and the line
    // counts as having no name.
    const std::size_t name = line.find_first_not_of(kBlanks, line.find_first_of(kBlanks, address));
    if (name == line.npos) return {};
    line.remove_prefix(name);
    return NormalizeHost(line.substr(0, line.find_first_of(u" \t\r\n")));
}

// Parent domains match, too, but a name without a dot belongs to the user's own network.
bool Redirects(const string16_t& name, const string16_t& protectedHost) {
    return name == protectedHost || (name.find(u'.') != name.npos && protectedHost.ends_with(u'.' + name));
}

tuva::InterfacePtr<File> Open(std::u16string_view path, std::uint32_t mode, Disposition disposition) {
    tuva::windows::Handle file;
    if (const result_t result = OpenFile(path, mode, disposition, file, kSequentialScan); Failed(result))
        throw tuva::CheckResultFailedException(result) << "Can't open " << path;
    return tuva::Make<File>(std::move(file));
}

// If this fails, the file keeps its old content. Its permissions never change.
void ReplaceContent(const string16_t& path, std::string_view content) {
    // The new file lies in the same folder because ReplaceFileW needs both files on one volume.
    const string16_t fresh = path + u".cured";
    // The temporary File is released at the end of this statement, before ReplaceFileW needs
    // access to the file. CreateAlways overwrites a leftover from an earlier run.
    result_t result = WriteAll(*Open(fresh, kWrite, Disposition::CreateAlways), content);
    if (Succeeded(result) && !winapi::ReplaceFileW(path.c_str(), fresh.c_str(), nullptr, 0, nullptr, nullptr))
        result = tuva::windows::ResultCodeFromLastError();
    // Cleans up before Check throws.
    if (Failed(result)) std::ignore = DeleteFile(fresh);
    tuva::Check(result);
}

class HostFileController final : public Logic<HostFileController, Publishes<IHostFileController>> {
public:
    static constexpr tuva::ClassId kClassId{0x36F47906};
    static constexpr char kName[] = "HostFileController";
    using Logic::Logic;

    result_t CheckHostsFile(tuva::vector_t<string16_t>& lines) override {
        const auto check = [&] {
            // Clears first, so that a failed check leaves no old lines with the caller.
            lines.clear();
            TUVA_TRACE(tracer(), 700) << "CheckHostsFile begin";
            lines = Examine().badLines;
            TUVA_TRACE(tracer(), 700) << "CheckHostsFile complete, bad records count: " << lines.size();
        };
        return tuva::Guarded(tracer(), check, "CheckHostsFile failed");
    }

    result_t CureHostsFile() override {
        const auto cure = [&] {
            TUVA_TRACE(tracer(), 700) << "CureHostsFile: begin curing hosts file.";
            const Findings findings = Examine();
            ReplaceContent(findings.path, findings.rest);
            TUVA_TRACE(tracer(), 700) << "CureHostsFile: records deleted:" << findings.badLines.size();
        };
        return tuva::Guarded(tracer(), cure, "CureHostsFile failed");
    }

private:
    struct Findings {
        string16_t path;
        // Decoded text for the caller, unlike `rest`, which keeps the raw bytes.
        tuva::vector_t<string16_t> badLines;
        string8_t rest;  // all other lines, unchanged
    };

    Findings Examine() {
        const std::vector<string16_t> protectedHosts = LoadProtectedHosts();
        const auto isBad = [&](const string16_t& host) {
            // Blank and comment lines give an empty host. Without this test, they would match a
            // site whose URL normalizes to an empty text.
            return !host.empty() && std::ranges::any_of(protectedHosts, [&](const string16_t& entry) {
                return Redirects(host, entry);
            });
        };

        Findings findings;
        const string8_t content = LoadHostFileContent(findings.path);
        findings.rest.reserve(content.size());
        for (std::string_view left = content; !left.empty();) {
            // Takes one line with its line break. For "ab\ncd" that is 3 bytes, then the remaining
            // 2, where npos is capped to size - 1. The loop condition keeps `left` from being
            // empty, so size - 1 can't wrap.
            const std::string_view bytes = left.substr(0, std::min(left.find('\n'), left.size() - 1) + 1);
            left.remove_prefix(bytes.size());
            string16_t line = tuva::text::DecodeUtf8OrBytes(bytes);
            if (isBad(ParseHostsLine(line))) {
                findings.badLines.push_back(std::move(line));
            } else {
                // Appends the original bytes, not the decoded line, so encoding and line breaks
                // survive a cure.
                findings.rest += bytes;
            }
        }
        return findings;
    }

    std::vector<string16_t> LoadProtectedHosts() {
        std::vector<string16_t> hosts;
        for (const Site& site :
             ReadSites(*context().locator, GetUpdateConfigPath(context().environment.get())))
            hosts.push_back(NormalizeHost(site.url));
        // With no sites, no line could be bad, so this fails instead of reporting a good file.
        tuva::Check(!hosts.empty());
        return hosts;
    }

    string8_t LoadHostFileContent(string16_t& path) {
        TUVA_TRACE(tracer(), 700) << "LoadHostFileContent begin.";
        // Also returned to the caller, so that a cure replaces the very file that was read.
        path = tuva::GetEnvironmentStringImpl(context().environment.get(), kHostsFile);
        tuva::Check(!path.empty());
        const auto file = Open(path, kRead | kShareRead, Disposition::OpenExisting);
        std::uint64_t size = 0;
        string8_t content;
        tuva::Check(file->GetSize(size));
        tuva::Check(ReadAll(*file, content));
        tuva::Check(content.size() == size);  // curing would delete an unread part
        return content;
    }
};

}  // namespace

// A const object at namespace scope is local to its file by default, and `extern` makes it visible
// to others.
extern const LogicRegistryRecord kHostFileController = LogicRegistryRecord::Of<HostFileController>();

}  // namespace bl::network
