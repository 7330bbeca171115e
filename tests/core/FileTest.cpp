#include "platform/core/File.h"

#include "platform/core/Folders.h"
#include "platform/core/StoredSettings.h"

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <set>
#include <thread>

namespace fs = std::filesystem;

// The disk fails at those of the next writes whose numbers stand here, from 1.
static std::set<int> s_failing;

extern "C" int fsync(int file)
{
    std::set<int> later;
    for (int number : s_failing)
        later.insert(number - 1);
    s_failing = later;
    if (!later.contains(0))
        return static_cast<int>(syscall(SYS_fsync, file));
    errno = EIO;
    return -1;
}

namespace {

// A folder of its own for each test, which also takes what the program writes for itself.
class Files : public testing::Test
{
protected:
    Files()
    {
        std::string name = (fs::temp_directory_path() / "solvio-test-XXXXXX").string();
        folder = mkdtemp(name.data());
        setenv("SOLVIO_HOME", folder.c_str(), 1);
    }
    ~Files() override
    {
        unsetenv("SOLVIO_HOME");
        fs::remove_all(folder);
    }

    std::string Path(const char* name) const { return folder + "/" + name; }
    static void Put(const std::string& path, std::string_view text)
    {
        WriteFile(path, text.data(), text.size());
    }
    static std::string Text(const std::string& path)
    {
        const auto bytes = ReadFile(path);
        return { bytes.begin(), bytes.end() };
    }

    std::string folder;
};

int CauseOf(const std::function<void()>& action)
{
    try {
        action();
    } catch (const CFileException& e) {
        return e.cause;
    }
    return -1;
}

} // namespace

TEST_F(Files, AppearOnlyWhenComplete)
{
    Put(Path("song"), "old");
    fs::permissions(Path("song"), fs::perms::owner_read | fs::perms::owner_write);
    fs::create_symlink("song", Path("link"));

    CFile file(Path("link"), CFile::ForWriting);
    file.Write("new song", 8);
    EXPECT_EQ(Text(Path("song")), "old");
    file.Commit();
    EXPECT_EQ(Text(Path("song")), "new song");
    EXPECT_TRUE(fs::is_symlink(Path("link")));
    EXPECT_EQ(fs::status(Path("song")).permissions(),
              fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2) << "something was left behind";
}

// A file that anybody may write, in a folder that takes no new ones.
class FilesOfAClosedFolder : public Files
{
protected:
    FilesOfAClosedFolder()
    {
        fs::permissions(folder, fs::perms::all);
        fs::create_directories(Path("data"));
        fs::permissions(Path("data"), fs::perms::all);
        fs::create_directories(Path("closed"));
        Put(song, "the old song");
        fs::permissions(song, fs::perms(0666));
        fs::permissions(Path("closed"), fs::perms(0555));
        if (isRoot) {
            EXPECT_EQ(seteuid(65534), 0);
        }
    }
    ~FilesOfAClosedFolder() override
    {
        s_failing.clear();
        if (isRoot) {
            EXPECT_EQ(seteuid(0), 0);
        }
        fs::permissions(Path("closed"), fs::perms::all);
    }
    std::vector<std::string> Copies() const
    {
        std::vector<std::string> copies;
        for (const auto& file : fs::directory_iterator(Path("data/Recover")))
            copies.push_back(file.path().string());
        std::sort(copies.begin(), copies.end());
        return copies;
    }

    const bool isRoot = geteuid() == 0;                               // who may write everywhere
    const std::string song = Path("closed/") + std::string(240, 'n'); // no room for a longer name
};

TEST_F(FilesOfAClosedFolder, AreWrittenOver)
{
    for (std::string_view text : { "a longer new song", "short" }) {
        EXPECT_NO_THROW(Put(song, text));
        EXPECT_EQ(Text(song), text);
    }
    EXPECT_EQ(CauseOf([&] { Put(Path("closed/new"), ""); }), CFileException::AccessDenied);
    EXPECT_EQ(Copies(), std::vector<std::string>()) << "of the old song";
}

TEST_F(FilesOfAClosedFolder, AreWholeAfterAFailure)
{
    constexpr int TheCopy = 1, TheNewSong = 2, TheOldSong = 3;
    for (int failing : { TheCopy, TheNewSong }) {
        s_failing = { failing };
        EXPECT_EQ(CauseOf([&] { Put(song, "a longer new song"); }), CFileException::Other);
        EXPECT_EQ(Text(song), "the old song");
        EXPECT_EQ(Copies(), std::vector<std::string>());
    }

    // The file is lost, its copy is not: not even when the next try fails as well.
    std::vector<std::string> kept;
    for (int attempt = 0; attempt < 2; ++attempt) {
        s_failing = { TheNewSong, TheOldSong };
        try {
            Put(song, "new " + std::to_string(attempt));
            ADD_FAILURE() << "it was told as saved";
        } catch (const CFileException& failure) {
            kept.push_back(failure.reason.substr(failure.reason.find(folder)));
        }
    }
    EXPECT_EQ(Text(kept[0]), "the old song");
    EXPECT_NE(kept[0], kept[1]);
    EXPECT_TRUE(fs::exists(kept[0] + UnsavedEnd)) << "the next start would not offer it";
}

