#include "host/process/settings.h"

#include <charconv>
#include <fstream>

#include "host/process/host.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "ostrel/string.h"

namespace host {
namespace {

void Apply(Host& host, std::string_view line) {
    const std::size_t sign = line.find('=');
    if (sign == line.npos) throw std::runtime_error("expected Name=value");
    const std::string_view name = line.substr(0, sign), value = line.substr(sign + 1);
    if (name.size() > 2 && name.starts_with('%') && name.ends_with('%'))
        return host.environment->Set(Wide(name.substr(1, name.size() - 2)), Wide(value));
    for (const Package* package : host.packages)
        for (const Option& option : package->options)
            if (option.name == name) return option.set(host, value);
    throw std::runtime_error("unknown setting; to set a variable, write %" + std::string(name) + "%");
}

}  // namespace

ServiceDefinition Named(std::u16string_view name, tuva::any_struct_t defaults) {
    return {std::u16string(name), tuva::ClassId{ost::HashName(ost::ToUtf8(name))}, std::move(defaults)};
}

std::uint32_t OptionNumber(std::string_view text) {
    const bool hex = text.starts_with("0x");
    std::uint32_t number = 0;
    const auto [end, error] =
        std::from_chars(text.begin() + (hex ? 2 : 0), text.end(), number, hex ? 16 : 10);
    if (error != std::errc() || end != text.end()) throw std::runtime_error("expected a number");
    return number;
}

void Host::ReadSettingsFile(const std::filesystem::path& file) {
    if (!std::filesystem::exists(file)) return;
    settingsFolder = file.parent_path();
    std::ifstream in(file);
    for (std::string line; std::getline(in, line);) {
        if (line.ends_with('\r')) line.pop_back();
        try {
            if (!line.empty() && !line.starts_with('#')) Apply(*this, line);
        } catch (const std::exception& error) {
            throw std::runtime_error(file.string() + ", \"" + line + "\": " + PlainWords(error));
        }
    }
    Require(in.eof(), file.string() + " can't be read");
}

}  // namespace host
