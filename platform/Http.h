#pragma once
// One function for everything that is fetched or asked over HTTP: CRLs, OCSP, time stamps.

#include <chrono>
#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/Bytes.h"

namespace platform {

struct HttpRequest {
    std::string url;  // http or https; https checks the server by the store ROOT
    std::string verb = "GET";
    std::vector<std::string> headers = {};  // "Name: value"
    Bytes body = {};
    std::string proxy = {};  // empty: the process-wide one, else the environment's
    bool tunnel = false;     // the proxy shall only connect, as it does for https
    std::string userAgent = "CordelSSL";
    std::chrono::milliseconds connectTimeout{5000};
    // Without any octet. The whole exchange has three times that, and more only for a long reply that flows.
    std::chrono::milliseconds stallTimeout{10000};
    bool followRedirects = false;
    size_t maxBody = 64u << 20;
    // Judges the beginning of the body (at least 1000 octets, or all of it). False: the reply has no body.
    std::function<bool(ByteView firstBlock)> accept = {};
};

struct HttpReply {
    enum How {
        ok,
        badUrl,
        init,        // libcurl does not start
        connect,     // the host is unknown or refuses
        send,        // no answer, or not all of it
        clientCert,  // the server wants to see a certificate of ours
        tooLong
    } how = init;
    int status = 0;
    Bytes body;     // empty unless ok
    int error = 0;  // libcurl's code for the log
};

// The status code of the server is not judged: a body of any status is delivered.
HttpReply http(const HttpRequest&);

// While it lives, requests of this thread end as soon as `isOver` says so, or that of one around it, at the
// latest after a second. Without a function none of them does.
class EndRequestsWhen {
public:
    explicit EndRequestsWhen(std::function<bool()> isOver);
    ~EndRequestsWhen();
    EndRequestsWhen(const EndRequestsWhen&) = delete;

private:
    const std::function<bool()> isOver_;
    const EndRequestsWhen* const outer_;
    friend bool areRequestsOver();
};

// Whether this thread's requests are to end, also those that aren't HTTP.
bool areRequestsOver();

// For all requests that name no proxy of their own: "host:port", a URL, or one of these for each protocol,
// "http=host:port;https=host:port". Empty: direct access. None, as at the start: the environment decides.
// False, and nothing changed, for a list that names a proxy for neither protocol.
bool setProxy(const std::optional<std::string>&);

// Such a URL for "host:port" and a login, whose characters may be any.
std::string proxyUrl(const std::string& address, const std::string& user, const std::string& password);

}
