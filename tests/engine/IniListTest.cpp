#include "engine/model/values/IniFileEnumSection.h"

#include <gtest/gtest.h>

#include <filesystem>

using namespace NE;

namespace {

struct IniListTest : testing::Test
{
    ~IniListTest() override { std::filesystem::remove_all(folder); }
    static std::string MakeFolder()
    {
        std::string name = std::filesystem::temp_directory_path() / "solvio-test-XXXXXX";
        return mkdtemp(name.data());
    }

    std::string Entries()
    {
        std::string text;
        for (int i = 0; i < list.GetCount(); ++i)
            text += list.GetEntry(i).value_or("-") + ' ';
        return text;
    }
    const std::string folder = MakeFolder();
    CIniFile file{ folder + "/lists.ini" };
    CIniFileEnumSection list{ file, "ChordStyles", "ChordStyle" };
};

TEST_F(IniListTest, KeepsNamesInOrder)
{
    EXPECT_EQ(list.GetCount(), 0);
    EXPECT_EQ(list.Insert("C", true), 0);
    EXPECT_EQ(list.Insert("A", true), 0);
    EXPECT_EQ(list.Insert("B", true), 1);
    EXPECT_EQ(list.Insert("A", true), 0); // is there already
    EXPECT_EQ(Entries(), "A B C ");
    EXPECT_EQ(list.Insert("AA", false), 3);
    EXPECT_EQ(Entries(), "A B C AA ");
}

TEST_F(IniListTest, SkipsHolesOfRemovedNames)
{
    for (const char* name : { "A", "B", "D" })
        list.Insert(name, true);
    EXPECT_TRUE(list.Remove("B"));
    EXPECT_FALSE(list.Remove("B"));
    EXPECT_EQ(Entries(), "A - D ");
    EXPECT_EQ(list.Find("D"), 2);
    list.Insert("C", true);
    EXPECT_EQ(Entries(), "A C - D ");
    EXPECT_TRUE(list.Remove("A"));
    list.Insert("B", true);
    EXPECT_EQ(Entries(), "B - C - D ");
}

}
