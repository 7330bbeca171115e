#pragma once
#include <string>

// When the program ends by itself, it writes down where: see engine/model/EngineHost.h. This is the last
// such report; there may be none.
std::string GetErrorReportPath();

// At the start: tells how to send the report, if the program ended by itself the last time and the user has
// chosen to help with that, or if he asks for the last report now.
void OfferErrorReport(bool isAskedFor);
