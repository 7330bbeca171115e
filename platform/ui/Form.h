#pragma once
#include <algorithm>
#include <concepts>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class CFormDialog;
class QPainter;
class QRect;
class QWidget;

// A dialog whose fields are bound to variables. Each variable always holds what its field shows;
// Cancel restores the values that they had before.
//
//     int from = 1, to = 100, interval = 5;
//     bool everywhere = true;
//     CForm form("Measure Numbers");
//     form.Check("Number each measure", everywhere);
//     form.Number("From one number to the next", interval, { 1, 99, "measures" })
//         .EnabledIf([&] { return !everywhere; });
//     form.Range("Measures", from, to, { 1, 100 });
//     form.Require([&] { return to - from >= interval; }, "Choose more measures.");
//     if (!form.Ask())
//         return;
//
// The form takes care of the rest: shortcut keys for all labels, Help, the order of the buttons,
// alignment, and remembering the dialog's position. Write labels with no "&" and no colon.
// Dialogs that edit a song have more fields and show their effect: see view/SongForm.h.

// A field's access to its variable. A variable converts to this implicitly; PlaceIn and ChosenFrom
// make one for choosing one or several items of a list.
template <class Shown>
struct CFormVariable
{
    std::function<Shown()> get;
    std::function<void(const Shown&)> set;
    std::function<void()> restore;
    std::function<bool()> isChanged;

    CFormVariable() = default;
    template <class T>
    requires(!std::same_as<std::remove_const_t<T>, CFormVariable>) CFormVariable(T& value)
        : get([&value] { return static_cast<Shown>(value); }),
          set([&value](const Shown& shown) { value = static_cast<T>(shown); })
    {
        Remember(value);
    }
    template <class T>
    void Remember(T& value)
    {
        restore = [&value, before = value] { value = before; };
        isChanged = [&value, before = value] { return !(value == before); };
    }
};

// Binds `value` to its index in `things`. The field shows their names, in the same order.
template <class T>
CFormVariable<int> PlaceIn(const std::vector<T>& things, T& value)
{
    CFormVariable<int> place;
    place.get = [things, &value] {
        for (std::size_t i = 0; i < things.size(); ++i) {
            if (things[i] == value)
                return int(i);
        }
        return -1;
    };
    place.set = [things, &value](int i) {
        if (i >= 0)
            value = things[std::size_t(i)];
    };
    place.Remember(value);
    return place;
}

// Like PlaceIn, for choosing any number of `things`. `values` keeps their order.
template <class T>
CFormVariable<std::vector<bool>> ChosenFrom(const std::vector<T>& things, std::vector<T>& values)
{
    CFormVariable<std::vector<bool>> chosen;
    chosen.get = [things, &values] {
        std::vector<bool> ticks;
        for (const T& thing : things)
            ticks.push_back(std::count(values.begin(), values.end(), thing) > 0);
        return ticks;
    };
    chosen.set = [things, &values](const std::vector<bool>& ticks) {
        values.clear();
        for (std::size_t i = 0; i < things.size(); ++i) {
            if (ticks[i])
                values.push_back(things[i]);
        }
    };
    chosen.Remember(values);
    return chosen;
}

struct CNumberRange
{
    double first, last;
    std::string unit = {}; // stands behind the number, as in "60 %"
    int decimals = 0;
};

// Further options of a field.
class CFormField
{
public:
    CFormField& EnabledIf(std::function<bool()> condition);
    CFormField& Tip(const std::string& text);

private:
    friend class CForm;
    friend class CFormDialog;

    QWidget* m_editor = nullptr;
    QWidget* m_label = nullptr;
    std::function<bool()> m_condition;
};

class CForm
{
public:
    explicit CForm(const std::string& title);
    ~CForm();
    CForm(const CForm&) = delete;
    CForm& operator=(const CForm&) = delete;

