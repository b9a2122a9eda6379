// Settings of the profile "hips", which control what applications may do with resources. Members named
// "value" are only stored, for the component that enforces the rules.
#pragma once

#include "ostrel/records/config.h"

namespace ost {

// --- Details of resources

struct HipsPathDetails : Record<HipsPathDetails, 0xBF8D0000> {
    String path;  // path of an application
    std::uint32_t value1 = 0, value2 = 0;
    OST_RECORD(HipsPathDetails, path, value1, value2)
};
struct HipsFlaggedTextsDetails : Record<HipsFlaggedTextsDetails, 0xBF8D0100> {
    String text1, text2;
    std::uint8_t value1 = 0, value2 = 0;
    OST_RECORD(HipsFlaggedTextsDetails, text1, text2, value1, value2)
};
struct HipsTextsDetails : Record<HipsTextsDetails, 0xBF8D0A00> {
    String text1, text2;
    OST_RECORD(HipsTextsDetails, text1, text2)
};
// For privileges, the number identifies the privilege.
struct HipsNumberDetails : Record<HipsNumberDetails, 0xBF8D0C00> {
    std::uint32_t number = 0;
    OST_RECORD(HipsNumberDetails, number)
};
struct HipsNumberDetails2 : Record<HipsNumberDetails2, 0xBF8D0E00> {
    std::uint32_t number = 0;
    OST_RECORD(HipsNumberDetails2, number)
};
struct HipsNumberDetails3 : Record<HipsNumberDetails3, 0xBF8D1200> {
    std::uint32_t number = 0;
    OST_RECORD(HipsNumberDetails3, number)
};

// Marks the IDs of items that the user created, and of duplicates that a merge renumbered. In hashes
// (HipsApplication::kCalculated), this bit has no meaning.
inline constexpr std::uint32_t kHipsUserPrefix = 0x40000000;

struct HipsResource : Record<HipsResource, 0xBF8D0B00> {
    // IDs
    static constexpr std::uint32_t kRoot = 1;
    static constexpr std::uint32_t kPrivileges = 6;
    static constexpr std::uint32_t kWebServices = 7;
    static constexpr std::uint32_t kExcludes = 5004;
    static constexpr std::uint32_t kProtectedApplications = 0x20000000;
    // Flags
    static constexpr std::uint32_t kKind = 0x1F;
    static constexpr std::uint32_t kPrivilegeKind = 5;
    static constexpr std::uint32_t kEnabled = 0x20;
    static constexpr std::uint32_t kUserCreated = 0x400;

    std::uint32_t id = 0, parentId = 0;
    tuva::vector_t<HipsResource> children;
    std::uint32_t flags = 0;
    String name;
    SerializablePtr details;
    OST_RECORD(HipsResource, id, parentId, children, flags, name, details)
};

// An application, or a group of applications.
struct HipsApplication : Record<HipsApplication, HashName("HipsApplication")> {
    static constexpr std::uint64_t kRoot = 0x80000001;
    static constexpr std::uint64_t kCalculated = 1ull << 63;  // marks a hash; other bits have no meaning
    // Flags
    static constexpr std::uint64_t kUserEntry = 0x1;
    static constexpr std::uint64_t kFixedId = 0x10000;
    static constexpr std::uint64_t kHasRelatedIds = 0x200000;
    static constexpr std::uint64_t kNetwork = 0x20000000;

    static constexpr bool IsGroupId(std::uint64_t id) { return (id & 0x80000000) && !(id & kCalculated); }
    bool IsGroup() const { return IsGroupId(id); }

    std::uint64_t id = 0, parentId = 0;
    tuva::vector_t<HipsApplication> children;
    std::uint64_t flags = 0;
    String name;  // an application's path or command line
    tuva::vector_t<std::uint64_t> relatedIds;
    OST_RECORD(HipsApplication, id, parentId, children, flags, name, relatedIds)
};

struct HipsRule : Record<HipsRule, 0xBF8D0600> {
    static constexpr std::uint32_t kChangedByUser = 0x6;  // either bit is enough

    std::uint32_t id = 0, flags = 0, type = 0;
    std::uint64_t applicationId = 0;  // 0 for any
    std::uint32_t resourceId = 0;
    std::uint32_t resource2Id = 0;  // 0 for none
    std::uint32_t value = 0;
    OST_RECORD(HipsRule, id, flags, type, applicationId, resourceId, resource2Id, value)
};

struct HipsSettings : Record<HipsSettings, 0xBF8D5000, 0, TaskSettings> {
    HipsSettings() {
        resources.id = resources.parentId = HipsResource::kRoot;
        applications.id = applications.parentId = HipsApplication::kRoot;
    }

    HipsResource resources;
    HipsApplication applications;
    tuva::vector_t<HipsRule> rules;
    tuva::vector_t<HipsRule> shippedRules;  // before the user's rules were merged in
    std::uint32_t value1 = 0, value2 = 0, value3 = 0, value4 = 0, value5 = 0, value6 = 0;
    std::uint32_t m_FileAndRegState = 0, m_DevicesState = 0, m_PermissionsState = 0;
    std::uint64_t m_nFlags = 0;
    std::uint64_t m_DefaultGr = 0;  // ID of a group, or one of the fixed values 0 to 3
    std::uint64_t m_uncategorizedGroupId = 0;
    std::uint32_t m_AnalyzeTimeOut = 0;
    std::uint32_t m_videoCamAccessControlMode = 0, m_audioAccessControlMode = 0;
    std::uint32_t m_videoCamControlled = 0, m_audioControlled = 0;
    OST_RECORD(HipsSettings, resources, applications, rules, shippedRules, value1, value2, value3, value4,
               value5, value6, m_FileAndRegState, m_DevicesState, m_PermissionsState, m_nFlags, m_DefaultGr,
               m_uncategorizedGroupId, m_AnalyzeTimeOut, m_videoCamAccessControlMode,
               m_audioAccessControlMode, m_videoCamControlled, m_audioControlled)
};

}  // namespace ost
