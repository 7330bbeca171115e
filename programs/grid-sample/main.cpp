// grid-sample: a table with every kind of cell, to try the keys and the mouse on. For developers.
// grid-sample -r SECONDS [SEED [ROWS]]: presses them itself, at random, and says when an entry was lost.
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
    CGridSample grid(argc > 4 ? std::atoi(argv[4]) : 100000);
    grid.setWindowTitle("Lessons");
    grid.resize(1180, 640);
    grid.show();
    std::printf("%d rows after %lld ms\n", grid.GetRowCount(), clock.elapsed());
    if (argc < 3 || std::strcmp(argv[1], "-r") != 0)
        return QApplication::exec();

    constexpr qint64 ToAppear = 1000;
    for (const qint64 shown = clock.elapsed(); clock.elapsed() < shown + ToAppear;)
        QApplication::processEvents();
    const qint64 end = clock.elapsed() + 1000LL * std::atoi(argv[2]);
    CRandomInput input(grid, argc > 3 ? unsigned(std::atoi(argv[3])) : 1);
    while (clock.elapsed() < end) {
        const std::string fault = input.Step();
        if (!fault.empty()) {
            std::printf("step %ld: %s\n", input.GetCount(), fault.c_str());
            return 1;
        }
    }
    std::printf("%ld steps, %ld entries\n", input.GetCount(), input.GetEntryCount());
    return 0;
}
