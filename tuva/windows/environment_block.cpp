#include "tuva/windows/environment_block.h"

#include <algorithm>

#include "tuva/letter_case.h"
#include "tuva/windows/windows_error.h"
#include "winapi/base.h"
#include "winapi/processes.h"

namespace tuva::windows {
namespace {

bool EqualNames(std::u16string_view a, std::u16string_view b) {
    return std::ranges::equal(a, b, text::SameIgnoreAsciiCase);
}

}  // namespace

EnvironmentBlock::EnvironmentBlock(winapi::HANDLE userToken, bool inherit) {
    void* block = nullptr;
    windows_helpers::CheckWindows(winapi::CreateEnvironmentBlock(&block, userToken, inherit),
                                  "::CreateEnvironmentBlock(&m_environment, userToken, 0)");
    const std::unique_ptr<void, decltype(&winapi::DestroyEnvironmentBlock)> owner(
        block, &winapi::DestroyEnvironmentBlock);
    for (const auto* at = static_cast<const char16_t*>(block); *at;) {
        const std::u16string_view line = at;
        const std::size_t border = line.find(u'=');
        const std::u16string_view value = border == line.npos ? u"" : line.substr(border + 1);
        variables_.emplace_back(line.substr(0, border), value);
        at += line.size() + 1;
    }
}

void EnvironmentBlock::Set(std::u16string_view name, std::u16string_view value) {
    const auto variable =
        std::ranges::find_if(variables_, [&](const auto& known) { return EqualNames(known.first, name); });
    if (variable == variables_.end()) {
        variables_.emplace_back(name, value);
    } else if (value.empty()) {
        variables_.erase(variable);
    } else {
        variable->second = value;
    }
}

string16_t EnvironmentBlock::Build() const {
    string16_t block;
    for (const auto& [name, value] : variables_)
        block.append(name).append(u"=").append(value).push_back(u'\0');
    block.push_back(u'\0');
    return block;
}

}  // namespace tuva::windows
