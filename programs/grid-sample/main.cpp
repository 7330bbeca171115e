// grid-sample: a table with every kind of cell, to try the keys and the mouse on. For developers.
// grid-sample -r SECONDS [SEED [ROWS]]: presses them itself, at random, and says what went
// wrong, or how often it reached each ability.
#include "tests/ui/GridSample.h"
#include "tests/ui/RandomInput.h"

#include <QApplication>
#include <QElapsedTimer>

#include <cstdio>
#include <cstring>

int main(int argc, char** argv)
{
    QApplication app(argc, argv);
    QElapsedTimer clock;
    clock.start();
    CGridSampleWindow window(argc > 4 ? std::atoi(argv[4]) : 100000);
    window.setWindowTitle("Lessons");
    window.resize(1180, 640);
    window.show();
    std::printf("%d rows after %lld ms\n", window.grid.GetRowCount(), clock.elapsed());
    if (argc < 3 || std::strcmp(argv[1], "-r") != 0)
        return QApplication::exec();

    constexpr qint64 ToAppear = 1000;
    for (const qint64 shown = clock.elapsed(); clock.elapsed() < shown + ToAppear;)
        QApplication::processEvents();
    const qint64 end = clock.elapsed() + 1000LL * std::atoi(argv[2]);
    CRandomInput input(window, argc > 3 ? unsigned(std::atoi(argv[3])) : 1);
    while (clock.elapsed() < end) {
        const std::string fault = input.Step();
        if (!fault.empty()) {
            std::printf("step %ld: %s\n", input.GetCount(), fault.c_str());
            return 1;
        }
    }
    std::printf("%ld steps, %ld entries\n", input.GetCount(), input.GetEntryCount());
    for (const auto& [what, count] : window.grid.reached)
        std::printf("%8ld %s\n", count, what.c_str());
    return 0;
}
