#include "winapi/network.h"

#include <gtest/gtest.h>

#include "winapi/base.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/network.h"
#include "winapi/security.h"
#include "winapi/sync.h"

namespace winapi {
namespace {

using namespace std::chrono_literals;
using Texts = std::vector<std::string>;

struct NetworkTest : testing::Test {
    ~NetworkTest() override { EXPECT_EQ(machine.OpenHandles(), Texts()); }

    // Returns "writable", "failed" or "" after one select with this timeout.
    std::string Probe(const char* host, const char* port, LONG seconds = 30) {
        addrinfo* found = nullptr;
        EXPECT_EQ(getaddrinfo(host, port, nullptr, &found), 0);
        const SOCKET probe = socket(found->ai_family, kSockStream, 0);
        ULONG on = 1;
        EXPECT_EQ(ioctlsocket(probe, kFionbio, &on), 0);
        EXPECT_EQ(connect(probe, found->ai_addr, sizeof(sockaddr_storage)), SOCKET_ERROR);
        EXPECT_EQ(WSAGetLastError(), WSAEWOULDBLOCK);
        freeaddrinfo(found);
        fd_set sets[3];
        for (fd_set& set : sets) FdSet(probe, &set);
        const timeval timeout{seconds, 0};
        machine.clock().RunThrough([&] { select(0, &sets[0], &sets[1], &sets[2], &timeout); });
        EXPECT_EQ(closesocket(probe), 0);
        return std::string(FdIsSet(probe, &sets[0]) ? "readable" : "") +
               (FdIsSet(probe, &sets[1]) ? "writable" : "") + (FdIsSet(probe, &sets[2]) ? "failed" : "");
    }

