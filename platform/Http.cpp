/*
 * Performs one HTTP exchange at a time for the calling thread, on a libcurl handle that this
 * thread keeps between calls. `http` sets the handle up from the request and runs it; meanwhile
 * libcurl calls `receive` for each piece of the body and `watch` for the time limits, both working
 * on one `Exchange`. Either can stop the transfer, and `http` then turns libcurl's code and the
 * flags in `Exchange` into the reply. The process-wide proxy is shared by all threads under a
 * mutex, while the chain of `EndRequestsWhen` objects belongs to one thread.
 */
#include "platform/Http.h"

#include <curl/curl.h>
#include <openssl/ssl.h>

#include <cstring>
#include <mutex>
#include <utility>

#include "platform/Log.h"
#include "platform/Ssl.h"

namespace platform {

namespace {

const Logger logger("platform.Http");

std::mutex proxyMutex;
std::optional<std::string> commonProxy;

// Head of this thread's chain, linked through `outer_`. The objects must go in the reverse order
// of their making, on the thread that made them, because each destructor puts its own `outer_`
// back here.
thread_local const EndRequestsWhen* innermost = nullptr;

using Clock = std::chrono::steady_clock;
using List = ssl::Owned<curl_slist, curl_slist_free_all>;

// What a list of proxies has for a protocol. Entries that name none are for all.
std::string proxyFor(std::string_view protocol, std::string_view list) {
    // For "https", the list "http=a:1;https=b:2" passes over its first entry and gives "b:2". In
    // "a:1" the letters end at a colon, not at "=", so it counts as unnamed and serves both
    // protocols. The first fitting entry wins, and the empty ones between two separators are
    // skipped.
    while (!list.empty()) {
        const std::string_view entry = list.substr(0, list.find_first_of("; "));
        list.remove_prefix(std::min(list.size(), entry.size() + 1));
        const size_t name = entry.find_first_not_of("abcdefghijklmnopqrstuvwxyz");
        const bool named = name != entry.npos && entry[name] == '=';
        if (named && entry.substr(0, name) == protocol) return std::string(entry.substr(name + 1));
        if (!named && !entry.empty()) return std::string(entry);
    }
    return {};
}

// Octets a millisecond. A long revocation list may take as long as it needs at this rate; a server that sends
// single octets gains nothing.
constexpr curl_off_t slowestRate = 16;

// What the callbacks of one exchange share.
struct Exchange {
    CURL* curl;
    const HttpRequest& request;
    HttpReply reply = {};
    // `judged` is also set when there is no `accept`, so that `receive` doesn't ask again for each
    // piece.
    bool judged = false, refused = false;
    curl_off_t moved = 0;  // octets, both ways
    Clock::time_point begin = Clock::now(), lastMove = begin;

