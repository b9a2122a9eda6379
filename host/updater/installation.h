// Installs what updates need on the machine.
#pragma once

namespace host::updater {

// For Windows Installer and the patches that it installs.
inline constexpr char16_t kProductCode[] = u"{5E0B7C42-91AD-4F36-B8C7-21D26A0F4E94}";
inline constexpr char16_t kPatchFamily[] = u"VespPatches";
inline constexpr char16_t kPatchFolder[] = u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Updates\\Patches";

void Install();
void InstallBuildLibrary();

}  // namespace host::updater
