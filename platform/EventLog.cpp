/*
 * Sends each event to the log's Unix socket as one datagram in the usual syslog form. report()
 * builds the line, has connect() open a socket if none is kept, and leaves it open for later
 * calls. A failure drops it, so that the next call connects anew; the event itself is not sent
 * again.
 */
#include "platform/EventLog.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <syslog.h>
#include <unistd.h>

#include "platform/Time.h"

namespace platform {

EventLog::EventLog(std::string source, std::string socket)
    : source_(std::move(source)), address_(std::move(socket)) {}

bool EventLog::connect() {
    if (socket_ >= 0) return true;
    Descriptor fresh(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const timeval patience{1, 0};
    ::setsockopt(fresh, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    sockaddr_un address{AF_UNIX, ""};
    // A longer path is cut to fit; the last octet stays zero to end the string.
    address_.copy(address.sun_path, sizeof address.sun_path - 1);
    if (::connect(fresh, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return false;
    socket_ = std::move(fresh);
    return true;
}

bool EventLog::report(EventType type, int category, int id, int64_t time) {
    const int priority = type == EventType::error     ? LOG_ERR
                         : type == EventType::warning ? LOG_WARNING
                                                      : LOG_INFO;
    const std::tm local = localTime(time);
    char date[32] = "";
    std::strftime(date, sizeof date, "%b %e %T", &local);
    // For an error LOG_DAEMON is 24 and LOG_ERR 3, so the line begins with <27>.
    const std::string line = "<" + std::to_string(LOG_DAEMON | priority) + ">" + date + " " + source_ + "[" +
                             std::to_string(::getpid()) + "]: event " + std::to_string(id) + ", category " +
                             std::to_string(category);
    if (connect() && ::send(socket_, line.data(), line.size(), MSG_NOSIGNAL) >= 0) return true;
    socket_ = Descriptor();  // the log may have been started anew
    return false;
}

}
