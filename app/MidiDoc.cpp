#include "app/MidiDoc.h"

bool DownloadedFileErrorShown;

bool CMidiDoc::OnOpenDocument(const std::string&) { return false; }
void CMidiDoc::SetPathName(const std::string& p, bool a) { CBVDoc::SetPathName(p, a); }
