#pragma once
#include <QNetworkRequest>

class CWebTransfer;
class QNetworkAccessManager;

// A link to a MIDI file, a song, or an archive that can hold some.
bool LeadsToMusic(const QUrl& address);

// Fetches such a file, asks where to save it, and opens it as a score. If an archive holds several,
// the user chooses the one to open now. Any failure shows one message. Returns false if the server
// sent a web page instead, which the caller should show.
bool OpenFromWeb(QNetworkAccessManager& network, const QNetworkRequest& request);
// The same for a file that the browser's engine has begun to fetch.
void OpenFromWeb(QNetworkAccessManager& network, const CWebTransfer& transfer);
