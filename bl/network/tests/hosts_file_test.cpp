#include "bl/network/hosts_file.h"

#include "threads/fixtures.h"
#include "tuva/utf8.h"

namespace bl::network {
namespace {

constexpr char16_t kHosts[] = u"C:\\Windows\\System32\\drivers\\etc\\hosts";
constexpr char kRedirected[] = "# mine\r\n1.2.3.4 s1.maker.example\r\n";

struct HostsFileTest : SitesFixture {
    HostsFileTest() {
        Register(kHostFileController);
        WriteConfig(
            Config(R"(<site url="HTTPS://S1.Maker.example:443/x"/>)", R"(<site url="plain.example"/>)"));
    }
    result_t Check() { return Get<IHostFileController>()->CheckHostsFile(bad); }
    result_t Cure() { return Get<IHostFileController>()->CureHostsFile(); }

    tuva::vector_t<tuva::string16_t> bad;
};

TEST_F(HostsFileTest, RemovesOnlyLinesThatRedirectTheVendorsSites) {
    using namespace std::string_literals;
    const std::pair<std::string, bool> lines[] = {
        {"\xEF\xBB\xBF# s1.maker.example\r\n", false},
        {"1.2.3.4 s1.maker.example # why\r\n", true},
        {"#1.2.3.4 s1.maker.example\n", false},
        {"1.2.3.4#x s1.maker.example\n", false},
        {" \t::1\t\tS1.MAKER.example#x\n", true},
        {"1.2.3.4 http://plain.example:80/path\n", true},
        {"1.2.3.4 maker.example alias\n", true},  // a parent domain
        {"10.0.0.5 s1 # my nas\n", false},
        {"10.0.0.5 example\n", false},
        {"10.0.0.5 aker.example\n", false},
        {"1.2.3.4 other.test s1.maker.example\n", false},
        {"1.2.3.4 www.plain.example\n", false},
        {"plain.example\n", false},
        {"1.2.3.4 \r\n", false},
        {"1.2.3.4 /\n", false},
        {"\n", false},
        {"1.2.3.4 plain.example # f\xFCr mich\n", true},  // not UTF-8
        {"1.2.3.4 other.test # f\xFCr mich\n", false},
        {"\0\x01 \0\n"s, false},
    };
    for (const auto& [last, lastIsBad] : {std::pair("1 plain.example", true), {"1 other.test", false}}) {
        std::string all, rest;
        tuva::vector_t<tuva::string16_t> expected;
        const auto add = [&](const std::string& line, bool isBad) {
            all += line;
            if (isBad) expected.push_back(tuva::text::DecodeUtf8OrBytes(line));
            if (!isBad) rest += line;
        };
        for (const auto& [line, isBad] : lines) add(line, isBad);
        add(last, lastIsBad);
        machine.files().Write(kHosts, all);

        EXPECT_EQ(Check(), sOk);
        EXPECT_EQ(bad, expected);
        EXPECT_EQ(Cure(), sOk);
        EXPECT_EQ(machine.files().Read(kHosts), rest);
    }
}

TEST_F(HostsFileTest, KeepsTheFilesPermissions) {
    machine.files().Write(kHosts, kRedirected);
    const winapi::SecurityInfo security{
        winapi::kAdministrators, true, true, {{.mask = 0x1F01FF, .sid = winapi::kLocalSystem}}};
    machine.files().SetSecurity(kHosts, security);
    EXPECT_EQ(Cure(), sOk);
    EXPECT_EQ(machine.files().Read(kHosts), "# mine\r\n");
    EXPECT_EQ(machine.files().SecurityOf(kHosts).entries, security.entries);
    EXPECT_EQ(machine.files().SecurityOf(kHosts).owner, security.owner);
}

TEST_F(HostsFileTest, KeepsTheFileWhenCuringFails) {
    const std::pair<const char*, winapi::Fault> faults[] = {
        {"ReadFile", {.error = 5, .about = "hosts"}},     {"ReadFile", {.about = "hosts", .transfer = 0}},
        {"CreateFileW", {.error = 5, .about = "hosts."}}, {"WriteFile", {.error = 112, .about = "hosts"}},
        {"WriteFile", {.about = "hosts", .transfer = 3}}, {"ReplaceFileW", {.error = 32}},
    };
    machine.files().Write(kHosts, kRedirected);
    for (const auto& [function, fault] : faults) {
        machine.Fail(function, fault);
        EXPECT_TRUE(Failed(Cure())) << function;
        EXPECT_EQ(machine.files().Read(kHosts), kRedirected) << function;
        const std::filesystem::directory_iterator folder(machine.files().NativePath(kHosts).parent_path());
        EXPECT_EQ(std::distance(folder, {}), 1) << function;
    }
}

TEST_F(HostsFileTest, FailsWithoutTheHostsFileOrTheSites) {
    EXPECT_TRUE(Failed(Cure()));
    EXPECT_FALSE(machine.files().Exists(kHosts));
    EXPECT_THAT(Traces(), HasSubstr("Can't open C:\\Windows\\system32\\drivers\\etc\\hosts"));

    machine.files().Write(kHosts, kRedirected);
    const std::string packed = host::Pack(Config(R"(<site url="s1.maker.example"/>)"));
    for (const std::string& config :
         {Config(""), std::string("<config"), packed.substr(0, packed.size() - 4)}) {
        WriteConfig(config, u"config.xms");
        EXPECT_TRUE(Failed(Check()));
        EXPECT_TRUE(Failed(Cure()));
        EXPECT_EQ(machine.files().Read(kHosts), kRedirected);
    }
    WriteConfig(packed, u"config.XMS");
    EXPECT_EQ(Check(), sOk);
    EXPECT_EQ(bad.size(), 1);
}

}  // namespace
}  // namespace bl::network
