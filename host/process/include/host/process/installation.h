// Paths and registry keys of the product, and functions with which each folder installs its part.
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace host {

inline constexpr char16_t kProductKey[] = u"Software\\NorvaneLab\\QMX21.26";
inline constexpr char16_t kEnvironmentKey[] = u"Software\\NorvaneLab\\QMX21.26\\environment";
inline constexpr char16_t kServiceName[] = u"qmx";

inline constexpr char16_t kProductFolder[] = u"C:\\Program Files\\Product";
inline constexpr char16_t kCompanyDataRoot[] = u"C:\\ProgramData\\NorvaneLab";
// A file in it assigns the installation to an account, so users have no access.
inline constexpr char16_t kRegistrationFolder[] = u"C:\\ProgramData\\NorvaneLab\\Tolk";
inline constexpr char16_t kDataRoot[] = u"C:\\ProgramData\\NorvaneLab\\QMX21.26";
inline constexpr char16_t kDataFolder[] = u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Data";
inline constexpr char16_t kStoragesName[] = u"Storage";  // in kDataFolder, created after the installation
inline constexpr char16_t kTextsFolder[] = u"C:\\Program Files\\Product\\Localization";

// Returns the path of a file in a folder, or of a subkey.
std::u16string PathIn(std::u16string_view folder, std::u16string_view name);

// Removes the folder and its content, unless the system or the administrators own it.
void RemoveFolderOfUser(std::u16string_view folder);

enum class Readers { Administrators, Users };
// Creates a missing folder. Only the system and administrators can write to it and everything below.
void InstallFolder(std::u16string_view folder, Readers readers);

// These don't change existing variables and files.
void InstallVariable(std::u16string_view name, std::u16string_view value);
void InstallFile(std::u16string_view folder, std::u16string_view name, std::string_view content);
// Runs `install` for an upgrade, in which InstallFile replaces existing program files.
void InstallOver(const std::function<void()>& install);

}  // namespace host
