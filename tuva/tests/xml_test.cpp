#include "tuva/xml.h"

#include <gtest/gtest.h>

#include <boost/property_tree/ptree.hpp>

#include "tuva/exception.h"

namespace tuva {
namespace {

std::string Repeated(std::string_view text, int times) {
    std::string all;
    for (int i = 0; i < times; ++i) all += text;
    return all;
}

TEST(XmlTest, KeepsTextAndDropsComments) {
    const auto tree = ReadXml("<?xml version='1.0'?><a b='1 &gt; 0'> x<!-- no --> <c/></a>");
    EXPECT_EQ(tree.get<std::string>("a"), " x ");
    EXPECT_EQ(tree.get<std::string>("a.<xmlattr>.b"), "1 > 0");
    EXPECT_EQ(tree.get_child("a").size(), 2);
    EXPECT_THROW(ReadXml("<a>"), boost::property_tree::ptree_error);
}

TEST(XmlTest, AcceptsManyElementsOnOneLevel) {
    const std::string items = Repeated("<item a='/>' b=\"'\"/><item>x</item><!-- <a><a> --><?p <a> ?>", 1000);
    EXPECT_EQ(ReadXml("<!DOCTYPE d [<!ELEMENT d>]><d>" + items + "</d>").get_child("d").size(), 2000);
}

TEST(XmlTest, RejectsDeepNestingDespiteMisleadingTags) {
    for (const char* level : {"<a>", "<a><!--</a>-->", "<a><![CDATA[</a>]]>", "<a><?p </a> ?>",
                              "<a><!DOCTYPE x [ > </a> [] ]>", "<a b='</a>'>", "<a' b = \"</a>'\" c='1'>",
                              "<a><!x </a>", "<a><!DOCTYPE[>", "<a><b></b<!-->", "<a><b/></a ><a><a>"})
        EXPECT_THROW(ReadXml(Repeated(level, 1000)), CheckFailedException) << level;
}

}  // namespace
}  // namespace tuva