    Machine machine;
    Network& network = machine.network();
};

TEST_F(NetworkTest, ResolvesOnlyConfiguredNames) {
    network.hosts().Set("Six.example", {"2001:db8::6", "192.0.2.6"});
    EXPECT_EQ(network.hosts().Resolve("a.b.NORVANE.example"), Texts{HostNames::kMakerAddress});
    EXPECT_EQ(network.hosts().Resolve("::1"), Texts{"::1"});
    addrinfo* found = nullptr;
    for (const char* unknown : {"localhost", "notnorvane.example", ""})
        EXPECT_EQ(getaddrinfo(unknown, "80", nullptr, &found), WSAHOST_NOT_FOUND) << unknown;

    ASSERT_EQ(getaddrinfo("six.example", "80", nullptr, &found), 0);
    char text[46];
    EXPECT_STREQ(inet_ntop(found->ai_family, found->ai_addr->v6.sin6_addr, text, sizeof(text)),
                 "2001:db8::6");
    EXPECT_EQ(found->ai_next->ai_family, kAfInet);
    freeaddrinfo(found);
}

TEST_F(NetworkTest, ConnectsOnlyToAcceptingEndpoints) {
    network.SetEndpoint("2001:db8::6", 8080, Network::Endpoint::Silent);
    const auto start = machine.clock().Uptime();
    EXPECT_EQ(Probe("www.norvane.example", "443"), "writable");
    EXPECT_EQ(Probe("www.norvane.example", "444"), "failed");
    EXPECT_EQ(Probe("2001:db8::6", "8080", 1), "");
    EXPECT_EQ(Probe("2001:db8::6", "8080"), "failed");
    EXPECT_EQ(machine.clock().Uptime() - start, 22s);
    network.SetReach(Network::Reach::Local);
    EXPECT_EQ(Probe("www.norvane.example", "443"), "failed");
}

TEST_F(NetworkTest, ReportsAdapterChangesUntilCanceled) {
    std::vector<int> told;
    HANDLE notification;
    const auto note = [](void* list, MIB_IPINTERFACE_ROW*, MIB_NOTIFICATION_TYPE type) {
        static_cast<std::vector<int>*>(list)->push_back(type);
    };
    ASSERT_EQ(NotifyIpInterfaceChange(kAfUnspec, note, &told, FALSE, &notification), 0u);
    using enum Network::Reach;
    for (const auto reach : {Internet, Off, Local, Internet}) network.SetReach(reach);
    EXPECT_EQ(CancelMibChangeNotify2(notification), 0u);
    network.SetReach(Off);
    EXPECT_EQ(told, (std::vector{2, 1, 0}));
}

TEST_F(NetworkTest, TreatsAWaitingOrEndedThreadAsIdle) {
    HANDLE go = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    static std::atomic<bool> mayEnd;
    mayEnd = false;
    const auto run = [](void* event) {
        WaitForSingleObject(*static_cast<HANDLE*>(event), INFINITE);
        return mayEnd.wait(false), 0u;
    };
    const HANDLE thread{_beginthreadex(nullptr, 0, run, &go, 0, nullptr)};
    ASSERT_EQ(SetThreadDescription(thread, u"Worker"), S_OK);
    const auto now = std::chrono::steady_clock::now();
    EXPECT_TRUE(machine.clock().AwaitIdle(u"Worker", now + 60s));
    SetEvent(go);
    EXPECT_FALSE(machine.clock().AwaitIdle(u"Worker", now));
    mayEnd = true;
    mayEnd.notify_all();
    EXPECT_TRUE(machine.clock().AwaitIdle(u"Worker", now + 60s));
    for (const HANDLE handle : {thread, go}) CloseHandle(handle);
}

TEST_F(NetworkTest, KeepsTheAttributesOfAReplacedFile) {
    Files& files = machine.files();
    files.Write(u"C:\\old", "old");
    files.Write(u"C:\\new", "new");
    files.SetAttributes(u"C:\\old", FILE_ATTRIBUTE_READONLY);
    EXPECT_FALSE(ReplaceFileW(u"C:\\old", u"C:\\new", nullptr, 0, nullptr, nullptr));
    EXPECT_FALSE(ReplaceFileW(u"C:\\none", u"C:\\new", nullptr, 0, nullptr, nullptr));
    EXPECT_EQ(files.Read(u"C:\\old"), "old");

    files.SetAttributes(u"C:\\old", FILE_ATTRIBUTE_HIDDEN);
    EXPECT_TRUE(ReplaceFileW(u"C:\\old", u"C:\\new", nullptr, 0, nullptr, nullptr));
    EXPECT_EQ(files.Read(u"C:\\old"), "new");
    EXPECT_TRUE(GetFileAttributesW(u"C:\\old") & FILE_ATTRIBUTE_HIDDEN);
    EXPECT_FALSE(files.Exists(u"C:\\new"));
}

TEST_F(NetworkTest, ReturnsTheNeededSizeIfTheAddressBufferIsTooSmall) {
    ULONG size = 0;
    ASSERT_EQ(GetAdaptersAddresses(kAfUnspec, 0, nullptr, nullptr, &size), ERROR_BUFFER_OVERFLOW);
    std::vector<BYTE> buffer(size--);
    auto* const wired = reinterpret_cast<IP_ADAPTER_ADDRESSES*>(buffer.data());
    EXPECT_EQ(GetAdaptersAddresses(kAfUnspec, 0, nullptr, wired, &size), ERROR_BUFFER_OVERFLOW);
    ASSERT_EQ(GetAdaptersAddresses(kAfUnspec, 0, nullptr, wired, &size), 0u);
    EXPECT_STREQ(wired->AdapterName, "{0E7E0001-7C2E-4B9D-8E31-02AD00000000}");
    EXPECT_TRUE(wired->FirstUnicastAddress && !wired->FirstGatewayAddress && !wired->Next);

    size = 11;
    EXPECT_EQ(GetIpAddrTable(reinterpret_cast<MIB_IPADDRTABLE*>(buffer.data()), &size, FALSE),
              ERROR_INSUFFICIENT_BUFFER);
    EXPECT_EQ(size, 12u);
    machine.network().SetReach(Network::Reach::Off);
    EXPECT_EQ(GetAdaptersAddresses(kAfUnspec, 0, nullptr, nullptr, &size), ERROR_NO_DATA);
}

TEST_F(NetworkTest, LogsOnOnlyLocalAccountsWithTheRightPassword) {
    machine.accounts().SetPassword(u"User", u"right");
    const struct {
        const WCHAR *user, *domain, *password;
        bool works;
    } cases[] = {{u"user", u".", u"right", true},           {u"User", u"testpc", u"right", true},
                 {u"User@TESTPC", nullptr, u"right", true}, {u"User", u"other", u"right", false},
                 {u"User", u".", u"Right", false},          {u"Guest", u".", u"", false},
                 {u"Nobody", u".", u"right", false}};
    for (const auto& [user, domain, password, works] : cases) {
        HANDLE token{};
        ASSERT_EQ(LogonUserW(user, domain, password, 2, 0, &token), works);
        if (!works) {
            EXPECT_EQ(GetLastError(), ERROR_LOGON_FAILURE);
            continue;
        }
        TOKEN_ELEVATION_TYPE elevation{};
        EXPECT_TRUE(GetTokenInformation(token, TokenElevationType, &elevation, sizeof(elevation), nullptr));
        EXPECT_EQ(elevation, TokenElevationTypeLimited);
        CloseHandle(token);
    }
}

}  // namespace
}  // namespace winapi
