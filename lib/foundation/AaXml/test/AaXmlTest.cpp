/*
 * Checks the XML parser through its result code, the nodes it returns and the text they dump. The
 * parse helper ties the first two together: a document must exist exactly when the result is
 * success, and it then belongs to the caller. The tests run one well-formed document, a list of
 * damaged ones, 20000 random variations of a small document, and the deletion of a node in the
 * middle of a tree.
 */
#include "AaXml.h"

#include <gtest/gtest.h>
#include <memory>
#include <random>

static std::unique_ptr<AaGpuXmlNode> parse(const std::string& text,
                                           EAaGpuXmlParsingResult expected = AA_GPU_XML_SUCCESS)
{
    AaGpuXmlParser parser(0);
    // The tree is used after this function returns, so it must not depend on the parser, which is
    // destroyed here.
    std::unique_ptr<AaGpuXmlNode> document(parser.AaGpuXmlParse(text));
    EXPECT_EQ(expected, parser.AaGpuXmlGetLastResult()) << text.substr(0, 200);
    EXPECT_EQ(expected == AA_GPU_XML_SUCCESS, document != nullptr);
    return document;
}

TEST(AaXmlTest, AttributesAndChildrenFormOneChain)
{
    auto document =
        parse("<?xml version=\"1.0\"?>\n<!-- a <!-- nested --> one -->\r\n"
              "<a x=\"1\" y='2'> text <!-- x --><b/>ignored<c z = \"a &amp; b\">\n<d></d></c></a> trailing");
    ASSERT_TRUE(document);
    EXPECT_EQ("#document", document->AaGpuXmlGetName());
    AaGpuXmlNode* a = *document->AaGpuXmlGetFirstChildren();
    // The value is the trimmed text before the first child; "ignored" after the b element does not
    // join it.
    EXPECT_EQ("text", a->AaGpuXmlGetValue());
    std::string chain;
    for (AaGpuXmlNode* node = *a->AaGpuXmlGetFirstChildren(); node; node = node->AaGpuXmlGetNext())
        chain += node->AaGpuXmlGetName() + "=" + node->AaGpuXmlGetValue() + ",";
    EXPECT_EQ("x=1,y=2,b=,c=,", chain);
    EXPECT_EQ("<?xml version=\"1.0\"?>\n <a x=\"1\" y=\"2\">\n text\n  <b>\n  </b>\n  <c z=\"a & b\">\n   "
              "<d>\n   </d>\n"
              "  </c>\n </a>\n",
              document->AaGpuXmlDumpXml());
}

TEST(AaXmlTest, DamagedDocumentsGiveNothing)
{
    // A second root such as in "<a/><b/>" is refused, although the test above accepts plain text
    // after the root.
    for (const char* text : {"a", "<a", "<a><b></a></b>", "<a></a><b></b>", "<a/><b/>", "<a x=1></a>",
                             "<a x=\"1></a>", "<a x=\"1\" y></a>", "<a>&lt;</a>", "<a><b></a>", "<a", "<>",
                             "<a></a", "<a><b </a>", "<a x='1></a>", "</a>", "<a x=y\"1\"/>"})
        parse(text, AA_GPU_XML_ILLEGAL_STRUCTURE);
    parse("", AA_GPU_XML_EMPTY_DOCUMENT);
    std::string deep;
    // However deep the nesting, the unclosed elements must lead to a result code and not exhaust
    // the stack.
    for (int i = 0; i < 100000; ++i)
        deep += "<a>";
    parse(deep, AA_GPU_XML_ILLEGAL_STRUCTURE);
}

TEST(AaXmlTest, AnyInputEndsCleanly)
{
    const std::string good = "<a x=\"1\" y='2'>t<b/><!-- c --><c>&amp;</c></a>";
    // The fixed seed repeats the same inputs in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {
        std::string text = good;
        // The loop includes 0, so random() % 4 gives one to four changes.
        for (int changes = int(random() % 4); changes >= 0; --changes) {
            size_t at = random() % text.size();
            if (random() % 2)
                text[at] = "<>/=\"' a&;!-"[random() % 12];
            else
                text.erase(at, 1 + random() % 5);
            // On an empty text the modulo above would divide by zero.
            if (text.empty())
                text = "<";
        }
        AaGpuXmlParser parser(0);
        std::unique_ptr<AaGpuXmlNode> document(parser.AaGpuXmlParse(text));
        ASSERT_EQ(document != nullptr, parser.AaGpuXmlSucceeded());
        if (document)
            document->AaGpuXmlDumpXml();
    }
}

TEST(AaXmlTest, ADestroyedNodeIsUnlinked)
{
    auto document = parse("<a><b/><c><d/></c><e/></a>");
    AaGpuXmlNode* a = *document->AaGpuXmlGetFirstChildren();
    AaGpuXmlNode* b = *a->AaGpuXmlGetFirstChildren();
    // This deletes c together with its child d; b must then lead straight to e.
    delete b->AaGpuXmlGetNext();
    EXPECT_EQ("e", b->AaGpuXmlGetNext()->AaGpuXmlGetName());
    // The last position works as the end of the range, so the distance counts the remaining
    // children, b and e.
    EXPECT_EQ(2, std::distance(a->AaGpuXmlGetFirstChildren(), a->AaGpuXmlGetLastChildren()));
}
