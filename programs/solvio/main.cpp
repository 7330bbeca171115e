#include "app/BVApp.h"

#include <algorithm>
#include <cstring>

// Printing from the command line opens no window, so it needs no display either.
static bool OpensNoWindow(int argc, char** argv)
{
    const char* const switches[] = { "-p", "-pt", "-h", "--help" };
    return argc > 1 && std::any_of(std::begin(switches), std::end(switches),
                                   [&](const char* text) { return !std::strcmp(argv[1], text); });
}

int main(int argc, char** argv)
{
    if (OpensNoWindow(argc, argv) && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    CGuiApplication toolkit(argc, argv);
    toolkit.setApplicationVersion(SOLVIO_VERSION);
    CBVApp app;
    return app.Run();
}
