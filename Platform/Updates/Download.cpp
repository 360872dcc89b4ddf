/*
 * Fetches one document over https into memory for a coroutine. `download` checks the address,
 * keeps a `Transfer` in its own frame, waits until the reply has finished and then takes the text
 * or the error from it. Too many bytes or too much time end the request through `abort`, which
 * makes the reply finish as well, so the coroutine has a single event to wait for.
 */
#include "Platform/Updates/Download.h"

#include "Platform/Threads/Callback.h"
#include "Platform/Updates/UpdateFeed.h"

#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QTimer>
#include <QUrl>

namespace platform::updates {
namespace {

QUrl parsedAddress(const std::string& url) { return {QString::fromStdString(url), QUrl::StrictMode}; }

/// One request. Destroying it aborts the request and ends the toolkit's network thread.
class Transfer {
public:
    Transfer(const std::string& url, DownloadLimits limits) : limits_(limits)
    {
        QNetworkRequest request(parsedAddress(url));
        // This policy refuses a redirect from https to http, so the check that `download` makes on
        // the first address holds for the later ones too.
        request.setAttribute(QNetworkRequest::RedirectPolicyAttribute, QNetworkRequest::NoLessSafeRedirectPolicy);
        request.setMaximumRedirectsAllowed(5);
        reply_ = network_.get(request);
        // The byte beyond the limit tells a document that just fits from one that is too long:
        // with 1048576 bytes allowed, the 1048577th gives it away. It also keeps a limit of 0 from
        // meaning an unlimited buffer.
        reply_->setReadBufferSize(limits.bytes + 1);
        QObject::connect(reply_, &QNetworkReply::readyRead, &connections_, [this] { receive(); });
        QTimer::singleShot(
            static_cast<int>(limits.seconds * 1000), &connections_, [this] { abort("the server took too long"); });
    }

    void whenFinished(const Callback<>& done)
    {
        QObject::connect(reply_, &QNetworkReply::finished, &connections_, [done] { done(); });
    }

    std::string result() const
    {
        // Comes first because an aborted reply reports an error too, but only that it was
        // cancelled.
        if (!abortReason_.empty())
            throw UpdateError(UpdateError::Kind::download, abortReason_);
        if (reply_->error() != QNetworkReply::NoError)
            throw UpdateError(UpdateError::Kind::download, reply_->errorString().toStdString());
        return received_.toStdString();
    }

private:
    void receive()
    {
        received_ += reply_->read(limits_.bytes + 1 - received_.size());
        if (received_.size() > limits_.bytes)
            abort("the document is too large");
    }

    void abort(const char* reason)
    {
        // Set before the call below, which can emit the finished signal itself; its receiver must
        // find the reason in place.
        abortReason_ = reason;
        reply_->abort();
    }

    const DownloadLimits limits_;
    QByteArray received_;
    std::string abortReason_;
    QNetworkAccessManager network_;
    QNetworkReply* reply_ = nullptr; // owned by `network_`
    QObject connections_;            // last: no signal arrives while the others are destroyed
};

} // namespace

bool isSecureAddress(const std::string& url)
{
    const QUrl address = parsedAddress(url);
    return address.isValid() && address.scheme() == QLatin1String("https") && !address.host().isEmpty();
}

Task<std::string> download(std::string url, DownloadLimits limits)
{
    if (!isSecureAddress(url))
        throw UpdateError(UpdateError::Kind::download, "not an https address");
    Transfer transfer(url, limits);
    co_await callback<>([&transfer](const Callback<>& done) { transfer.whenFinished(done); });
    co_return transfer.result();
}

} // namespace platform::updates
