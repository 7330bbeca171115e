#pragma once
#include <string>

// When the program ends by itself while errors are reported, it writes down where: see
// engine/model/EngineHost.h. This is the last such report; there may be none.
std::string GetErrorReportPath();

// At the start: tells how to send the report, if the last run left one.
void OfferErrorReport();
