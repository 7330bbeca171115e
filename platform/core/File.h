#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

class CFileException : public std::runtime_error
{
public:
    enum Cause { NotFound, AccessDenied, DiskFull, EndOfFile, BadSeek, Other };

    CFileException(Cause cause, const std::string& path, const std::string& reason)
        : std::runtime_error(path + ": " + reason), cause(cause), reason(reason)
    {
    }

    const Cause cause;
    const std::string reason; // without the path: "No space left on device"
};

// Paths are UTF-8 like all texts. A name on the disk that is not, as old archives leave them, is taken
// to be in the Western code page; FindOnDisk returns the bytes of such a file's path again, and any
// other path as it is. ReadFile finds these files by itself.
std::string PathFromBytes(const std::string& bytes);
std::string FindOnDisk(const std::string& path);
std::string AbsolutePath(const std::string& path);

// Whole files. A new file is written beside the old one, which is replaced only when the new one is
// complete: after a failure the old one is as it was. If the folder takes no second file, or a new
// file could not have the same owner and group, the old one is overwritten. If that fails, it gets its old
// bytes back. Until one or the other is done, a copy of the old file lies in the folder for lost songs.
std::vector<std::uint8_t> ReadFile(const std::string& path);
enum class WriteSpeed {
    Safe, // returns when the bytes are on the disk: for what the user has made
    Quick // leaves that to the system: for settings
};
void WriteFile(const std::string& path, const void* data, std::size_t size,
               WriteSpeed speed = WriteSpeed::Safe);

// Returns a name beside the file that no other has yet: "Waltz (unreadable).qsf", "Waltz (unreadable 2).qsf".
std::string NameForUnreadable(const std::string& path);
// Gives the file such a name, so that a new one can take its place, and returns it.
std::string SetAsideUnreadable(const std::string& path);

// Tells whether a file is still the one that was read or written. None only when there is no file: one that
// cannot be looked at now has a stamp that no other has.
struct CFileStamp
{
    std::int64_t seconds, nanoseconds, size;
    std::uint64_t number;
    bool operator==(const CFileStamp&) const = default;
};
std::optional<CFileStamp> GetFileStamp(const std::string& path);

// As long as it lives, no other program (nor thread) holds the lock of the same folder. Where the
// system has no locks, it does nothing.
class CFolderLock
{
public:
    explicit CFolderLock(const std::string& folder);
    ~CFolderLock();
    CFolderLock(const CFolderLock&) = delete;
    CFolderLock& operator=(const CFolderLock&) = delete;

private:
    const int m_descriptor;
};

// A file that is read or written byte by byte. All of it is held in memory, so a call costs next to
// nothing, and a new file appears only with Commit.
// No command uses this.
class CFile
{
public:
    enum Mode { ForReading, ForWriting };

    CFile(const std::string& path, Mode mode);

    std::size_t GetLength() const { return m_data.size(); }
    std::size_t GetPosition() const { return m_position; }
    // Returns the new position. When reading it stops at the end; a new file is padded with zeros.
    std::size_t Seek(std::int64_t position);

    // -1 when there are no more bytes.
    int ReadByte() { return m_position < m_data.size() ? m_data[m_position++] : -1; }
    // Exactly so many bytes, else EndOfFile.
    void Read(void* data, std::size_t size);

    void WriteByte(std::uint8_t byte) { Write(&byte, 1); }
    void Write(const void* data, std::size_t size);
    void Commit();

private:
    const std::string m_path;
    const Mode m_mode;
    std::vector<std::uint8_t> m_data;
    std::size_t m_position = 0;
};
