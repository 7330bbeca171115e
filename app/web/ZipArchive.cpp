#include "app/web/ZipArchive.h"

#include "app/FileKind.h"
#include "app/web/Download.h"

#include <QFileInfo>
#include <QSaveFile>

#include <zip.h>

#include <sys/stat.h>

#include <algorithm>

static constexpr std::int64_t LargestContent = 512 << 20;
static constexpr std::size_t MostEntries = 5000;

// The number is one of the zip library's.
static CWebError UnzipFailure(int number, const std::string& text)
{
    return { text,
             "Unzip failed, perhaps because there were no MIDI files in the zip file.  (Error " +
                 std::to_string(number) + ")" };
}

static bool IsPlainFile(zip* archive, std::uint64_t place)
{
    zip_uint8_t system = 0;
    zip_uint32_t attributes = 0;
    zip_file_get_external_attributes(archive, place, 0, &system, &attributes);
    const std::uint32_t kind = attributes >> 16 & S_IFMT;
    return system != ZIP_OPSYS_UNIX || !kind || kind == S_IFREG;
}

CZipArchive::CZipArchive(const std::string& path)
    : m_archive(zip_open(path.c_str(), ZIP_RDONLY, nullptr), zip_discard)
{
    if (!m_archive)
        throw CWebError{ "The downloaded archive is damaged.",
                         "Zip file contents could not be determined" };
    const auto count = std::uint64_t(zip_get_num_entries(m_archive.get(), 0));
    for (std::uint64_t place = 0; place < count; ++place) {
        const char* stored = zip_get_name(m_archive.get(), place, ZIP_FL_ENC_GUESS);
        const std::string whole = stored ? stored : "", name = MakeFileName(whole);
        // Some systems put a hidden file of their own beside each, "._Waltz.mid".
        const bool isHidden = whole.substr(whole.find_last_of("/\\") + 1).starts_with('.');
        if (HasKnownExtension(name) && !isHidden && IsPlainFile(m_archive.get(), place))
            m_entries.push_back({ name, place });
    }
    std::sort(m_entries.begin(), m_entries.end(), [](const CEntry& a, const CEntry& b) {
        return QString::fromStdString(a.name).compare(QString::fromStdString(b.name),
                                                      Qt::CaseInsensitive) < 0;
    });
    if (m_entries.empty())
        throw UnzipFailure(ZIP_ER_NOENT, "The archive holds no .mid, .kar, .rmi or .qsf file.");
    if (m_entries.size() > MostEntries)
        throw CWebError{ "The archive is not unpacked, because it holds more than " +
                         std::to_string(MostEntries) + " MIDI files." };
}

void CZipArchive::Unpack(const CEntry& entry, const std::string& path)
{
    const std::string folder = QFileInfo(QString::fromStdString(path)).path().toStdString();
    const std::unique_ptr<zip_file, int (*)(zip_file*)> content(
        zip_fopen_index(m_archive.get(), entry.place, 0), zip_fclose);
    if (!content)
        throw UnzipFailure(zip_error_code_zip(zip_get_error(m_archive.get())),
                           entry.name + " cannot be unpacked: " + zip_strerror(m_archive.get()));
    QSaveFile file(QString::fromStdString(path));
    bool isWritten = file.open(QIODevice::WriteOnly);
    std::vector<char> block(1 << 16);
    std::int64_t size = 0;
    for (zip_int64_t length = 1; isWritten && length > 0;) {
        length = zip_fread(content.get(), block.data(), block.size());
        if (length < 0)
            throw UnzipFailure(zip_error_code_zip(zip_file_get_error(content.get())),
                               entry.name + " is damaged in the archive.");
        size += length;
        m_unpacked += length;
        if (size > CDownload::LargestSong || m_unpacked > LargestContent)
            throw CWebError{ entry.name + " is not unpacked, because it is too large." };
        CheckDiskSpace(folder, length);
        isWritten = file.write(block.data(), length) == length;
    }
    if (!isWritten || !file.commit())
        throw CWebError{ path + " cannot be written.\n\n" + file.errorString().toStdString() };
}
