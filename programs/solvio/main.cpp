#include "app/BVApp.h"

#include <cstring>

// Printing from the command line opens no window, so it needs no display either.
static bool OnlyPrints(int argc, char** argv)
{
    return argc > 1 && (!std::strcmp(argv[1], "-p") || !std::strcmp(argv[1], "-pt"));
}

int main(int argc, char** argv)
{
    if (OnlyPrints(argc, argv) && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    CGuiApplication toolkit(argc, argv);
    CBVApp app;
    return app.Run();
}
