#include "platform/ui/Dialog.h"

#include "platform/ui/Frame.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Resources.h"
#include "platform/ui/WinApp.h"

#include <QAbstractButton>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>
#include <QSpinBox>
#include <QVBoxLayout>

static QString ToQt(const std::string& text) { return QString::fromStdString(text); }

static QString NameOf(unsigned id) { return QString("item%1").arg(id); }

QWidget* DefaultDialogParent()
{
    if (QWidget* dialog = QApplication::activeModalWidget())
        return dialog;
    return CWinApp::Get() ? CWinApp::Get()->GetMainWnd() : nullptr;
}

CDialog::CDialog(unsigned resource, QWidget* parent)
    : QDialog(parent ? parent : DefaultDialogParent()), CWnd(this), m_resource(resource)
{
    const CResourceLine* lines = FindResource("dialog", resource);
    if (!lines)
        throw std::runtime_error("There is no dialog " + std::to_string(resource));
    Build(*lines, *new QVBoxLayout(this));
}

// Words of a line: an identifying number where its kind has one, then a text or a range.
static QWidget* NewItem(const CResourceLine& line)
{
    auto word = [&](std::size_t i) {
        return i < line.words.size() ? ToQt(line.words[i]) : QString();
    };
    const std::string& kind = line.text;
    if (kind == "label") {
        auto* label = new QLabel(line.words.size() > 1 ? word(1) : word(0));
        label->setWordWrap(label->text().size() > 60);
        return label;
    }
    if (kind == "edit")
        return new QLineEdit;
    if (kind == "text")
        return new QPlainTextEdit;
    if (kind == "check")
        return new QCheckBox(word(1));
    if (kind == "radio")
        return new QRadioButton(word(1));
    if (kind == "button") {
        auto* button = new QPushButton(word(1));
        button->setAutoDefault(false);
        return button;
    }
    if (kind == "combo")
        return new QComboBox;
    if (kind == "list" || kind == "multilist") {
        auto* list = new QListWidget;
        if (kind == "multilist")
            list->setSelectionMode(QAbstractItemView::ExtendedSelection);
        return list;
    }
    if (kind == "spin") {
        auto* spin = new QSpinBox;
        spin->setRange(word(1).toInt(), word(2).toInt());
        return spin;
    }
    if (kind == "slider") {
        auto* slider = new QSlider(Qt::Horizontal);
        slider->setRange(word(1).toInt(), word(2).toInt());
        return slider;
    }
    if (kind == "line") {
        auto* frame = new QFrame;
        frame->setFrameStyle(int(QFrame::HLine) | int(QFrame::Sunken));
        return frame;
    }
    throw std::runtime_error("A dialog has no items of the kind " + kind);
}

// Anything that the user does with the control arrives in OnItem.
static void Connect(CDialog& dialog, QWidget* item, unsigned id)
{
    auto report = [&dialog, id] { dialog.OnItem(id); };
    if (auto* button = qobject_cast<QAbstractButton*>(item))
        QObject::connect(button, &QAbstractButton::clicked, &dialog, report);
    else if (auto* combo = qobject_cast<QComboBox*>(item))
        QObject::connect(combo, &QComboBox::activated, &dialog, report);
    else if (auto* edit = qobject_cast<QLineEdit*>(item))
        QObject::connect(edit, &QLineEdit::textEdited, &dialog, report);
    else if (auto* spin = qobject_cast<QSpinBox*>(item))
        QObject::connect(spin, &QSpinBox::valueChanged, &dialog, report);
    else if (auto* slider = qobject_cast<QSlider*>(item))
        QObject::connect(slider, &QSlider::valueChanged, &dialog, report);
    else if (auto* list = qobject_cast<QListWidget*>(item))
        QObject::connect(list, &QListWidget::itemSelectionChanged, &dialog, report);
}

static QWidget* NewButtons(CDialog& dialog, const CResourceLine& line)
{
    auto* box = new QDialogButtonBox;
    for (const std::string& word : line.words) {
        if (word == "ok")
            QObject::connect(box->addButton(QDialogButtonBox::Ok), &QPushButton::clicked, &dialog,
                             &CDialog::OnOK);
        else if (word == "cancel")
            QObject::connect(box->addButton(QDialogButtonBox::Cancel), &QPushButton::clicked,
                             &dialog, &CDialog::OnCancel);
        else if (word == "close")
            QObject::connect(box->addButton(QDialogButtonBox::Close), &QPushButton::clicked,
                             &dialog, &CDialog::OnCancel);
        else if (word == "help")
            QObject::connect(box->addButton(QDialogButtonBox::Help), &QPushButton::clicked, &dialog,
                             &CDialog::OnHelp);
    }
    return box;
}