    bool judge() {
        judged = true;
        refused = request.accept && !request.accept(reply.body);
        if (refused) reply.body.clear();
        return !refused;
    }
};

size_t receive(char* data, size_t, size_t size, void* context) {
    auto& exchange = *static_cast<Exchange*>(context);
    Bytes& body = exchange.reply.body;
    // The body never exceeds `maxBody`, so the subtraction can't wrap. Returning less than `size`
    // makes libcurl stop.
    if (size > exchange.request.maxBody - body.size()) {
        exchange.reply.how = HttpReply::tooLong;
        return 0;
    }
    body.insert(body.end(), data, data + size);
    return exchange.judged || body.size() < 1000 || exchange.judge() ? size : 0;
}

// A connection that is still being made has its own time limit.
int watch(void* context, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
    auto& exchange = *static_cast<Exchange*>(context);
    curl_off_t connected = 0;
    curl_easy_getinfo(exchange.curl, CURLINFO_PRETRANSFER_TIME_T, &connected);
    // Until the connection is ready, each call counts as movement, so the stall limit starts only
    // afterwards. The limit for the whole exchange runs from `begin` all the same.
    if (!connected || received + sent != exchange.moved) {
        exchange.moved = received + sent;
        exchange.lastMove = Clock::now();
    }
    const auto now = Clock::now();
    const auto patience = exchange.request.stallTimeout;
    // With a patience of 10 s this is 30 s, and 16,000,000 octets add 1000 s. One octet a second
    // adds about 1 ms in that time. `begin` stays as it is when `http` repeats a request, so both
    // attempts share the limit.
    const auto allowed = 3 * patience + std::chrono::milliseconds(exchange.moved / slowestRate);
    return now - exchange.lastMove > patience || now - exchange.begin > allowed || areRequestsOver();
}

// Servers are trusted by the same roots as certificates, so an own root needs to be installed only once.
CURLcode trustStore(CURL*, void* context, void*) {
    // The store still belongs to the context and must not be freed here. Adding a certificate
    // takes a reference of its own, so the temporary one may go. If ROOT can't be opened, the
    // request goes on with what the context holds.
    X509_STORE* trusted = SSL_CTX_get_cert_store(static_cast<SSL_CTX*>(context));
    auto store = CertStore::open("ROOT");
    for (size_t i = 0; store && i < store->size(); i++) {
        std::optional<Bytes> der = store->cert(i);
        if (der) X509_STORE_add_cert(trusted, ssl::cert(*der).get());
    }
    return CURLE_OK;
}

// For the log, where no password and no access key may appear.
std::string withoutSecrets(const std::string& url) {
    const std::string plain = url.substr(0, url.find('?'));
    const size_t host = plain.find("//");
    const size_t at = host == plain.npos ? host : plain.rfind('@', plain.find('/', host + 2));
    return at == plain.npos || at < host ? plain : plain.substr(0, host + 2) + plain.substr(at + 1);
}

// Some certificates name addresses with blanks. Those at the end aren't meant.
std::string withoutBlanks(std::string url) {
    url.erase(url.find_last_not_of(' ') + 1);
    for (size_t at = 0; (at = url.find(' ', at)) != url.npos;) url.replace(at, 1, "%20");
    return url;
}

// Whether that was no answer to the request: some servers close a kept connection with these words.
bool hasClosedKeptConnection(CURL* curl) {
    long status = 0, newConnections = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    curl_easy_getinfo(curl, CURLINFO_NUM_CONNECTS, &newConnections);
    return status == 408 && newConnections == 0;
}

HttpReply::How outcome(CURLcode code, const char* message) {
    switch (code) {
        case CURLE_OK:
            return HttpReply::ok;
        case CURLE_URL_MALFORMAT:
        case CURLE_UNSUPPORTED_PROTOCOL:
            return HttpReply::badUrl;
        case CURLE_COULDNT_RESOLVE_PROXY:
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_CONNECT:
            return HttpReply::connect;
        case CURLE_SSL_CLIENTCERT:
            return HttpReply::clientCert;
        // With TLS 1.3 the demand arrives when the handshake seems to be over.
        default:
            // The code is then that of a failed read, so the text has to decide.
            return strstr(message, "certificate required") ? HttpReply::clientCert : HttpReply::send;
    }
}

}

HttpReply http(const HttpRequest& request) {
    // A local static is initialised once, even when several threads arrive together. If that
    // fails, every call returns the default `how`, which is `init`.
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    // Kept for each thread: the next request to the same server finds the connection open.
    thread_local ssl::Owned<CURL, curl_easy_cleanup> handle(ready == CURLE_OK ? curl_easy_init() : nullptr);
    CURL* curl = handle.get();
    Exchange exchange{curl, request};
    if (!curl) return exchange.reply;
    // Drops the options but keeps open connections. The last call left pointers to its own local
    // variables in the handle, so this must come before any other use.
    curl_easy_reset(curl);

    char message[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, message);
    // Without this libcurl may use signals for its timeouts, which doesn't go with several
    // threads.
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_QUICK_EXIT, 1L);  // doesn't wait for a name server that is silent
    curl_easy_setopt(curl, CURLOPT_URL, withoutBlanks(request.url).c_str());
    // Other schemes, such as file:, end as `badUrl`. Redirects need the same limit separately,
    // below.
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_USERAGENT, request.userAgent.c_str());
    curl_easy_setopt(curl, CURLOPT_SSL_CTX_FUNCTION, trustStore);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request.connectTimeout.count()));
    curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, request.followRedirects ? 1L : 0L);
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_MAXREDIRS, 5L);
    // Otherwise libcurl would turn a POST into a GET after a 301, 302 or 303.
    curl_easy_setopt(curl, CURLOPT_POSTREDIR, long{CURL_REDIR_POST_ALL});

    std::optional<std::string> proxy = request.proxy;
    if (request.proxy.empty()) {
        // `setProxy` may run on another thread, so the text is copied and searched under the lock.
        // A proxy named by the request itself is used as it stands.
        std::lock_guard lock(proxyMutex);
        proxy = commonProxy;
        if (proxy) proxy = proxyFor(strncasecmp(request.url.c_str(), "https:", 6) ? "http" : "https", *proxy);
    }
    // An empty text is set as well: it turns off the proxies of the environment. The empty NOPROXY
    // likewise overrides the environment's list of exceptions.
    if (proxy) {
        curl_easy_setopt(curl, CURLOPT_PROXY, proxy->c_str());
        curl_easy_setopt(curl, CURLOPT_NOPROXY, "");
    }

    curl_easy_setopt(curl, CURLOPT_HTTPPROXYTUNNEL, request.tunnel ? 1L : 0L);
    // A header without a value removes libcurl's own, here the one that makes it wait for the
    // server's consent before a large body. As the list already has an element, later appends
    // leave its head unchanged.
    List headers(curl_slist_append(nullptr, "Expect:"));
    for (const std::string& header : request.headers) curl_slist_append(headers.get(), header.c_str());
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers.get());
    // A POST without a body must come through here too, or it would go out as a GET. libcurl
    // doesn't copy these octets; they stay in `request` until the transfer is over.
    if (!request.body.empty() || request.verb == "POST") {
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, reinterpret_cast<const char*>(request.body.data()));
    }
    if (request.verb != "GET" && request.verb != "POST")
        curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, request.verb.c_str());

    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &exchange);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, watch);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &exchange);
    // libcurl calls `watch` only when progress isn't switched off.
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);

    CURLcode code = curl_easy_perform(curl);
    if (hasClosedKeptConnection(curl)) {
        // A fresh connection can't have been closed in the meantime, so one repeat is enough. The
        // body and the judgement of the 408 must go first, or its text would precede the real
        // answer.
        curl_easy_setopt(curl, CURLOPT_FRESH_CONNECT, 1L);
        exchange.reply = {};
        exchange.judged = exchange.refused = false;
        code = curl_easy_perform(curl);
    }
    HttpReply& reply = exchange.reply;
    long status = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    reply.status = static_cast<int>(status);
    if (code == CURLE_OK && !exchange.judged) exchange.judge();
    // Refusing a body stops the transfer with a write error, but it was the caller's decision: the
    // reply is `ok` with an empty body.
    if (exchange.refused) code = CURLE_OK;
    reply.error = code;
    // `receive` has set `tooLong` already; the write error it caused would otherwise be reported
    // as `send`.
    if (reply.how != HttpReply::tooLong) reply.how = outcome(code, message);
    if (reply.how != HttpReply::ok) {
        reply.body.clear();
        logger.warn(request.verb, " ", withoutSecrets(request.url), ": ",
                    message[0] ? message : curl_easy_strerror(code));
    } else if (reply.status >= 400) {
        logger.warn(request.verb, " ", withoutSecrets(request.url), ": answer ", reply.status);
    }
    return std::move(reply);
}

