/*
 * Records that list their members in a macro get a runtime descriptor with their size, fields,
 * offsets and container operations. Generic code copies and compares values through it without
 * knowing their type, and the tests reach it through any_struct_t, Cast and Equal. The last test
 * turns to interface objects, which live as long as pointers to them exist.
 */
#include "tuva/structure.h"

#include <gtest/gtest.h>

#include "tuva/host/event_reports.h"
#include "tuva/object.h"
#include "tuva/variant.h"
#include "winapi/machine.h"

namespace tuva {
namespace {

struct Part {
    string16_t name;
    std::uint32_t status = 0;

    TUVA_RECORD(Part, 0x01, name, status)
};

// The tests index the descriptor's fields in the order of this list, so moving or inserting a
// member changes what they must expect.
struct Whole {
    bool on = true;
    vector_t<Part> parts;
    std::optional<std::uint8_t> kind;
    std::array<std::uint8_t, 16> id{};
    Part own;
    variant_t value;

    TUVA_RECORD(Whole, 0x02, on, parts, kind, id, own, value)
};

TEST(StructureTest, CreatesTheDescriptorFromTheDeclaration) {
    const SerObjDescriptor& whole = DescriptorOf<Whole>();
    EXPECT_EQ(whole.size, sizeof(Whole));
    ASSERT_EQ(whole.fields.size(), 6);
    EXPECT_EQ(whole.fields[0].type, 0x26);
    // A vector field carries the type id of its element record, here 0x01 from Part.
    EXPECT_EQ(whole.fields[1].type, 0x01);
    EXPECT_EQ(whole.fields[1].flags, 0x12000);
    EXPECT_EQ(&whole.fields[1].structure(), &DescriptorOf<Part>());
    EXPECT_EQ(whole.fields[3].flags, 0x4000);
    Whole object;
    EXPECT_EQ(whole.fields[4].offset,
              reinterpret_cast<char*>(&object.own) - reinterpret_cast<char*>(&object));

    const SerObjContainerOps& parts = *whole.fields[1].container;
    EXPECT_EQ(parts.Resize(&object.parts, 2), sOk);
    EXPECT_EQ(object.parts.size(), 2);
    void* item;
    // With two items the valid indexes are 0 and 1. A bad index and a null container both give an
    // error code.
    EXPECT_EQ(parts.GetItem(&object.parts, 2, &item), eInvalidArgument);
    EXPECT_EQ(parts.GetItem(nullptr, 0, &item), eInvalidArgument);
    const SerObjContainerOps& kind = *whole.fields[2].container;
    // An optional acts as a container of at most one item; resizing it to 1 creates a zero value.
    EXPECT_EQ(kind.Resize(&object.kind, 1), sOk);
    EXPECT_EQ(object.kind, 0);
}

TEST(StructureTest, ComparesListedMembersOfABaseClass) {
    LoginReport report;
    report.eventId = 7;
    // The copy keeps the value 7, so changing the report afterwards must show up as a difference.
    const any_struct_t copy(report);
    EXPECT_TRUE(Equal(copy.view(), {&report, &DescriptorOf<LoginReport>()}));
    report.eventId = 8;
    EXPECT_FALSE(Equal(copy.view(), {&report, &DescriptorOf<LoginReport>()}));
}

TEST(StructureTest, MakesDeepCopiesAndComparesContent) {
    Whole source;
    source.parts.push_back({u"a part with a long name", 7});
    // A record inside a variant makes copying and comparing go one level deeper.
    source.value = any_struct_t(Part{u"inner"});
    any_struct_t first(source);
    const any_struct_t second = first;
    EXPECT_NE(first.get(), second.get());
    EXPECT_TRUE(Equal(first.view(), second.view()));
    // If the two copies shared the vector, this change would reach both and they would still
    // compare equal.
    Cast<Whole>(first).parts[0].status = 8;
    EXPECT_FALSE(Equal(first.view(), second.view()));
    EXPECT_EQ(second.As<Part>(), nullptr);

    const winapi::Machine machine;
    try {
        Cast<Part>(second);
        FAIL();
    } catch (const exception& error) {
        // The exception carries the id of the record actually held, Whole, and not that of the
        // requested Part.
        EXPECT_EQ(std::get<std::uint32_t>(*error.FindProperty("tuva.typeid")), 0x02);
    }
}

struct IShape : IObject {
    static constexpr InterfaceId kIid{0x11};
};
// Circle lists only IRound and INamed, yet it must also answer for IShape, the base named by
// Extends.
struct IRound : IShape {
    using Extends = IShape;
    static constexpr InterfaceId kIid{0x12};
};
struct INamed : IObject {
    static constexpr InterfaceId kIid{0x13};
};
class Circle final : public Implements<IRound, INamed> {};

TEST(ObjectTest, ReturnsInterfacesAndCountsObjects) {
    const std::uint32_t before = ModuleObject::Count();
    {
        const InterfacePtr<INamed> named = Make<Circle>();
        EXPECT_EQ(ModuleObject::Count(), before + 1);
        const auto round = named.As<IRound>();
        EXPECT_TRUE(round);
        EXPECT_EQ(round.As<IShape>(), round);
        // The pointer starts as non-null, so finding null afterwards proves that a failed query
        // clears it.
        void* out = &out;
        EXPECT_EQ(round->QueryInterface(InterfaceId{0x99}, &out), eInterfaceNotSupported);
        EXPECT_EQ(out, nullptr);
    }
    EXPECT_EQ(ModuleObject::Count(), before);
}

}  // namespace
}  // namespace tuva
