#pragma once
#include <gtest/gtest.h>

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QDialog>
#include <QTimer>

#include <functional>

// Until nothing is left to do: all that was posted, what that posts in turn, and idle work.
inline void HandleAllEvents()
{
    while (QAbstractEventDispatcher::instance()->processEvents(QEventLoop::AllEvents)) {
    }
}

// The control behind the label of the dialog that is open.
//
//     WhenAsked([](QDialog& dialog) {
//         Field<QDoubleSpinBox>(dialog, "Page number").setValue(3);
//         dialog.accept();
//     });
template <class Control>
Control& Field(QDialog& dialog, const char* label)
{
    // Not findChildren<Control*>, which takes only classes with Q_OBJECT.
    for (QWidget* widget : dialog.findChildren<QWidget*>()) {
        auto* control = dynamic_cast<Control*>(widget);
        if (control && control->accessibleName() == label)
            return *control;
    }
    throw std::runtime_error(std::string("The dialog has no field ") + label);
}

// Answers the next dialog. It must have been closed by the answer, or the test would wait for ever.
inline void WhenAsked(std::function<void(QDialog&)> answer)
{
    QTimer::singleShot(0, [answer = std::move(answer)] {
        auto* dialog = dynamic_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog) << "nothing was asked";
        try {
            answer(*dialog);
        } catch (const std::exception& exception) {
            ADD_FAILURE() << exception.what();
        }
        if (dialog->isVisible())
            dialog->reject();
    });
}