void CDialog::Build(const CResourceLine& container, QBoxLayout& layout)
{
    QButtonGroup* radios = nullptr;
    for (const CResourceLine& line : container.lines) {
        if (line.text == "title") {
            setWindowTitle(ToQt(line.words.at(0)));
        } else if (line.text == "row" || line.text == "column") {
            auto* inner = new QBoxLayout(line.text == "row" ? QBoxLayout::LeftToRight
                                                            : QBoxLayout::TopToBottom);
            layout.addLayout(inner);
            Build(line, *inner);
        } else if (line.text == "group") {
            auto* group = new QGroupBox(ToQt(line.words.at(0)));
            layout.addWidget(group);
            Build(line, *new QVBoxLayout(group));
        } else if (line.text == "space") {
            layout.addStretch();
        } else if (line.text == "buttons") {
            layout.addWidget(NewButtons(*this, line));
        } else {
            QWidget* item = NewItem(line);
            layout.addWidget(item);
            if (unsigned id = line.Number()) {
                item->setObjectName(NameOf(id));
                Connect(*this, item, id);
            }
            if (auto* radio = qobject_cast<QRadioButton*>(item)) {
                if (!radios)
                    radios = new QButtonGroup(this);
                radios->addButton(radio);
            }
        }
    }
}

QWidget* CDialog::FindItem(unsigned id) const { return findChild<QWidget*>(NameOf(id)); }

std::string CDialog::GetText(unsigned id) const
{
    if (auto* edit = Item<QLineEdit>(id))
        return edit->text().toStdString();
    if (auto* text = Item<QPlainTextEdit>(id))
        return text->toPlainText().toStdString();
    if (auto* combo = Item<QComboBox>(id))
        return combo->currentText().toStdString();
    if (auto* label = Item<QLabel>(id))
        return label->text().toStdString();
    if (auto* button = Item<QAbstractButton>(id))
        return button->text().toStdString();
    return {};
}

void CDialog::SetText(unsigned id, const std::string& text)
{
    if (auto* edit = Item<QLineEdit>(id))
        edit->setText(ToQt(text));
    else if (auto* many = Item<QPlainTextEdit>(id))
        many->setPlainText(ToQt(text));
    else if (auto* combo = Item<QComboBox>(id))
        combo->setCurrentText(ToQt(text));
    else if (auto* label = Item<QLabel>(id))
        label->setText(ToQt(text));
    else if (auto* button = Item<QAbstractButton>(id))
        button->setText(ToQt(text));
}

bool CDialog::IsChecked(unsigned id) const
{
    auto* button = Item<QAbstractButton>(id);
    return button && button->isChecked();
}

void CDialog::SetChecked(unsigned id, bool on)
{
    if (auto* button = Item<QAbstractButton>(id))
        button->setChecked(on);
}

int CDialog::GetNumber(unsigned id) const
{
    if (auto* spin = Item<QSpinBox>(id))
        return spin->value();
    if (auto* slider = Item<QSlider>(id))
        return slider->value();
    if (auto* combo = Item<QComboBox>(id))
        return combo->currentIndex();
    if (auto* list = Item<QListWidget>(id))
        return list->currentRow();
    return 0;
}

void CDialog::SetNumber(unsigned id, int value)
{
    if (auto* spin = Item<QSpinBox>(id))
        spin->setValue(value);
    else if (auto* slider = Item<QSlider>(id))
        slider->setValue(value);
    else if (auto* combo = Item<QComboBox>(id))
        combo->setCurrentIndex(value);
    else if (auto* list = Item<QListWidget>(id))
        list->setCurrentRow(value);
}

int CDialog::DoModal()
{
    OnInitDialog();
    if (auto* first = findChild<QLineEdit*>()) // also that of a spin box
        first->selectAll();                    // so that typing replaces what it shows
    return exec() == Accepted ? IDOK : IDCANCEL;
}

void CDialog::OnOK() { accept(); }

void CDialog::OnCancel() { QDialog::reject(); }

void CDialog::reject() { OnCancel(); }

void CDialog::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_F1)
        OnHelp();
    else
        QDialog::keyPressEvent(event);
}