TEST_F(Files, AreReadAndWrittenByteByByte)
{
    CFile out(Path("f"), CFile::ForWriting);
    out.Write("abc", 3);
    EXPECT_EQ(out.Seek(1), 1u);
    out.WriteByte('X');
    EXPECT_EQ(out.Seek(5), 5u);
    out.WriteByte('e');
    out.Commit();

    CFile in(Path("f"), CFile::ForReading);
    std::string text;
    for (int byte; (byte = in.ReadByte()) >= 0;)
        text += byte ? static_cast<char>(byte) : '0';
    EXPECT_EQ(text, "aXc00e");
    EXPECT_EQ(in.Seek(100), 6u);
    EXPECT_EQ(in.Seek(4), 4u);
    char three[3];
    EXPECT_EQ(CauseOf([&] { in.Read(three, 3); }), CFileException::EndOfFile);
    EXPECT_EQ(CauseOf([&] { in.Seek(-1); }), CFileException::BadSeek);
}

TEST_F(Files, TellWhyTheyFail)
{
    EXPECT_EQ(CauseOf([&] { ReadFile(Path("none")); }), CFileException::NotFound);
    EXPECT_EQ(CauseOf([&] { ReadFile(folder); }), CFileException::Other);
    EXPECT_EQ(CauseOf([&] { Put(Path("none/f"), ""); }), CFileException::NotFound);
    EXPECT_EQ(CauseOf([&] { ReadFile("/dev/zero"); }), CFileException::Other);
}

TEST_F(Files, HoldValuesBySectionAndKey)
{
    Put(Path("a.ini"), "; notes\r\n[Browse]\r\nPage = \" x \" \r\nStyle=a,#(b)\r\n\r\n"
                       "[notationfont]\r\ncharset=12 ;\r\nEmpty=\r\nCafe=\xE9");
    CIniFile ini(Path("a.ini"));
    EXPECT_EQ(ini.GetText("browse", "PAGE"), " x ");
    EXPECT_EQ(ini.GetText("Browse", "Style"), "a,#(b)");
    EXPECT_EQ(ini.GetText("Browse", "CharSet", "?"), "?");
    EXPECT_EQ(ini.GetText("NotationFont", "Empty", "?"), "");
    EXPECT_EQ(ini.GetText("NotationFont", "Cafe"), "\u00E9");
    EXPECT_EQ(ini.GetInt("NotationFont", "CharSet"), 12);
    EXPECT_EQ(ini.GetInt("NotationFont", "None", 7), 7);

    CIniFile other(Path("a.ini"));
    other.SetInt("Browse", "Count", 3);
    other.SetText("BROWSE", "page", "y");
    other.SetText("New", "Key", "1\n2");
    other.Remove("NotationFont", "Empty");
    EXPECT_EQ(ini.GetInt("Browse", "Count"), 3) << "written by someone else";
    EXPECT_EQ(Text(Path("a.ini")),
              "; notes\r\n[Browse]\r\npage=y\r\nStyle=a,#(b)\r\nCount=3\r\n\r\n"
              "[notationfont]\r\ncharset=12 ;\r\nCafe=\xE9\r\n[New]\r\nKey=1 2\r\n");
}

TEST_F(Files, KeepWhatSeveralWriteAtOnce)
{
    std::vector<std::thread> writers;
    for (int writer = 0; writer < 4; ++writer) {
        writers.emplace_back([this, writer] {
            CIniFile ini(Path("shared.ini"));
            for (int i = 0; i < 25; ++i)
                EXPECT_TRUE(
                    ini.SetInt("Values", std::to_string(writer) + "-" + std::to_string(i), i));
        });
    }
    for (std::thread& writer : writers)
        writer.join();
    const std::string text = Text(Path("shared.ini"));
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 1 + 4 * 25);
}

TEST_F(Files, KeepSettingsOfAnyContent)
{
    CStoredSettings settings;
    EXPECT_EQ(settings.GetInt("Songs", "EnableAutoSave", 1), 1);
    for (std::string text : { "", " a ", "\"q\"", "'", "two\nlines\\n", "\u266D = ; [x]" }) {
        settings.SetText("Songs", "Directory", text);
        EXPECT_EQ(CStoredSettings().GetText("songs", "directory", "?"), text);
    }
    settings.SetInt("Setup", "Color", -16711681);
    EXPECT_EQ(CStoredSettings().GetInt("Setup", "Color", 0), -16711681);
    EXPECT_EQ(ConfigFolder(), folder + "/config");
}

TEST_F(Files, KeepTheirOwnerAndGroup)
{
    const std::string path = folder + "/shared.qsf";
    WriteFile(path, "old", 3);
    if (chown(path.c_str(), 1234, 4321) != 0)
        GTEST_SKIP() << "Only the administrator can give a file away.";
    WriteFile(path, "new", 3);
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, 1234u);
    EXPECT_EQ(status.st_gid, 4321u);
}
