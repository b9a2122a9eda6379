// Surveys that are offered after several successful connections.
#pragma once

#include "tuva/structure.h"

namespace ipm::license_notification {

// Text and appearance of the question. Only the user interface interprets the numbers.
struct MessageBoxSettings {
    tuva::string8_t text;
    std::uint16_t number1 = 0, number2 = 0;
    std::uint8_t number3 = 0;
    std::uint32_t number4 = 0, number5 = 0, number6 = 0;
    TUVA_RECORD(MessageBoxSettings, 0x26113741, text, number1, number2, number3, number4, number5, number6)
};

// A survey published by the vendor.
struct LicenseNotification {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::any_struct_t messageBoxSettings;
    TUVA_RECORD(LicenseNotification, 0x964515EE, contentId, disableShow, messageBoxSettings)
};

}  // namespace ipm::license_notification

namespace bl::vpn_features {

// The question for the user interface: the members of the base, with a different record ID.
struct SurveyMessageBox : ipm::license_notification::MessageBoxSettings {
    static constexpr tuva::SerId kSerId{0xA5539545};
    static constexpr char kSerName[] = "SurveyMessageBox";
};

// Called by the user interface that shows the survey.
struct IUserSurvey : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2138E56B};
    virtual tuva::result_t OnSurveyCompleted() = 0;  // the survey is never shown again
    virtual tuva::result_t OnSurveyDeclined() = 0;   // the survey may be shown again later
};

}  // namespace bl::vpn_features
