#include "Platform/Foundation/Files.h"
#include "Platform/Interface/FilePictures.h"
#include "Platform/Interface/Nodes/FileReads.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Threads/RunToEnd.h"
#include "Platform/Threads/Semaphore.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <QIcon>
#include <QImage>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <vector>

namespace {

using namespace platform::ui;

// GoogleTest builds a new fixture for each test, so a name such as notes.txt can be used in two of
// them without clashing.
class FilePictures : public testing::Test {
protected:
    // Returns the full path, so that a call can stand directly as the argument of the function
    // under test.
    std::string write(const std::string& name, const std::string& bytes) const
    {
        platform::files::writeAtomically(folder / name, bytes);
        return folder / name;
    }

    const TestFolder folder;
};

// Gives four bytes, highest first, zeros included: 300 becomes 00 00 01 2C. PNG stores its numbers
// in this order.
std::string bigEndian(std::uint32_t number)
{
    return {static_cast<char>(number >> 24), static_cast<char>(number >> 16), static_cast<char>(number >> 8),
        static_cast<char>(number)};
}

/// The beginning of a PNG file that claims this size; its checksum is right.
std::string pngHeader(std::uint32_t width, std::uint32_t height)
{
    // The explicit length 5 keeps the zero bytes, at which a plain literal would end.
    const std::string chunk = "IHDR" + bigEndian(width) + bigEndian(height) + std::string("\x08\x06\0\0\0", 5);
    // This is the CRC-32 that PNG uses, worked out bit by bit: it starts with all bits set and is
    // inverted at the end. It covers the chunk's type and data.
    std::uint32_t sum = ~0u;
    for (const char byte : chunk) {
        sum ^= static_cast<unsigned char>(byte);
        for (int bit = 0; bit < 8; ++bit)
            sum = sum >> 1 ^ (sum & 1 ? 0xedb88320u : 0);
    }
    // The length counts the data without the four letters of the type: 4 + 4 + 5 = 13.
    return "\x89PNG\r\n\x1a\n" + bigEndian(13) + chunk + bigEndian(~sum);
}

TEST_F(FilePictures, ThumbnailsFitTheirRoom)
{
    QImage image(600, 300, QImage::Format_RGB32);
    image.fill(Qt::red);
    const std::string path = folder / "picture.png";
    ASSERT_TRUE(image.save(QString::fromStdString(path)));
    const ImageData small = makeThumbnail(path, {100, 100}, 2);
    // The width decides: 600 into 100 is a sixth, and a sixth of 300 is 50. The size doesn't grow
    // with the scale of 2.
    EXPECT_EQ(small.size(), (Size{100, 50}));
    EXPECT_EQ(small.image().pixelColor(10, 10), QColor(Qt::red));
    EXPECT_EQ(makeThumbnail(path, {1000, 1000}, 1).size(), (Size{600, 300})) << "never larger than it is";
    EXPECT_FALSE(makeThumbnail(write("notes.txt", "Dear landlord,\n"), {100, 100}, 1).isEmpty());
}

TEST_F(FilePictures, APictureWithAPaletteIsDrawnAtAnySize)
{
    QImage image(300, 300, QImage::Format_Indexed8);
    // The table has a single colour, so filling with index 0 paints the whole picture in it.
    image.setColorTable({qRgb(200, 30, 10)});
    image.fill(0);
    for (const char* format : {"PNG", "BMP"}) {
        const std::string path = folder / format;
        ASSERT_TRUE(image.save(QString::fromStdString(path), format));
        const ImageData picture = makeThumbnail(path, {600, 600}, 2);
        // At scale 2 a side of 150 spans 300 pixels, the picture's own width, while 149 spans 298.
        // The sides therefore cover both drawing pixel for pixel and shrinking, slightly or a lot.
        for (const double side : {40, 140, 149, 150}) {
            Shown preview(Image(picture), {side, side}, {.scale = 2});
            EXPECT_EQ(preview.image().image().pixelColor(10, 10), QColor(200, 30, 10)) << format << ' ' << side;
        }
    }
}

TEST_F(FilePictures, ThumbnailsAreMadeOnAThread)
{
    const std::string path = write("notes.txt", "Dear landlord,\n");
    const ImageData page = platform::runToEnd([&] { return thumbnail(path, {100, 100}, 1); });
    EXPECT_FALSE(page.isEmpty());
}

TEST_F(FilePictures, TheFirstPageOfADocument)
{
    if (!platform::files::exists("/usr/bin/pdftoppm"))
        GTEST_SKIP() << "the tool for pages isn't installed";
    // Objects are numbered from 1 by their place here, and the references such as "2 0 R" rely on
    // that order.
    const std::string objects[] = {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 400]>>"};
    std::string document = "%PDF-1.4\n";
    std::string places;
    for (int index = 0; index < 3; ++index) {
        char place[24];
        // An entry holds the offset at which its object begins, so it is made before the object is
        // appended. The first is 9, the length of the "%PDF-1.4" line. Entries must be exactly 20
        // bytes, hence the space before the line break.
        std::snprintf(place, sizeof place, "%010zu 00000 n \n", document.size());
        places += place;
        document += std::to_string(index + 1) + " 0 obj" + objects[index] + " endobj\n";
    }
    // Taken before the table is appended, because startxref must give the offset of the word
    // "xref".
    const std::string table = std::to_string(document.size());
    document +=
        "xref\n0 4\n0000000000 65535 f \n" + places + "trailer<</Size 4/Root 1 0 R>>\nstartxref\n" + table + "\n%%EOF";
    // The page is 300 by 400, so its height decides: 200 / 400 halves it to 150 by 200.
    EXPECT_EQ(makeThumbnail(write("page.pdf", document), {200, 200}, 1).size(), (Size{150, 200}));
}

TEST_F(FilePictures, HostileFilesHaveNone)
{
    const Size room{200, 200};
    // The file is only 33 bytes long but claims ten thousand million pixels.
    EXPECT_TRUE(makeThumbnail(write("huge.png", pngHeader(100000, 100000)), room, 2).isEmpty());
    EXPECT_TRUE(makeThumbnail(write("cut.png", pngHeader(100, 100)), room, 2).isEmpty());
    // The length 3 keeps the zero byte inside the text.
    EXPECT_TRUE(makeThumbnail(write("binary.txt", std::string("a\0b", 3)), room, 2).isEmpty());
    EXPECT_TRUE(makeThumbnail(write("broken.pdf", "%PDF-1.4 nothing"), room, 2).isEmpty());
    EXPECT_TRUE(makeThumbnail(folder.path(), room, 2).isEmpty());
    EXPECT_TRUE(makeThumbnail(folder / "missing.png", room, 2).isEmpty());
    // This device yields bytes without end, so reading it to its end would hang the test.
    EXPECT_TRUE(makeThumbnail("/dev/zero", room, 2).isEmpty());
}

TEST_F(FilePictures, WhatAFileHoldsDecidesNotItsName)
{
    QImage image(60, 30, QImage::Format_RGB32);
    image.fill(Qt::red);
    const std::string photo = folder / "photo.png";
    ASSERT_TRUE(image.save(QString::fromStdString(photo), "JPEG"));
    EXPECT_EQ(makeThumbnail(photo, {100, 100}, 1).size(), (Size{60, 30}));

    for (const std::string name : {"logo.svg", "logo.png"}) { // a drawing that holds itself
        const std::string drawing = "<svg xmlns='http://www.w3.org/2000/svg' width='10' height='10' "
                                    "xmlns:xlink='http://www.w3.org/1999/xlink'><image width='10' height='10' "
                                    "xlink:href='" +
                                    name + "'/></svg>";
        EXPECT_TRUE(makeThumbnail(write(name, drawing), {100, 100}, 1).isEmpty()) << name;
    }
}

TEST_F(FilePictures, FewAreReadAtATimeAndNoneForNobody)
{
    constexpr int count = 20;
    std::atomic<int> running = 0;
    std::atomic<int> most = 0;
    std::atomic<int> reads = 0;
    platform::Semaphore begun, mayEnd;
    // Each read holds its place until mayEnd is signalled, so reads that are let in together pile
    // up and can be counted.
    const std::function<int(const IsCancelled&)> read = [&](const IsCancelled&) {
        most = std::max(most.load(), ++running);
        ++reads;
        begun.signal();
        mayEnd.wait();
        --running;
        return 0;
    };
    platform::runToEnd([&]() -> platform::Task<> {
        std::vector<platform::TaskHandle> tasks;
        for (int task = 0; task < count; ++task)
            tasks.push_back(platform::start([&]() -> platform::Task<> { co_await readInTurn(read); }));
        co_await platform::sleepFor(0.001);
        // Makes sure that at least one read is under way before the cancelling. It blocks the
        // thread that runs this task, so the read has to be on another one.
        begun.wait();
        // Cancelled while the begun reads are still held, so the tasks waiting for their turn have
        // to give up without reading.
        for (const platform::TaskHandle& task : tasks)
            task.cancel();
        // One signal for each possible read is enough however many began; a read that finds none
        // would wait forever.
        for (int task = 0; task < count; ++task)
            mayEnd.signal();
        // Sleeping between looks lets the tasks go on, and the counts are compared only once all
        // have finished.
        for (const platform::TaskHandle& task : tasks)
            while (!task.isFinished())
                co_await platform::sleepFor(0.001);
    });
    EXPECT_LT(most, count);
    EXPECT_LT(reads, count);
}

TEST_F(FilePictures, EveryItemHasAnIcon)
{
    // None of these files is written, so the icon can't depend on contents. The byte ff is not
    // valid in UTF-8.
    for (const char* name : {"a.pdf", "b.unknown-kind", "c", "", "d\xff.txt"})
        for (const bool isFolder : {false, true})
            EXPECT_EQ(fileIcon(folder / name, isFolder, 24, 1).size().width, 24) << name;
}

TEST_F(FilePictures, AnIconIsNeverAnOutlineInTheColourOfTheWindow)
{
    QImage outline(16, 16, QImage::Format_ARGB32);
    outline.fill(QColor(40, 40, 40));
    // The outline is one dark colour that differs only in opacity; the other picture has two
    // colours.
    outline.setPixelColor(0, 0, QColor(40, 40, 40, 160));
    QImage picture(32, 32, QImage::Format_ARGB32);
    picture.fill(Qt::blue);
    picture.setPixelColor(31, 31, Qt::white);
    for (const QImage& icon : {outline, picture}) {
        // The folders are named 16 and 32 after the widths, matching the directories listed in the
        // theme's index.
        const std::string place = "Outlines/" + std::to_string(icon.width());
        platform::files::createFolders(folder / place);
        ASSERT_TRUE(icon.save(QString::fromStdString(folder / place + "/folder.png")));
    }
    write("Outlines/index.theme", "[Icon Theme]\nName=Outlines\nDirectories=16,32\n"
                                  "[16]\nSize=16\nType=Fixed\n[32]\nSize=32\nType=Fixed\n");
    fileIcon("Desktop", true, 24, 1); // chooses a theme
    // Saved after the call above, so that the theme it chose is the one restored. The checks below
    // are EXPECT, which lets a failure still reach the restoring.
    const auto before = std::pair(QIcon::themeSearchPaths(), QIcon::themeName());
    QIcon::setThemeSearchPaths({QString::fromStdString(folder.path())});
    QIcon::setThemeName("Outlines");
    // The outline has exactly the 16 pixels asked for, yet the blue picture of 32 must be taken
    // and shrunk. Its white corner lands far from pixel (1, 1).
    EXPECT_EQ(fileIcon("Desktop", true, 16, 1).image().pixelColor(1, 1), QColor(Qt::blue));
    EXPECT_EQ(fileIcon("Desktop", true, 16, 2).size(), (Size{16, 16}));
    QIcon::setThemeSearchPaths(before.first);
    QIcon::setThemeName(before.second);
}

} // namespace
