#include "platform/core/File.h"

#include "platform/core/Encoding.h"
#include "platform/core/Folders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>

namespace {

[[noreturn]] void Fail(const std::string& path, int error = errno)
{
    const auto cause = [&] {
        switch (error) {
        case ENOENT:
        case ENOTDIR: return CFileException::NotFound;
        case EACCES:
        case EPERM:
        case EROFS: return CFileException::AccessDenied;
        case ENOSPC:
        case EDQUOT:
        case EFBIG: return CFileException::DiskFull;
        default: return CFileException::Other;
        }
    }();
    throw CFileException(cause, path, std::strerror(error));
}

struct Descriptor
{
    explicit Descriptor(int number) : number(number) {}
    ~Descriptor() { Close(); }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    bool Close()
    {
        const int closing = number;
        number = -1;
        return closing < 0 || close(closing) == 0;
    }

    int number;
};

// The new file while it is being written. It has no name until it is complete, so that nothing is left
// behind when the program is killed; on file systems that can't do that, it has a hidden one.
class CFreshFile
{
public:
    explicit CFreshFile(const std::string& target)
        : m_target(target), m_folder(std::filesystem::path(target).parent_path().string()),
          m_name(m_folder + "/.solvio-" + std::to_string(getpid()) + "-" +
                 std::to_string(++s_last)),
          file(-1)
    {
        if (access("/proc/self/fd", X_OK) == 0)
            file.number = open(m_folder.empty() ? "." : m_folder.c_str(),
                               O_TMPFILE | O_WRONLY | O_CLOEXEC, 0666);
        if (file.number >= 0)
            return;
        file.number = open(m_name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (file.number < 0)
            Fail(target);
        m_hasName = true;
    }
    ~CFreshFile()
    {
        if (m_hasName)
            unlink(m_name.c_str());
    }
    CFreshFile(const CFreshFile&) = delete;
    CFreshFile& operator=(const CFreshFile&) = delete;

    void ReplaceTarget()
    {
        const std::string open = "/proc/self/fd/" + std::to_string(file.number);
        if (!m_hasName &&
            linkat(AT_FDCWD, open.c_str(), AT_FDCWD, m_name.c_str(), AT_SYMLINK_FOLLOW) != 0)
            Fail(m_target);
        m_hasName = true;
        if (!file.Close() || rename(m_name.c_str(), m_target.c_str()) != 0)
            Fail(m_target);
        m_hasName = false;
    }

private:
    const std::string m_target, m_folder, m_name;
    bool m_hasName = false;
    static inline std::atomic<int> s_last = 0;

public:
    Descriptor file;
};

void WriteAll(int file, const void* data, std::size_t size, const std::string& path)
{
    const auto* next = static_cast<const char*>(data);
    while (size > 0) {
        const ssize_t written = write(file, next, size);
        if (written < 0 && errno != EINTR)
            Fail(path);
        next += std::max<ssize_t>(written, 0);
        size -= std::max<ssize_t>(written, 0);
    }
}

// The file itself where the path is a link to it, so that the link stays one.
std::string Resolved(const std::string& path)
{
    std::error_code failure;
    const auto resolved = std::filesystem::canonical(path, failure);
    return failure ? path : resolved.string();
}

} // namespace

std::string PathFromBytes(const std::string& bytes)
{
    if (IsUtf8(bytes))
        return bytes;
    std::filesystem::path path;
    for (const std::filesystem::path& name : std::filesystem::path(bytes))
        path /= FromBytes(name.string());
    return path.string();
}

std::string FindOnDisk(const std::string& path)
{
    const auto exists = [](const std::filesystem::path& file) {
        return access(file.c_str(), F_OK) == 0;
    };
    if (exists(path))
        return path;
    std::filesystem::path found;
    for (const std::filesystem::path& name : std::filesystem::path(path))
        found /= exists(found / name) ? name.string() : ToBytes(name.string());
    return exists(found) ? found.string() : path;
}

std::string AbsolutePath(const std::string& path)
{
    std::error_code noCurrentFolder;
    const auto whole = std::filesystem::current_path(noCurrentFolder) / path;
    return PathFromBytes(whole.lexically_normal().string());
}

std::vector<std::uint8_t> ReadFile(const std::string& path)
{
    const Descriptor file(open(FindOnDisk(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status;
    if (file.number < 0 || fstat(file.number, &status) != 0)
        Fail(path);
    if (!S_ISREG(status.st_mode)) // others may never end
        Fail(path, S_ISDIR(status.st_mode) ? EISDIR : EINVAL);

    std::vector<std::uint8_t> data(status.st_size);
    std::size_t size = 0;
    while (size < data.size()) {
        const ssize_t got = read(file.number, data.data() + size, data.size() - size);
        if (got == 0)
            break;
        if (got < 0 && errno != EINTR)
            Fail(path);
        size += std::max<ssize_t>(got, 0);
    }
    data.resize(size);
    return data;
}

// Throws AccessDenied where the user may not give a file to the old one's owner and group.
static void TakeOverRights(int file, const struct stat& old, const std::string& target)
{
    struct stat fresh;
    const bool differs =
        fstat(file, &fresh) == 0 && (fresh.st_uid != old.st_uid || fresh.st_gid != old.st_gid);
    if (differs && fchown(file, old.st_uid, old.st_gid) != 0)
        Fail(target, EPERM);
    fchmod(file, old.st_mode & 07777);
}

static void WriteBeside(const std::string& target, const struct stat* old, const void* data,
                        std::size_t size, WriteSpeed speed)
{
    CFreshFile fresh(target);
    if (old)
        TakeOverRights(fresh.file.number, *old, target);
    WriteAll(fresh.file.number, data, size, target);
    if (speed == WriteSpeed::Safe && fsync(fresh.file.number) != 0)
        Fail(target);
    fresh.ReplaceTarget();
}

// What a file held before it is written over. If that is broken off, the program offers the copy at its next
// start, as it does with songs that were not saved.
class CFormerContent
{
public:
    explicit CFormerContent(const std::string& file)
        : bytes(ReadFile(file)), copy(MarkFreeName(std::filesystem::path(file).stem().string()))
    {
        try {
            WriteFile(copy, bytes.data(), bytes.size());
        } catch (...) {
            Delete();
            throw;
        }
    }
    void Delete()
    {
        unlink(copy.c_str());
        unlink((copy + UnsavedEnd).c_str());
    }

    const std::vector<std::uint8_t> bytes;
    const std::string copy;

private:
    // No copy of another file is written over, nor one that the user did not want to open.
    static std::string MarkFreeName(const std::string& name)
    {
        constexpr int Longest =
            60; // letters; each can take four bytes of the 255 that a name may have
        const std::string start =
            RecoverFolder() + "/" + std::string(FirstCharacters(name, Longest));
        std::string free = start + RecoverEnd;
        for (int number = 2;; ++number) {
            if (access(free.c_str(), F_OK) != 0) {
                const std::string mark = free + UnsavedEnd;
                const Descriptor made(
                    open(mark.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
                if (made.number >= 0)
                    return free;
                if (errno != EEXIST)
                    Fail(mark);
            }
            free = start + " " + std::to_string(number) + RecoverEnd;
        }
    }
};

static void Overwrite(int file, const void* data, std::size_t size, const std::string& path)
{
    if (lseek(file, 0, SEEK_SET) != 0)
        Fail(path);
    WriteAll(file, data, size, path);
    if (ftruncate(file, size) != 0 || fsync(file) != 0)
        Fail(path);
}

// All that can fail for want of room fails before the first old byte is gone.
static void WriteOver(const std::string& target, const void* data, std::size_t size)
{
    CFormerContent former(target);
    const std::vector<std::uint8_t>& old = former.bytes;
    const Descriptor file(open(target.c_str(), O_WRONLY | O_CLOEXEC));
    bool isAsBefore = true;
    try {
        if (file.number < 0)
            Fail(target);
        if (const int error = size > old.size() ? posix_fallocate(file.number, 0, size) : 0) {
            isAsBefore = ftruncate(file.number, old.size()) == 0;
            Fail(target, error);
        }
        isAsBefore = false;
        Overwrite(file.number, data, size, target);
    } catch (const CFileException& failure) {
        try {
            if (!isAsBefore)
                Overwrite(file.number, old.data(), old.size(), target);
        } catch (const CFileException&) {
            throw CFileException(failure.cause, target,
                                 failure.reason + ". What the file held before is now in " +
                                     former.copy);
        }
        former.Delete();
        throw;
    }
    former.Delete();
}

void WriteFile(const std::string& path, const void* data, std::size_t size, WriteSpeed speed)
{
    const std::string target = Resolved(path);
    struct stat old;
    const bool replaces = stat(target.c_str(), &old) == 0;
    if (replaces && access(target.c_str(), W_OK) != 0)
        Fail(path); // the folder would let us replace a file that is to be kept as it is
    try {
        WriteBeside(target, replaces ? &old : nullptr, data, size, speed);
    } catch (const CFileException& refusal) {
        if (!replaces || refusal.cause != CFileException::AccessDenied)
            throw;
        WriteOver(target, data, size);
    }
}

std::string NameForUnreadable(const std::string& path)
{
    const std::filesystem::path file(path);
    const std::string start = (file.parent_path() / file.stem()).string() + " (unreadable";
    std::string free = start + ")" + file.extension().string();
    for (int number = 2; access(free.c_str(), F_OK) == 0; ++number)
        free = start + " " + std::to_string(number) + ")" + file.extension().string();
    return free;
}

std::string SetAsideUnreadable(const std::string& path)
{
    const std::string name = NameForUnreadable(path);
    if (rename(path.c_str(), name.c_str()) != 0)
        Fail(path);
    return name;
}

std::optional<CFileStamp> GetFileStamp(const std::string& path)
{
    struct stat status;
    if (stat(path.c_str(), &status) != 0) {
        if (errno == ENOENT || errno == ENOTDIR)
            return std::nullopt;
        return CFileStamp{}; // a server that does not answer has lost nothing
    }
    return CFileStamp{ status.st_mtim.tv_sec, status.st_mtim.tv_nsec, status.st_size,
                       status.st_ino };
}

// A program that was stopped while it held the lock does not stop the others for ever.
static int OpenLocked(const std::string& folder)
{
    const int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    constexpr int patience = 300; // times 10 ms
    for (int i = 0; i < patience && flock(descriptor, LOCK_EX | LOCK_NB) != 0; ++i) {
        if (errno != EWOULDBLOCK && errno != EINTR)
            break;
        usleep(10'000);
    }
    return descriptor;
}

CFolderLock::CFolderLock(const std::string& folder) : m_descriptor(OpenLocked(folder)) {}

CFolderLock::~CFolderLock()
{
    if (m_descriptor >= 0)
        close(m_descriptor);
}

CFile::CFile(const std::string& path, Mode mode) : m_path(path), m_mode(mode)
{
    if (mode == ForReading)
        m_data = ReadFile(path);
}

std::size_t CFile::Seek(std::int64_t position)
{
    if (position < 0)
        throw CFileException(CFileException::BadSeek, m_path, "there is no such place");
    m_position = static_cast<std::size_t>(position);
    if (m_mode == ForReading)
        m_position = std::min(m_position, m_data.size());
    return m_position;
}

void CFile::Read(void* data, std::size_t size)
{
    if (size > m_data.size() - std::min(m_position, m_data.size()))
        throw CFileException(CFileException::EndOfFile, m_path, "the file ends too early");
    std::copy_n(m_data.begin() + m_position, size, static_cast<std::uint8_t*>(data));
    m_position += size;
}

void CFile::Write(const void* data, std::size_t size)
{
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    if (m_position == m_data.size()) {
        m_data.insert(m_data.end(), bytes, bytes + size);
    } else {
        m_data.resize(std::max(m_data.size(), m_position + size));
        std::copy_n(bytes, size, m_data.begin() + m_position);
    }
    m_position += size;
}

void CFile::Commit() { WriteFile(m_path, m_data.data(), m_data.size()); }
