#include "platform/core/File.h"

#include <fcntl.h>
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
    throw CFileException(cause, path + ": " + std::strerror(error));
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

// The new file while it is being written. It goes away unless it takes the place of the old one.
struct TemporaryFile
{
    explicit TemporaryFile(const std::string& target)
        : path(target + ".new" + std::to_string(getpid()) + "-" + std::to_string(++s_last))
    {
    }
    ~TemporaryFile()
    {
        if (!path.empty())
            unlink(path.c_str());
    }
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    void Replace(const std::string& target)
    {
        if (rename(path.c_str(), target.c_str()) != 0)
            Fail(target);
        path.clear();
    }

    std::string path;
    static inline std::atomic<int> s_last = 0;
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

std::vector<std::uint8_t> ReadFile(const std::string& path)
{
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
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

void WriteFile(const std::string& path, const void* data, std::size_t size, WriteSpeed speed)
{
    const std::string target = Resolved(path);
    struct stat old;
    const bool replaces = stat(target.c_str(), &old) == 0;
    if (replaces && access(target.c_str(), W_OK) != 0)
        Fail(path); // the folder would let us replace a file that is to be kept as it is

    TemporaryFile fresh(target);
    Descriptor file(open(fresh.path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (file.number < 0)
        Fail(path);
    if (replaces)
        fchmod(file.number, old.st_mode & 07777);
    WriteAll(file.number, data, size, path);
    if (speed == WriteSpeed::Safe && fsync(file.number) != 0)
        Fail(path);
    if (!file.Close())
        Fail(path);
    fresh.Replace(target);
}

CFile::CFile(const std::string& path, Mode mode) : m_path(path), m_mode(mode)
{
    if (mode == ForReading)
        m_data = ReadFile(path);
}

std::size_t CFile::Seek(std::int64_t position)
{
    if (position < 0)
        throw CFileException(CFileException::BadSeek, m_path + ": there is no such place");
    m_position = static_cast<std::size_t>(position);
    if (m_mode == ForReading)
        m_position = std::min(m_position, m_data.size());
    return m_position;
}

void CFile::Read(void* data, std::size_t size)
{
    if (size > m_data.size() - std::min(m_position, m_data.size()))
        throw CFileException(CFileException::EndOfFile, m_path + ": the file ends too early");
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
