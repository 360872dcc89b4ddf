#include "Platform/Interface/Desktop/Dialogs.h"

#include "Platform/Interface/Desktop/AlertWindow.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/ToolkitLook.h"
#include "Platform/Threads/MainLoop.h"

#include <QDialogButtonBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>

namespace platform::ui {
namespace {

DialogStandIn standIn;

QWidget* widgetOf(Window* window) { return window ? window->widget() : nullptr; }

/// The toolkit's file dialog in the look of the views. The desktop's own can't validate a choice while it stays open.
class FilePanel : public QFileDialog {
protected:
    FilePanel(Window* window, const std::string& folder, const std::string& prompt, const std::string& message)
        : QFileDialog(widgetOf(window))
    {
        setOption(DontUseNativeDialog);
        setDirectory(QFile::decodeName(folder.c_str()));
        if (!prompt.empty())
            setLabelText(Accept, toQt(prompt));
        simplifyFileDialog(*this);
        addLastRow(message);
        colorFileDialog(*this, Application::shared().environment().colorScheme);
    }

    bool event(QEvent* event) override
    {
        if (event->type() == QEvent::ApplicationPaletteChange)
            colorFileDialog(*this, Application::shared().environment().colorScheme);
        return QFileDialog::event(event);
    }

private:
    /// The message, with the buttons beside it.
    void addLastRow(const std::string& message)
    {
        auto* const grid = qobject_cast<QGridLayout*>(layout());
        auto* const buttons = findChild<QDialogButtonBox*>();
        if (!grid || !buttons)
            return;
        auto* const label = new QLabel(toQt(message), this);
        label->setTextFormat(Qt::PlainText);
        label->setWordWrap(true);
        grid->removeWidget(buttons);
        auto* const row = new QHBoxLayout;
        row->setContentsMargins(0, 8, 0, 0);
        row->addWidget(label, 1);
        row->addWidget(buttons);
        grid->addLayout(row, grid->rowCount(), 0, 1, -1);
    }
};

/// Closes only with a folder that isn't refused.
class FolderPanel final : public FilePanel {
public:
    FolderPanel(const FolderDialog& request, Window* window)
        : FilePanel(window, request.folder, request.prompt, request.message), request_(request)
    {
        setFileMode(Directory);
        setOption(ShowDirsOnly);
        setOption(ReadOnly, !request.canCreateFolders);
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
                runAlertWindow(*reason, this);
                return;
            }
        }
        QFileDialog::accept();
    }

private:
    FolderDialog request_;
};

/// Asks for the path of a new file; the caller deals with an existing one.
class SavePanel final : public FilePanel {
public:
    SavePanel(const SaveDialog& request, Window* window)
        : FilePanel(window, request.folder, request.prompt, request.message),
          proposedName_(QFile::decodeName(request.name.c_str())),
          name_(findChild<QLineEdit*>(QStringLiteral("fileNameEdit")))
    {
        setAcceptMode(AcceptSave);
        setFileMode(AnyFile);
        setOption(DontConfirmOverwrite);
        setWindowTitle(toQt(request.title));
        selectFile(proposedName_);
        if (!request.nameLabel.empty())
            setLabelText(FileName, toQt(request.nameLabel));
    }

    std::optional<std::string> answer() const
    {
        return result() == Accepted && !path_.empty() ? std::optional(path_) : std::nullopt;
    }

protected:
    void accept() override
    {
        // A folder that is selected in the list or typed into the name field is entered, not confirmed.
        const QFileInfo chosen(selectedFiles().value(0));
        const QString typed = name_->text();
        if (chosen.isDir()) {
            const bool wasTyped = name_->isModified() && isTypedFolder(typed, chosen);
            setDirectory(chosen.absoluteFilePath());
            name_->setText(wasTyped ? proposedName_ : typed);
            name_->setFocus();
            return;
        }
        if (!isFileName(QFile::encodeName(chosen.fileName()).toStdString()) || !chosen.dir().exists())
            return;
        path_ = QFile::encodeName(chosen.absoluteFilePath()).toStdString();
        done(Accepted);
    }

private:
    static bool isTypedFolder(const QString& typed, const QFileInfo& folder)
    {
        return typed == folder.fileName() || typed.contains(QLatin1Char('/')) || typed == QLatin1String("~");
    }

    QString proposedName_;
    QLineEdit* name_;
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
    return standIn.alert ? standIn.alert(alert) : runAlertWindow(alert, widgetOf(window));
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
