#include "host/framework/serializer.h"

#include <gtest/gtest.h>

#include "host/framework/documents.h"
#include "host/framework/meta_info.h"
#include "winapi/machine.h"

namespace host {
namespace {

using namespace tuva;

enum class Color : std::uint8_t { Red, Green };

struct Part {
    string8_t name;
    std::int64_t weight = -1;
    TUVA_RECORD(Part, 0x11111111, name, weight)
};

struct Whole {
    string16_t title;
    bool ready = true;
    Color color = Color::Red;
    double ratio = 0;
    DateTime time;
    std::array<std::uint8_t, 4> id{};
    vector_t<std::uint8_t> data = {1};
    vector_t<string16_t> words = {u"default"};
    vector_t<Part> parts;
    std::optional<std::uint32_t> limit;
    std::optional<Part> spare;
    Part main;
    variant_t value;
    any_struct_t extra;
    vector_t<any_struct_t> extras;
    TUVA_RECORD(Whole, 0x22222222, title, ready, color, ratio, time, id, data, words, parts, limit, spare,
                main, value, extra, extras)
};

struct OldWhole {
    string8_t title;
    std::uint64_t limit = 0;
    bool forgotten = true;
    TUVA_RECORD(OldWhole, 0x22222222, title, limit, forgotten)
};

Whole Filled() {
    Whole whole;
    whole.title = u"\u00DCber \"alles\"\n\xD83D\xDE00 ";
    whole.ready = false;
    whole.color = Color::Green;
    whole.ratio = 0.1;
    whole.time = DateTime::Invalid();
    whole.id = {0, 1, 0xFE, 0xFF};
    whole.data = {};
    whole.words = {u"", u" two\r\n", u" "};
    whole.parts = {{"a", 1}, {"b", std::numeric_limits<std::int64_t>::min()}};
    whole.limit = 0;
    whole.spare = Part{"spare", 2};
    whole.main.name = " <&> ";
    whole.value = std::uint16_t{7};
    whole.extra = any_struct_t(Part{"extra", 3});
    whole.extras = {any_struct_t(), any_struct_t(Part{"more", 4})};
    return whole;
}

template <class T>
anydescrptr_t View(const T& structure) {
    return {&structure, &DescriptorOf<T>()};
}

struct SerializerTest : testing::Test {
    vector_t<std::uint8_t> ToBytes(anydescrptr_t structure) {
        vector_t<std::uint8_t> bytes;
        IBufferSerializer::Error error;
        EXPECT_EQ(serializer->Serialize(structure, bytes, error), sOk);
        return bytes;
    }
    // Writes the structure to a document, and expects to read the same.
    void ExpectToSurvive(const Whole& whole, const std::function<InterfacePtr<IStorage>(IIO*, bool)>& open) {
        string8_t text;
        const auto io = CreateIOFromBuffer(text);
        const auto written = open(io.get(), false);
        EXPECT_EQ(serializer->Serialize(View(whole), written.get(), nullptr), sOk);
        EXPECT_EQ(written->Flush(), sOk);
        any_struct_t read((Whole()));
        EXPECT_EQ(serializer->Deserialize(read, open(io.get(), true).get(), nullptr), sOk);
        EXPECT_TRUE(Equal(read.view(), View(whole))) << text;
    }

    winapi::Machine machine;
    InterfacePtr<MetaInfoProvider> types =
        Make<MetaInfoProvider>(std::vector{&DescriptorOf<Part>(), &DescriptorOf<Whole>()});
    InterfacePtr<Serializer> serializer = Make<Serializer>(types);
};

TEST_F(SerializerTest, RestoresStructuresFromBytes) {
    for (const Whole& whole : {Whole(), Filled()}) {
        void* buffer = nullptr;
        std::uint32_t size = 0;
        EXPECT_EQ(serializer->Serialize(&whole, DescriptorOf<Whole>(), {}, &buffer, size), sOk);
        Whole read;
        EXPECT_EQ(serializer->Deserialize(&read, DescriptorOf<Whole>(), buffer, size), sOk);
        EXPECT_TRUE(Equal(View(read), View(whole)));
        abi_v1_allocator().deallocate(buffer);

        any_struct_t any;
        IBufferSerializer::Error error;
        EXPECT_EQ(serializer->Deserialize(any, ToBytes(View(whole)), error), sOk);
        EXPECT_TRUE(Equal(any.view(), View(whole)));
    }
}

TEST_F(SerializerTest, RestoresStructuresFromJson) {
    const auto factory = Make<JsonStorageFactory>();
    for (const bool pretty : {false, true}) {
        for (const Whole& whole : {Whole(), Filled()}) {
            ExpectToSurvive(whole, [&](IIO* io, bool read) {
                InterfacePtr<IStorage> storage;
                EXPECT_EQ(read ? factory->OpenJsonStorage(io, true, storage)
                               : factory->CreateJsonStorage(io, pretty, storage),
                          sOk);
                return storage;
            });
        }
    }
}

TEST_F(SerializerTest, RestoresStructuresFromXml) {
    const auto factory = Make<XmlStorageFactory>();
    for (const Whole& whole : {Whole(), Filled()}) {
        ExpectToSurvive(whole, [&](IIO* io, bool read) {
            InterfacePtr<IStorage> storage;
            EXPECT_EQ(factory->CreateXmlStorageFromIO(io, read, storage), sOk);
            return storage;
        });
    }
}

TEST_F(SerializerTest, ReadsRecordsOfOtherVersions) {
    OldWhole old;
    old.title = "old";
    old.limit = 5;
    any_struct_t read((Whole()));
    IBufferSerializer::Error error;
    EXPECT_EQ(serializer->Deserialize(read, ToBytes(View(old)), error), sOk);
    EXPECT_EQ(Cast<Whole>(read).title, u"old");
    EXPECT_EQ(Cast<Whole>(read).limit, 5);
    EXPECT_EQ(Cast<Whole>(read).words.size(), 1);

    old.limit = std::uint64_t{1} << 32;
    EXPECT_EQ(serializer->Deserialize(read, ToBytes(View(old)), error), eInvalidType);
    string16_t message;
    EXPECT_EQ(error->GetMessage(message), sOk);
    EXPECT_EQ(message, u"Whole.limit: Invalid type");
    EXPECT_EQ(Cast<Whole>(read).limit, 5);
}

TEST_F(SerializerTest, KeepsTheStructureWhenReadingFails) {
    const auto bytes = ToBytes(View(Filled()));
    const Whole before;
    const auto read = [&](const vector_t<std::uint8_t>& damaged) {
        Whole whole;
        const result_t result =
            serializer->Deserialize(&whole, DescriptorOf<Whole>(), damaged.data(), damaged.size());
        EXPECT_TRUE(Succeeded(result) || Equal(View(whole), View(before)));
        return result;
    };
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        auto damaged = bytes;
        damaged[i] ^= 0xFF;
        std::ignore = read(damaged);
    }
    auto cut = bytes;
    cut.pop_back();
    EXPECT_EQ(read(cut), eInvalidSize);
    EXPECT_EQ(read(ToBytes(View(Part()))), eInvalidType);
}

}  // namespace
}  // namespace host
