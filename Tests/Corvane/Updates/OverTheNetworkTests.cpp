/*
 * Runs downloads and the update controller against a real TLS server on the loopback address.
 * `SetUp` makes a certificate, starts the server and makes the client trust it; a test then sets
 * `response` and fetches from `address`. Client and server share the thread, so both advance only
 * while Qt's event loop runs, which `QTest::qWaitFor` sees to.
 */
#include "Corvane/Shell/Updates/UpdateController.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Threads/MainLoop.h"
#include "Tests/Corvane/Updates/SignedFeeds.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <QSslKey>
#include <QSslServer>
#include <QTest>

using namespace platform;
using namespace platform::updates;
using corvane::UpdateController;
using testing::StartsWith;

namespace {

/// An https server on this machine, with a certificate of its own.
class OverTheNetwork : public testing::Test {
protected:
    // Qt needs an application object before its event loop and windows can be used, and there may
    // be just one. The count and arguments are static because Qt refers to them for as long as the
    // application lives.
    static void SetUpTestSuite()
    {
        static int count = 1;
        static char name[] = "test-updates";
        static char* arguments[] = {name, nullptr};
        [[maybe_unused]] static auto* const application = new ui::Application(count, arguments, "Quillmere");
    }

    void SetUp() override
    {
        // Self-signed, with the loopback address as alternative name, since the client compares
        // the certificate with the host in the URL. The key is left unencrypted so that Qt can
        // load it without a passphrase.
        const auto made = runProcess("/usr/bin/openssl",
            {"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes", "-subj", "/CN=test",
                "-addext", "subjectAltName=IP:127.0.0.1", "-keyout", folder / "key", "-out", folder / "certificate"},
            60);
        ASSERT_EQ(made.value().exitCode, 0) << made->errors;
        const QSslCertificate certificate(QByteArray::fromStdString(files::read(folder / "certificate")));
        QSslConfiguration configuration;
        configuration.setLocalCertificate(certificate);
        configuration.setPrivateKey({QByteArray::fromStdString(files::read(folder / "key")), QSsl::Ec});
        // The server asks the client for no certificate; the client's own check of the server is
        // unaffected.
        configuration.setPeerVerifyMode(QSslSocket::VerifyNone);
        server.setSslConfiguration(configuration);
        // No port is given, so the system picks a free one, which `address` then puts into the
        // URL.
        ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
        QObject::connect(&server, &QSslServer::pendingConnectionAvailable, [this] {
            QTcpSocket* socket = server.nextPendingConnection();
            // Whatever is asked for, the answer is `response` as it stands at that moment, so a
            // test can change it between downloads.
            QObject::connect(socket, &QTcpSocket::readyRead, [this, socket] { socket->write(response.c_str()); });
        });
        trust({certificate});
    }

    // Sets the default of the whole process. It outlasts a test, but `SetUp` replaces it with the
    // new certificate before the next.
    static void trust(const QList<QSslCertificate>& certificates)
    {
        QSslConfiguration configuration = QSslConfiguration::defaultConfiguration();
        configuration.setCaCertificates(certificates);
        QSslConfiguration::setDefaultConfiguration(configuration);
    }

    std::string address(const char* scheme = "https") const
    {
        return concat(scheme, "://127.0.0.1:", server.serverPort(), "/feed.xml");
    }

    void serve(const std::string& document)
    {
        response = concat("HTTP/1.1 200 OK\r\nContent-Length: ", document.size(), "\r\n\r\n", document);
    }

    /// The document, or "failed: " and the reason.
    static std::string fetched(const std::string& url, DownloadLimits limits = {})
    {
        // Declared before `tasks` and so destroyed after it, because the task writes its result
        // here.
        std::optional<std::string> result;
        OwnedTasks tasks;
        tasks.start([&]() -> Task<> {
            try {
                result = co_await download(url, limits);
            } catch (const UpdateError& error) {
                result = concat("failed: ", error.what());
            }
        });
        return QTest::qWaitFor([&] { return result.has_value(); }, 60'000) ? *result : "no answer";
    }

    TestFolder folder;
    // Keeps a proxy set in the environment from being used for the loopback address.
    TestVariable noProxy{"no_proxy", "127.0.0.1"};
    std::string response;
    QSslServer server;
};

TEST_F(OverTheNetwork, ADownloadIsBoundedAndNeverLeavesHTTPS)
{
    serve("0123456789");
    // The limit is inclusive: 10 bytes pass with a limit of 10 and fail with 9.
    EXPECT_EQ(fetched(address(), {.bytes = 10}), "0123456789");
    EXPECT_EQ(fetched(address(), {.bytes = 9}), "failed: the document is too large");
    EXPECT_EQ(fetched(address("http")), "failed: not an https address");

    // Promises 10 bytes and sends 5, so the client goes on waiting until its 0.2 seconds are over.
    response = "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n01234";
    EXPECT_EQ(fetched(address(), {.seconds = 0.2}), "failed: the server took too long");
    response = "HTTP/1.1 404 Not Found\r\nContent-Length: 2\r\n\r\nno";
    EXPECT_THAT(fetched(address()), StartsWith("failed: "));
    // Begins as https, but the redirect leads to an http address and is not followed.
    response = concat("HTTP/1.1 302 Found\r\nLocation: ", address("http"), "\r\nContent-Length: 0\r\n\r\n");
    EXPECT_EQ(fetched(address()), "failed: Insecure redirect");

    serve("0123456789");
    // With no authority trusted, the same server is refused during the handshake, before any
    // document is sent.
    trust({});
    EXPECT_THAT(fetched(address()), StartsWith("failed: SSL handshake failed"));
}

TEST_F(OverTheNetwork, AnUpdateFoundInTheBackgroundWaitsForTheUser)
{
    const Publisher publisher;
    serve(publisher.sign(twoReleases));
    Defaults preferences = Defaults::inMemory();
    UpdateController updates({.feed = address(), .publicKey = publisher.publicKey()});
    // Starts a check of its own, as automatic checks are on with these empty preferences.
    updates.start({.preferences = &preferences});
    EXPECT_TRUE(updates.automaticallyChecks);

    ASSERT_TRUE(QTest::qWaitFor([&] { return updates.availableVersion->has_value(); }, 60'000));
    EXPECT_EQ(*updates.availableVersion, "9.1.0");
    // What was found is noted in `availableVersion`, but no window opens by itself.
    EXPECT_EQ(ui::Window::key(), nullptr);

    // The user's own check clears the note at once; the window follows later, from the event loop.
    updates.checkForUpdates();
    EXPECT_EQ(*updates.availableVersion, std::nullopt);
    ASSERT_TRUE(QTest::qWaitFor([] { return ui::Window::key() != nullptr; }, 60'000));
    ui::Window::key()->close();
}

} // namespace
