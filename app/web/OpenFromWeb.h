#pragma once
#include <QNetworkRequest>

class CWebTransfer;
class QNetworkAccessManager;

// A link to a MIDI file, a song, or an archive that can hold some.
bool LeadsToMusic(const QUrl& address);

// Fetches such a file, asks where to save it, and opens it as a score. Of an archive with several, the user
// chooses the one to open now. Whatever goes wrong gives one message. False: a web page came in its place,
// which is better shown.
bool OpenFromWeb(QNetworkAccessManager& network, const QNetworkRequest& request);
// The same for a file that the browser's engine has begun to fetch.
void OpenFromWeb(QNetworkAccessManager& network, const CWebTransfer& transfer);