    // ---- Fields, from top to bottom -------------------------------------------------------------
    using Texts = std::vector<std::string>;
    CFormField& Text(const std::string& label, CFormVariable<std::string> value);
    CFormField& LongText(const std::string& label, CFormVariable<std::string> value);
    CFormField& Number(const std::string& label, CFormVariable<double> value,
                       const CNumberRange& range);
    // "1 to 100". When the first number is the greater one, OK exchanges them.
    CFormField& Range(const std::string& label, CFormVariable<double> first,
                      CFormVariable<double> last, const CNumberRange& range);
    CFormField& Check(const std::string& text, CFormVariable<bool> value);
    // The value is the index of the chosen text. Up to three texts are radio buttons, more a
    // drop-down list.
    CFormField& Choice(const std::string& label, CFormVariable<int> value, const Texts& texts);
    CFormField& DropDown(const std::string& label, CFormVariable<int> value, const Texts& texts);
    // `texts` is called again after each change, so the list can depend on other fields.
    CFormField& DropDownOf(const std::string& label, CFormVariable<int> value,
                           std::function<Texts()> texts);
    CFormField& List(const std::string& label, CFormVariable<int> value, const Texts& texts);
    // Two buttons below the list tick all of its lines, or none.
    CFormField& Several(const std::string& label, CFormVariable<std::vector<bool>> values,
                        const Texts& texts, const std::string& all = "All",
                        const std::string& none = "None");
    CFormField& Colour(const std::string& label, CFormVariable<int> value); // 0x00BBGGRR
    // The filter is like "Songs (*.qsf)"; without one the path is that of a folder.
    // No command uses this.
    CFormField& File(const std::string& label, CFormVariable<std::string> path,
                     const std::string& filter);
    // `work` may change the variables of other fields.
    CFormField& Button(const std::string& text, std::function<void()> work);
    // A picture on a paper-coloured background, redrawn after each change.
    CFormField& Picture(int height, std::function<void(QPainter&, const QRect&)> draw);
    // A line of explanation, updated after each change.
    CFormField& Note(std::function<std::string()> text);
    // A custom control. The caller must call Changed when its value changes.
    CFormField& Widget(const std::string& label, QWidget* control);
    // The same for a control that edits a variable, which Cancel restores.
    template <class T>
    CFormField& Widget(const std::string& label, QWidget* control, T& value)
    {
        CFormVariable<T> variable;
        variable.Remember(value);
        Keep(variable.restore, variable.isChanged);
        return Widget(label, control);
    }

    // The next field stands in the row of the last one.
    CForm& Beside();
    // The next field begins a new group.
    void Gap();

    // ---- Answers --------------------------------------------------------------------------------
    // OK keeps the dialog open unless `rule` returns true, and shows `reason` if it is not empty.
    void Require(std::function<bool()> rule, const std::string& reason);
    // Called after any field has changed; once for changes that happen together.
    void OnChange(std::function<void()> work);
    // Adds a button that ends the dialog as OK does, and sets `pressed`. Enter presses the
    // MainButton.
    enum ButtonRank { OtherButton, MainButton };
    void EndButton(const std::string& text, bool& pressed, ButtonRank rank = OtherButton);
    void SetCancelText(const std::string& text);
    // Shows the dialog; returns false on Cancel. OK runs `work` first: if that returns a reason,
    // the reason is shown and the dialog stays open.
    bool Ask(std::function<std::optional<std::string>()> work = {});

    // For CModelessForm: shows the dialog over its window, and returns at once.
    enum Place { InMiddle, InCorner };
    void Show(Place place, std::function<void()> onClosed);
    void Raise();

    bool IsChanged() const; // does any variable differ from what it held before?
    void Changed();         // updates all fields from their variables

    // Shows the help about the dialog of that title. While it is set, dialogs have Help and F1.
    static std::function<void(const std::string& title)> s_help;

private:
    void PrepareToShow();
    CFormField& Add(const std::string& label, QWidget* editor);
    void Keep(std::function<void()> restore, std::function<bool()> isChanged);
    // `show` puts the value into the editor.
    template <class Shown>
    void Tie(const CFormVariable<Shown>& value, std::function<void(const Shown&)> show);
    template <class Shown>
    auto Take(const CFormVariable<Shown>& value);

    std::unique_ptr<CFormDialog> m_dialog;
};
