/*
 * Takes requests through one HTTP/3 connection: RoundTrip() settles the method and which error the
 * caller sees, roundTrip() waits for what the request needs and opens a stream, and doRequest()
 * sends and then reads up to the final response. A body in the extras is sent in the background,
 * so that the response can be read meanwhile. The shared state in rawConn_ is used inside
 * `connection_->with` or `attempt`, which give the caller its turn on the connection.
 */
#include "engine/quic/http3/ClientConn.h"

#include "engine/quic/http3/HeaderFields.h"
#include "platform/Background.h"

#include <array>
#include <fmt/format.h>

namespace engine::http3 {

using platform::Context;

ClientConn::ClientConn(std::shared_ptr<quic::SharedConnection> connection, const Settings& settings)
    : connection_(std::move(connection)),
      requestSettings_{.MaxResponseHeaderBytes = settings.Connection.MaxResponseHeaderBytes,
                       .DisableCompression = settings.DisableCompression},
      logger_(settings.Connection.Logger) {
    connection_->with([&](quic::StreamConnection& connection) {
        rawConn_ = std::make_shared<RawConn>(connection, settings.Connection);
    });
    connection_->setApplication(rawConn_);
}

bool ClientConn::HandshakeComplete() const {
    bool complete = false;
    connection_->with([&](quic::StreamConnection& connection) { complete = connection.HandshakeComplete(); });
    return complete;
}

// MARK: opening

Result<std::shared_ptr<RequestStream>> ClientConn::openRequestStream(const Context& context,
                                                                     const ClientTrace& trace) const {
    Result<> allowed;
    // Asked before the wait for a stream, so that a refusal comes at once. Things may change
    // during that wait, which is why TrackStream() can still refuse below.
    connection_->with([&](quic::StreamConnection&) { allowed = rawConn_->MayOpenStream(); });
    if (!allowed) return fail(allowed.error());
    auto opened = quic::OpenStreamSync(context, connection_);
    if (!opened) return fail(opened.error());

    Stream::Settings settings{.maxHeaderBytes = requestSettings_.MaxResponseHeaderBytes,
                              .gotFirstResponseByte = trace.gotFirstResponseByte};
    connection_->with([&](quic::StreamConnection&) {
        allowed = rawConn_->TrackStream((*opened)->Core());
        settings.recorder = rawConn_->Recorder();
    });
    if (!allowed) return fail(allowed.error());
    // Needs the stream's ID, so it has to be made before `*opened` is moved into the Stream. The
    // RequestStream then shares in owning the watcher, which keeps the context in effect.
    auto watcher = std::make_shared<CancelWatcher>(connection_, rawConn_, (*opened)->StreamID(), context);
    auto stream = std::make_shared<Stream>(connection_, rawConn_, std::move(*opened), std::move(settings));
    return std::make_shared<RequestStream>(std::move(stream), requestSettings_, std::move(watcher));
}

/// The server must have said that it takes such requests.
Result<> ClientConn::awaitExtendedConnect(const Context& context) const {
    Result<> allowed;
    // The wait ends with the server's settings or with the connection's error, so `settled` is
    // false only if the context ended first. Settings that are already here count even if the
    // connection has failed since.
    const bool settled = connection_->attempt(context, [&](quic::StreamConnection& connection) {
        const auto& settings = rawConn_->ServerSettings();
        if (settings && !settings->ExtendedConnect) allowed = fail("http3: server didn't enable Extended CONNECT");
        if (!settings && connection.Error()) allowed = fail(*connection.Error());
        return settings || connection.Error();
    });
    return settled ? allowed : fail(context.error().value_or(platform::ErrDeadlineExceeded));
}

// MARK: a whole exchange

Result<StreamedResponse> ClientConn::RoundTrip(const Request& request, const RequestExtras& extras) const {
    Result<StreamedResponse> response = fail(quic::ErrClosed);
    if (request.method == "GET_0RTT" || request.method == "HEAD_0RTT") {
        Request renamed = request;
        // The request is const, so a copy gets the real method: "GET_0RTT" has 8 characters and
        // loses 5, which leaves "GET".
        renamed.method.resize(renamed.method.size() - std::string_view("_0RTT").size());
        response = roundTrip(renamed, extras, true);
    } else {
        response = roundTrip(request, extras, false);
    }
    if (response) return response;
    // The end of the context also gives the stream up, and that would show as a stream error; the
    // context's own error tells the caller the real reason.
    return fail(request.context.error().value_or(response.error()));
}

Result<StreamedResponse> ClientConn::roundTrip(const Request& request, const RequestExtras& extras, bool early) const {
    const auto isReady = [](quic::StreamConnection& connection) {
        return connection.HandshakeComplete() || connection.Error();
    };
    // A failed connection counts as ready too, so only the context can make this fail. The
    // connection's error is left to the steps below.
    if (!early && !connection_->attempt(request.context, isReady))
        return fail(request.context.error().value_or(platform::ErrDeadlineExceeded));
    if (isExtendedConnect(request, extras)) {
        if (auto allowed = awaitExtendedConnect(request.context); !allowed) return fail(allowed.error());
    }
    auto stream = openRequestStream(request.context, extras.Trace);
    if (!stream) {
        // Nothing of the request has been sent at this point, which is what ConnUnusable promises.
        // Errors from doRequest() don't get it, since the server may have seen the request by
        // then.
        return fail(
            platform::Error::with(ConnUnusable{}, "http3: conn unusable: " + stream.error().text(), {stream.error()}));
    }
    Result<StreamedResponse> response = doRequest(request, extras, *stream);
    return response ? std::move(response) : fail(maybeReplaceError(response.error()));
}

Result<StreamedResponse> ClientConn::doRequest(const Request& request, const RequestExtras& extras,
                                               const std::shared_ptr<RequestStream>& stream) const {
    if (Result<> sent = sendRequest(request, extras, stream); !sent) {
        logger_.Debugf("error writing request error={}", sent.error().text());
        // A server may refuse to read a request and answer all the same, but not one that never left.
        if (!sent.error().as<quic::StreamError>()) return fail(sent.error());
    }

    constexpr int maxInformationalResponses = 5;
    // The first five informational responses are passed on; the sixth is read with `informational`
    // at 5 and ends the exchange. A 101 counts as final although it is a 1xx.
    for (int informational = 0;; ++informational) {
        Result<StreamedResponse> response = stream->ReadResponse();
        if (!response) return response;
        const int status = response->head.status;
        if (status < 100 || status >= 200 || status == 101) {
            // Read only now, because an early request can start before the handshake has finished.
            connection_->with([&](quic::StreamConnection& connection) { response->head.tls = connection.TLS(); });
            return response;
        }
        if (informational == maxInformationalResponses) {
            stream->Cancel(ErrCode::H3_EXCESSIVE_LOAD);
            return fail("http3: too many 1xx informational responses");
        }
        notify(extras.Trace.got1xxResponse, status, response->head.headers);
        if (status == 100) notify(extras.Trace.got100Continue);
    }
}

// MARK: sending

namespace {

/// Sends what `body` gives, as far as it was declared.
Result<> sendRequestBody(RequestStream& stream, Body& body, std::int64_t contentLength) {
    // A length of 0 or less means that none was declared, and then everything is sent.
    std::array<std::uint8_t, 8192> buffer;
    std::int64_t total = 0;
    for (;;) {
        auto [count, error] = body.Read(buffer);
        // Never writes more than was declared, but goes on reading to learn the real length. With
        // 10 declared and 8 sent, a read of 5 writes 2 and makes the total 13, which the error at
        // the end reports.
        std::size_t wanted = count;
        if (contentLength > 0)
            wanted = static_cast<std::size_t>(
                std::clamp<std::int64_t>(contentLength - total, 0, static_cast<std::int64_t>(count)));
        total += static_cast<std::int64_t>(count);
        if (wanted > 0) {
            if (auto written = stream.Write({buffer.data(), wanted}); written.error) return fail(*written.error);
        }
        // A read may bring bytes together with its error or the end, so the bytes are written
        // before this is looked at.
        if (!error) continue;
        if (!error->is(quic::ErrEOF)) {
            // Resets the stream, so that the server doesn't take the part it got for the whole
            // body.
            stream.CancelWrite(ErrCode::H3_REQUEST_CANCELLED);
            return fail(*error);
        }
        if (contentLength <= 0 || total <= contentLength) return {};
        stream.CancelWrite(ErrCode::H3_REQUEST_CANCELLED);
        return fail(fmt::format("http: ContentLength={} with Body length {}", contentLength, total));
    }
}

// Closes the body and the stream whatever happens, but sends trailers only after a complete body.
// `wroteRequest` hears of the body's result, before the trailers.
void sendRest(RequestStream& stream, const RequestExtras& extras, const quic::Logger& logger) {
    Result<> sent = sendRequestBody(stream, *extras.Body, extras.ContentLength);
    extras.Body->Close();
    notify(extras.Trace.wroteRequest, sent);
    if (!sent) {
        logger.Debugf("error writing request error={}", sent.error().text());
    } else if (Result<> trailers = stream.sendRequestTrailer(extras.Trailers); !trailers) {
        logger.Debugf("error writing trailers error={}", trailers.error().text());
    }
    (void)stream.Close();
}

} // namespace

Result<> ClientConn::sendRequest(const Request& request, const RequestExtras& extras,
                                 const std::shared_ptr<RequestStream>& stream) const {
    Result<> sent = stream->sendRequestHeader(request, extras);
    // Here the result covers the header only; what happens to the body later is logged and traced
    // by sendRest(). That also calls `wroteRequest`, so this path must return before the call
    // below, or it would be made twice.
    if (sent && extras.Body) {
        // Copies the extras, the logger and the pointer to the stream, so the job needs neither
        // this object nor the caller's arguments to live on.
        platform::runInBackground("http3-body", platform::AtExit::abandon,
                                  [=, logger = logger_](const Context&) { sendRest(*stream, extras, logger); });
        return sent;
    }
    if (extras.Body) extras.Body->Close(); // nobody will read it
    if (sent && request.body) {
        sent = stream->Finish(*request.body, extras.Trailers);
    } else if (sent) {
        (void)stream->Close(); // fails when the server has stopped the stream because it has answered already
    }
    notify(extras.Trace.wroteRequest, sent);
    return sent;
}

} // namespace engine::http3
