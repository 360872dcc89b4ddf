#include "Platform/Interface/Desktop/Dialogs.h"

#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Threads/MainLoop.h"
#include "Platform/Interface/Desktop/LayerTexts.h"

#include <QFileDialog>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>

namespace platform::ui {
namespace {

DialogStandIn standIn;

QWidget* widgetOf(Window* window) { return window ? window->widget() : nullptr; }

void addMessage(QFileDialog& dialog, const std::string& message)
{
    auto* const layout = qobject_cast<QGridLayout*>(dialog.layout());
    if (!layout || message.empty())
        return;
    auto* const label = new QLabel(toQt(message), &dialog);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    layout->addWidget(label, layout->rowCount(), 0, 1, -1);
}

/// Closes only with a folder that isn't refused.
class FolderPanel final : public QFileDialog {
public:
    FolderPanel(const FolderDialog& request, Window* window) : QFileDialog(widgetOf(window)), request_(request)
    {
        setFileMode(Directory);
        setOption(ShowDirsOnly);
        setOption(ReadOnly); // no new folders
        setOption(DontUseNativeDialog);
        setDirectory(QFile::decodeName(request.folder.c_str()));
        if (!request.prompt.empty())
            setLabelText(Accept, toQt(request.prompt));
        addMessage(*this, request.message);
    }

    std::optional<std::string> answer() const
    {
        if (result() != Accepted || selectedFiles().size() != 1)
            return std::nullopt;
        return QFile::encodeName(selectedFiles().front()).toStdString();
    }

protected:
    void accept() override
    {
        const QStringList chosen = selectedFiles();
        if (request_.refuse && chosen.size() == 1) {
            if (const auto reason = request_.refuse(QFile::encodeName(chosen.front()).toStdString())) {
                QMessageBox box(QMessageBox::Warning, {}, toQt(reason->title), QMessageBox::Ok, this);
                box.setTextFormat(Qt::PlainText);
                box.setInformativeText(toQt(reason->text));
                box.exec();
                return;
            }
        }
        QFileDialog::accept();
    }

private:
    FolderDialog request_;
};

/// Gives a place for a new file; what is there already is the caller's to see.
class SavePanel final : public QFileDialog {
public:
    SavePanel(const SaveDialog& request, Window* window) : QFileDialog(widgetOf(window))
    {
        setAcceptMode(AcceptSave);
        setFileMode(AnyFile);
        setOption(DontConfirmOverwrite);
        setOption(DontUseNativeDialog);
        setWindowTitle(toQt(request.title));
        setDirectory(QFile::decodeName(request.folder.c_str()));
        selectFile(QFile::decodeName(request.name.c_str()));
        if (!request.prompt.empty())
            setLabelText(Accept, toQt(request.prompt));
        if (!request.nameLabel.empty())
            setLabelText(FileName, toQt(request.nameLabel));
        addMessage(*this, request.message);
        name_ = findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
    }

    std::optional<std::string> answer() const
    {
        return result() == Accepted && !path_.empty() ? std::optional(path_) : std::nullopt;
    }

protected:
    void accept() override
    {
        const std::string name = name_ ? QFile::encodeName(name_->text()).toStdString() : std::string();
        if (!isFileName(name))
            return;
        const std::string folder = QFile::encodeName(directory().absolutePath()).toStdString();
        path_ = folder + (folder.ends_with('/') ? "" : "/") + name;
        done(Accepted);
    }

private:
    QLineEdit* name_ = nullptr;
    std::string path_;
};

template <class Panel>
void show(Panel* panel, std::function<void(std::optional<std::string>)> answer)
{
    panel->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(
        panel, &QDialog::finished, panel, [panel, answer = std::move(answer)] { answer(panel->answer()); });
    panel->open();
}

void answerLater(std::function<void(std::optional<std::string>)> answer, std::optional<std::string> path)
{
    MainLoop::shared().post([=] { answer(path); });
}

} // namespace

int runAlert(const Alert& alert, Window* window)
{
    if (standIn.alert)
        return standIn.alert(alert);
    QMessageBox box(QMessageBox::NoIcon, {}, toQt(alert.title), QMessageBox::NoButton, widgetOf(window));
    box.setTextFormat(Qt::PlainText);
    box.setInformativeText(toQt(alert.text));
    std::vector<QAbstractButton*> buttons;
    for (const std::string& title : alert.buttons) {
        const bool isFirst = buttons.empty();
        const bool isLast = buttons.size() + 1 == alert.buttons.size();
        QPushButton* const button = box.addButton(toQt(title).replace(QLatin1Char('&'), QLatin1String("&&")),
            isFirst ? QMessageBox::AcceptRole : QMessageBox::RejectRole);
        if (isFirst)
            box.setDefaultButton(button);
        if (isLast)
            box.setEscapeButton(button);
        buttons.push_back(button);
    }
    box.exec();
    const auto pressed = std::find(buttons.begin(), buttons.end(), box.clickedButton());
    return pressed == buttons.end() ? static_cast<int>(buttons.size()) - 1
                                    : static_cast<int>(pressed - buttons.begin());
}

void showFolderDialog(
    const FolderDialog& dialog, Window* window, std::function<void(std::optional<std::string>)> answer)
{
    if (standIn.folder)
        return answerLater(std::move(answer), standIn.folder(dialog));
    show(new FolderPanel(dialog, window), std::move(answer));
}

std::optional<std::string> runFolderDialog(const FolderDialog& dialog, Window* window)
{
    if (standIn.folder)
        return standIn.folder(dialog);
    FolderPanel panel(dialog, window);
    panel.exec();
    return panel.answer();
}

void showSaveDialog(const SaveDialog& dialog, Window* window, std::function<void(std::optional<std::string>)> answer)
{
    if (standIn.save)
        return answerLater(std::move(answer), standIn.save(dialog));
    show(new SavePanel(dialog, window), std::move(answer));
}

void setDialogStandIn(DialogStandIn other) { standIn = std::move(other); }

bool isFileName(const std::string& name)
{
    return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos &&
           name.find('\0') == std::string::npos;
}

} // namespace platform::ui
