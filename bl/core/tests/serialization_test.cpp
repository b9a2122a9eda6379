#include "bl/core/serialization.h"

#include <gtest/gtest.h>

#include "host/framework/allocator.h"
#include "host/framework/documents.h"
#include "host/framework/meta_info.h"
#include "host/framework/serializer.h"
#include "host/ostrel/ostrel.h"
#include "tuva/host/json.h"
#include "tuva/testing.h"
#include "winapi/machine.h"

namespace product_platform {
namespace {

using namespace tuva;

struct Station {
    string8_t name;
    vector_t<std::uint32_t> channels;
    TUVA_RECORD(Station, 0x33333333, name, channels)
};

struct SerializationTest : ::testing::Test {
    SerializationTest() {
        const auto types = Make<host::MetaInfoProvider>(std::vector{&DescriptorOf<Station>()});
        locator->Add(InterfacePtr<ITracer>(tracer));
        locator->Add(InterfacePtr<IAllocator>(Make<host::Allocator>()));
        locator->Add(InterfacePtr<IMetaInfoProvider>(types));
        serializer = Make<host::Serializer>(types);
        locator->Add(InterfacePtr<IBinarySerializer>(serializer));
        locator->Add(InterfacePtr<IStorageSerializer2>(serializer));
        const auto json = Make<host::JsonStorageFactory>();
        locator->Add(InterfacePtr<IJsonStorageFactory>(json));
        locator->Add(InterfacePtr<IJsonStorageFactory2>(json));
    }

    winapi::Machine machine;
    const InterfacePtr<tuva::testing::RecordingTracer> tracer = Make<tuva::testing::RecordingTracer>(300);
    const InterfacePtr<tuva::testing::Locator> locator = Make<tuva::testing::Locator>();
    InterfacePtr<host::Serializer> serializer;
    const Station station{"Nord", {1, 6}};
    const anydescrptr_t view{&station, &DescriptorOf<Station>()};
};

TEST_F(SerializationTest, SerializesStructuresToBytes) {
    vector_t<std::uint8_t> bytes;
    EXPECT_EQ(BinarySerializer(*locator).Serialize(station, bytes), sOk);
    Station read;
    EXPECT_EQ(serializer->Deserialize(&read, DescriptorOf<Station>(), bytes.data(), bytes.size()), sOk);
    EXPECT_TRUE(Equal({&read, view.descriptor}, view));
}

class NothingSerializer final : public Implements<IBinarySerializer> {
public:
    result_t Serialize(const void*, const SerObjDescriptor&, const abi_v1_allocator&, void**,
                       std::uint32_t&) override {
        return sOk;
    }
    result_t Deserialize(void*, const SerObjDescriptor&, const void*, std::uint32_t) override { return sOk; }
};

TEST_F(SerializationTest, TracesFailuresAndKeepsTheOldBytes) {
    vector_t<std::uint8_t> bytes = {7};
    locator->Remove(IMetaInfoProvider::kIid);
    EXPECT_TRUE(Failed(BinarySerializer(*locator).Serialize(station, bytes)));
    EXPECT_EQ(tracer->lines().size(), 1);

    locator->Add(InterfacePtr<IBinarySerializer>(Make<NothingSerializer>()));
    EXPECT_EQ(BinarySerializer(*locator).Serialize(station, bytes, view.descriptor), eUnspecifiedError);
    EXPECT_EQ(tracer->lines().back(), "Failed to serialize data");
    EXPECT_EQ(bytes.size(), 1);
}

TEST_F(SerializationTest, FormatsStructuresForTraces) {
    const auto traced = [&] { return tuva::testing::Traced([&](auto& out) { out << Formatted{view}; }); };
    EXPECT_EQ(traced(), "{serializable structure}");
    EXPECT_THROW(FormatSerializable(view), GetInterfaceException);

    host::OstrelFramework framework({locator.get(), u"C:\\profiles.dat"});
    ost::SetRoot(&framework.root());
    EXPECT_EQ(FormatSerializable(view), R"({"name":"Nord","channels":[1,6]})");
    EXPECT_EQ(traced(), R"({"name":"Nord","channels":[1,6]})");
    ost::SetRoot(nullptr);
}

TEST_F(SerializationTest, ReadsStructuresFromForeignJson) {
    Station read{"kept", {}};
    DeserializeJson(*locator, R"({"channels":[3], "unknown":{}})", read);
    EXPECT_EQ(read.name, "kept");
    EXPECT_EQ(read.channels, vector_t<std::uint32_t>{3});
    try {
        DeserializeJson(*locator, R"({"channels":[4, "x"]})", read);
        FAIL();
    } catch (const CheckResultFailedException& error) {
        EXPECT_EQ(
            error.GetDescription(),
            u"Deserialize, Object name: Station, Field name: channels, Index: 1: 0x8000005d (Invalid type)");
    }
    EXPECT_EQ(read.channels, vector_t<std::uint32_t>{3});
}

}  // namespace
}  // namespace product_platform
