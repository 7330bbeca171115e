#pragma once
#include <string>

// If the program crashes while error reporting is on, it writes a report: see
// engine/model/EngineHost.h. Returns the path of the latest report, which may not exist.
std::string GetErrorReportPath();

// At the start: tells how to send the report, if the last run left one.
void OfferErrorReport();
