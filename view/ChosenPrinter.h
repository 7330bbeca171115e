#pragma once
#include <string>
#include <vector>

class QPrintDialog;
class QPrinter;

// The printer that the user chose last, in Print setup or in a print dialog. Songs, parts and web pages
// go there until the program ends. At first it is the system's usual printer.

// Returns the system's printers, and last the choice of making a PDF file.
std::vector<std::string> GetPrinterNames();
std::string GetChosenPrinter();
void ChoosePrinter(const std::string& name);

// Before a print dialog, and after it has been confirmed. Two-sided printing and colour are kept with the
// printer; pages and copies are not.
void UseChosenPrinter(QPrinter& printer);
void RememberPrinter(const QPrinter& printer);
// Puts into a new dialog what it does not take from the printer. A PDF file goes to the folder of the last
// one; the dialog by itself proposes the home folder, and under Wayland no file.
void ProposeChoices(QPrintDialog& dialog);
