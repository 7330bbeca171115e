#pragma once
#include "platform/ui/Form.h"
#include "platform/ui/MessageBox.h"

#include <QObject>
#include <QPointer>
#include <QWidget>

#include <string>

// A form that stays open beside the other windows. It has a Close button only, so its OnChange applies
// each change. A derived class holds the variables and adds the fields in its constructor. It is deleted
// when it is closed, or with the window that it belongs to.
//
//     CModelessForm::Show<CMetronomeDlg>();
class CModelessForm : public QObject
{
public:
    // A form of that class that is open already comes to the front.
    template <class Derived>
    static void Show(CForm::Place place = CForm::InMiddle)
    {
        static QPointer<Derived> open;
        if (open)
            return open->form.Raise();
        Derived* made = new Derived;
        open = made;
        made->form.Show(place, [made] {
            open = nullptr;
            made->deleteLater();
        });
    }

protected:
    explicit CModelessForm(const std::string& title) : QObject(DefaultDialogParent()), form(title)
    {
    }

    CForm form;
};
