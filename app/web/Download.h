#pragma once
#include <QNetworkReply>

#include <memory>
#include <string>
#include <string_view>

class CProgress;
class CWebTransfer;
class QFileDevice;

// What the user is told when something from the web cannot be had. Without a text there is nothing to say: the
// user stopped it.
class CWebError
{
public:
    std::string text;
    std::string heading = {}; // stands above the text; empty: that the download failed
};

// A download in progress. Little is buffered ahead of the reader, so an endless file fills neither
// memory nor disk. A small window with "Cancel" appears when it takes long.
//
//     CDownload download(network, request);
//     download.SaveAs(path);
//
// All functions throw CWebError.
class CDownload
{
public:
    static constexpr std::int64_t LargestSong = 64 << 20, LargestArchive = 512 << 20;

    // Returns when the first bytes are here.
    CDownload(QNetworkAccessManager& network, QNetworkRequest request);
    // Returns when the engine has fetched all of the file, within the same limits.
    CDownload(QNetworkAccessManager& network, const CWebTransfer& transfer);
    ~CDownload();

    // Returns the first bytes. They tell the file's type more reliably than the web site does.
    std::string GetStart() const;
    bool IsWebPage() const;
    // As the web site calls it.
    std::string GetFileName() const;

    // The file appears under its name when all of it is there.
    void SaveAs(const std::string& path);
    void WriteTo(QFileDevice& file, std::int64_t largest);

private:
    void WaitForMore(CProgress& progress);
    void CheckForError() const;

    const std::unique_ptr<QNetworkReply> m_reply;
    std::string m_givenName; // by the engine
    std::int64_t m_taken = 0;
};

// The last part of a path, from an address or an archive, as the name of a new file: not hidden, without strange
// characters, and not too long. It may be empty.
std::string MakeFileName(const std::string& path);
// "Waltz.mid" in that folder, or "Waltz (2).mid" and so on where it is there already.
std::string FindFreePath(const std::string& folder, const std::string& name);

// Throws if writing `size` bytes would leave less than a reserve, since a full disk harms all other
// programs.
void CheckDiskSpace(const std::string& folder, std::int64_t size);
