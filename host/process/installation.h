// Where the product is installed, and what its installation says: the work of a setup program.
#pragma once

namespace host {

inline constexpr char16_t kProductKey[] = u"Software\\NorvaneLab\\QMX21.26";
inline constexpr char16_t kEnvironmentKey[] = u"Software\\NorvaneLab\\QMX21.26\\environment";
inline constexpr char16_t kServiceName[] = u"qmx";

inline constexpr char16_t kProductFolder[] = u"C:\\Program Files\\Product";
inline constexpr char16_t kDataFolder[] = u"C:\\ProgramData\\NorvaneLab\\QMX21.26";
inline constexpr char16_t kVpnSetupFile[] = u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\vpn.json";
inline constexpr char16_t kTextsFolder[] = u"C:\\Program Files\\Product\\Localization";

// Puts onto the machine whatever of the installation isn't there yet.
void Install();

}  // namespace host
