// Where the product is installed, and what its installation says: what a setup program would have written.
#pragma once

namespace host {

inline constexpr char16_t kProductKey[] = u"Software\\NorvaneLab\\QMX21.26";
inline constexpr char16_t kEnvironmentKey[] = u"Software\\NorvaneLab\\QMX21.26\\environment";
inline constexpr char16_t kServiceName[] = u"qmx";

inline constexpr char16_t kProductFolder[] = u"C:\\Program Files\\Product";
inline constexpr char16_t kDataFolder[] = u"C:\\ProgramData\\NorvaneLab\\QMX21.26";

struct EnvironmentValue {
    const char16_t* name;
    const char16_t* value;
};

inline constexpr EnvironmentValue kEnvironment[] = {
    {u"ProductRoot", kProductFolder},
    {u"ProductFolder", kProductFolder},
    {u"BaseFolder", kProductFolder},
    {u"Data", kDataFolder},
    {u"DataFolder", kDataFolder},
    {u"DataRoot", kDataFolder},
    {u"Bases", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Bases"},
    {u"Temp", u"C:\\Windows\\Temp"},
    {u"UpdateRoot", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Updates"},
    {u"TraceRoot", u"C:\\ProgramData\\NorvaneLab\\Logs"},
    {u"DumpRoot", u"C:\\ProgramData\\NorvaneLab\\Dumps"},
    {u"ProductType", u"vesp"},
    {u"ProductName", u"Norvane VPN"},
    {u"ProductVersion", u"21.26.1.404"},
    {u"ProductStatus", u"Release"},
    {u"PCID", u"{5B0D2C31-7E64-4F18-9A3B-62D4C8E1F970}"},
    {u"InstallDate", u"05.01.2026"},
    {u"InstallResult", u"0"},
    {u"Localization", u"en-US"},
    {u"LocalizationList", u"en-US;de;fr"},
    {u"GuiController", u"qmxui.exe"},
};

}  // namespace host
