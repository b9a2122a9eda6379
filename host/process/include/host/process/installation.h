// Where the product is installed, and how a folder does its share of a setup program's work.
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
inline constexpr char16_t kDataRoot[] = u"C:\\ProgramData\\NorvaneLab\\QMX21.26";
inline constexpr char16_t kDataFolder[] = u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Data";
inline constexpr char16_t kStoragesName[] = u"Storage";  // a folder in that one, made after the installation
inline constexpr char16_t kTextsFolder[] = u"C:\\Program Files\\Product\\Localization";

// Of a file in a folder, or of a key below another.
std::u16string PathIn(std::u16string_view folder, std::u16string_view name);

// Removes the folder with its content, unless the system or the administrators own it.
void RemoveFolderOfUser(std::u16string_view folder);

enum class Readers { Administrators, Users };
// Makes the folder, unless it is there. All below inherits that only the system and administrators write.
void InstallFolder(std::u16string_view folder, Readers readers);

// These leave alone what is there already.
void InstallVariable(std::u16string_view name, std::u16string_view value);
void InstallFile(std::u16string_view folder, std::u16string_view name, std::string_view content);
// But an upgrade brings its own files of the program: `install` writes them over those that are there.
void InstallOver(const std::function<void()>& install);

}  // namespace host