EndRequestsWhen::EndRequestsWhen(std::function<bool()> isOver)
    : isOver_(std::move(isOver)), outer_(std::exchange(innermost, this)) {}

EndRequestsWhen::~EndRequestsWhen() {
    innermost = outer_;
}

bool areRequestsOver() {
    // An object without a function ends the walk, so those around it aren't asked while it lives.
    for (const EndRequestsWhen* at = innermost; at && at->isOver_; at = at->outer_)
        if (at->isOver_()) return true;
    return false;
}

bool setProxy(const std::optional<std::string>& proxy) {
    // "ftp=c:3" is turned down, while "https=b:2" alone is enough. For http that list then means
    // direct access.
    if (proxy && !proxy->empty() && proxyFor("http", *proxy).empty() && proxyFor("https", *proxy).empty())
        return false;
    std::lock_guard lock(proxyMutex);
    commonProxy = proxy;
    return true;
}

std::string proxyUrl(const std::string& address, const std::string& user, const std::string& password) {
    const auto escaped = [](const std::string& text) {
        const ssl::Owned<char, curl_free> result(
            curl_easy_escape(nullptr, text.c_str(), static_cast<int>(text.size())));
        return std::string(result.get());
    };
    // User "a@b" with password "p:1" gives "a%40b:p%3A1@", so that neither sign is taken for a
    // separator.
    return "http://" + (user.empty() ? "" : escaped(user) + ':' + escaped(password) + '@') + address;
}

}
