#include <gtest/gtest.h>

#include "ostrel/blob.h"
#include "ostrel/record_info.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/request.h"
#include "ostrel/records/updater.h"
#include "ostrel/registry.h"

namespace ost {
namespace {

void FillFields(Serializable& record, const RecordInfo& info, int depth);

void FillValue(const FieldInfo& field, void* value, int depth) {
    if (field.flags & kHeldField) {
        auto request = std::make_unique<ItemRequest>();
        request->item = u"held";
        *static_cast<SerializablePtr*>(value) = std::move(request);
    } else if (field.IsRecord()) {
        FillFields(*static_cast<Serializable*>(value), field.record(), depth + 1);
    } else if (field.type == ValueType::Bytes) {
        *static_cast<Blob*>(value) = {1, 2, 3};
    } else if (field.type == ValueType::String) {
        *static_cast<String*>(value) = u"text";
    } else if (field.type == ValueType::String16) {
        *static_cast<tuva::string16_t*>(value) = u"wide";
    } else if (field.type == ValueType::Bool) {
        *static_cast<bool*>(value) ^= true;
    } else {
        ++*static_cast<std::uint8_t*>(value);
    }
}

// Changes the fields from their default values.
void FillFields(Serializable& record, const RecordInfo& info, int depth = 0) {
    for (const FieldInfo& field : info.fields) {
        void* value = field.In(record);
        if (!field.elements) {
            FillValue(field, value, depth);
        } else if (depth < 3) {
            for (std::size_t i = 0; i < 2; ++i) {
                void* element;
                ASSERT_EQ(field.elements->Resize(value, i + 1), tuva::sOk);
                ASSERT_EQ(field.elements->GetItem(value, i, &element), tuva::sOk);
                FillValue(field, element, depth);
            }
        }
    }
}

TEST(RecordsTest, CopiesComparesAndStoresEveryRecordCompletely) {
    for (const auto& infoOf : kSharedRecords) {
        const RecordInfo& info = infoOf();
        SCOPED_TRACE(info.name);
        const auto fresh = CreateRecord(info.id), full = CreateRecord(info.id);
        ASSERT_TRUE(fresh);
        EXPECT_EQ(fresh->GetTypeId(), info.id);
        FillFields(*full, info);
        EXPECT_EQ(Compare(*fresh, *full), eNotMatched);

        Blob blob;
        ASSERT_EQ(Serialize(*full, blob), sOk);
        SerializablePtr read;
        ASSERT_EQ(Deserialize(read, blob), sOk);
        EXPECT_EQ(Compare(*full, *read), sOk);
        RegistryKey key;
        WriteRecord(*full, key);
        const auto stored = CreateRecord(info.id);
        EXPECT_EQ(ReadRecord(*stored, key), sOk);
        EXPECT_EQ(Compare(*full, *stored), sOk);
        EXPECT_EQ(Compare(*full, *full->Clone()), sOk);
        EXPECT_EQ(fresh->Assign(*full, true), sOk);
        EXPECT_EQ(Compare(*full, *fresh), sOk);
        EXPECT_EQ(full->Assign(*full, true), sOk);
        EXPECT_EQ(Compare(*full, *fresh), sOk);
    }
}

TEST(RecordsTest, AssignsTheMembersThatBothRecordsHave) {
    cBLSettings product;
    cBLSettingsBase base;
    base.autoStart = 7;
    EXPECT_EQ(product.Assign(base, true), eOtherRecordType);
    EXPECT_EQ(product.Assign(base, false, true), sOk);
    EXPECT_EQ(product.autoStart, 1);
    product.value632 = 5;
    EXPECT_EQ(product.Assign(base, false), sOk);
    EXPECT_EQ(product.autoStart, 7);
    EXPECT_EQ(product.value632, 5);
    EXPECT_EQ(AclRule().Assign(base, false), eInvalidType);
    EXPECT_EQ(base.Assign(product, true), sOk);

    cProfileEx tree;
    tree.children.emplace_back().name = u"child";
    EXPECT_EQ(tree.Assign(cProfileEx(tree.children[0]), true), sOk);
    tree.children.emplace_back().name = u"inner";
    EXPECT_EQ(tree.Assign(tree.children[0], true), sOk) << "a part of itself";
    EXPECT_EQ(tree.name, u"inner");
    EXPECT_TRUE(tree.children.empty());
}

TEST(RecordsTest, CreatesProductSettingsWithTheirDefaults) {
    const cBLSettings settings;
    EXPECT_EQ(settings.GetSize(), 636);
    for (const std::uint32_t id : {0x220100u, 0x220400u, 0x200u, 0x600u, 0xFFFFFFFFu})
        EXPECT_TRUE(settings.isBasedOn(TypeId{id})) << id;
    EXPECT_FALSE(settings.isBasedOn(cCfg::kTypeId));
    EXPECT_EQ(settings.passwordProtection.protectedAreas, 0x8080D10F);

    std::size_t entries = 0, empty = 0;
    const SettingsFlagEntry* group7 = nullptr;
    for (const SettingsFlagGroup& group : settings.flagTable.groups) {
        empty += group.items.empty();
        for (const SettingsFlagItem& item : group.items) entries += item.entries.size();
        if (group.groupId == 7) group7 = &group.items.at(0).entries.at(0);
    }
    EXPECT_EQ(settings.flagTable.groups.size(), 30);
    EXPECT_EQ(empty, 7);
    EXPECT_EQ(entries, 454);
    ASSERT_TRUE(group7);
    EXPECT_EQ(group7->settingId, 651);
    EXPECT_EQ(group7->flags.flag0 + 2 * group7->flags.flag1 + 4 * group7->flags.flag2, 5);
}

TEST(BlobTest, RejectsDamagedBytesWithoutChangingTheRecord) {
    cProfileEx profile;
    profile.name = u"Updater";
    profile.cfg.settings = std::make_unique<UpdaterTaskSettings>();
    profile.children.emplace_back().name = u"child";
    Blob whole;
    ASSERT_EQ(Serialize(profile, whole), sOk);

    auto held = std::make_unique<cProfileEx>();
    held->name = u"held";
    SerializablePtr holder(std::move(held));
    const Serializable* const object = holder.get();
    const auto refused = [&](std::span<const std::uint8_t> bytes) {
        const bool failed = Failed(Deserialize(holder, bytes));
        return failed && holder.get() == object && holder.As<cProfileEx>()->name == u"held";
    };
    for (std::size_t size = 0; size < whole.size(); ++size)
        ASSERT_TRUE(refused(std::span(whole).first(size))) << size;
    Blob longer = whole;
    longer.push_back(0);
    EXPECT_TRUE(refused(longer));
    for (std::size_t at = 0; at + 4 <= whole.size(); ++at) {
        Blob damaged = whole;
        std::fill_n(damaged.begin() + at, 4, 0xFF);
        SerializablePtr any;
        static_cast<void>(Deserialize(any, damaged));  // must end, and read only these bytes
    }
    ASSERT_EQ(Deserialize(holder, whole), sOk);
    EXPECT_EQ(holder.get(), object);
    EXPECT_EQ(holder.As<cProfileEx>()->children.at(0).name, u"child");

    cProfileEx deep;
    for (int i = 0; i < 40; ++i) {
        cProfileEx parent;
        parent.children.push_back(std::move(deep));
        deep = std::move(parent);
    }
    EXPECT_EQ(Serialize(deep, whole), eInvalidSize);
}

TEST(BlobTest, WritesInOutParametersBackToTheBlob) {
    Blob blob;
    {
        auto nothing = BlobObjectHolder::InOut(blob);
    }
    EXPECT_TRUE(blob.empty());
    PutToBlob(ItemRequest(), blob);
    const Blob before = blob;
    {
        BlobObjectHolder::In(blob).record().As<ItemRequest>()->item = u"in";
    }
    EXPECT_EQ(blob, before);
    {
        BlobObjectHolder::InOut(blob).record().As<ItemRequest>()->item = u"out";
    }
    SerializablePtr read;
    GetFromBlob(blob, read);
    EXPECT_EQ(read.As<ItemRequest>()->item, u"out");
}

}  // namespace
}  // namespace ost
