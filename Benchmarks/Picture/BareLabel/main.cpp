#include <QApplication>
#include <QLabel>
#include <unistd.h>

/// The least that a program with a text on the screen does. It reports its first picture to the benchmark, as an empty
/// list, and stays until it is ended.
class BareLabel final : public QLabel {
public:
    using QLabel::QLabel;

protected:
    void paintEvent(QPaintEvent* event) override
    {
        QLabel::paintEvent(event);
        if (::write(STDIN_FILENO, "[]\n", 3) != 3)
            QApplication::exit(1);
    }
};

int main(int count, char** arguments)
{
    QApplication application(count, arguments);
    BareLabel label(QStringLiteral("Backed up"));
    label.show();
    return QApplication::exec();
}
