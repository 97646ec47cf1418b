// What the Python tests of fetching would wait too long for: servers that fall silent.
#include "http/transfers.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace torvex::http {
namespace {

// A port of this machine on which somebody listens.
struct Listener {
    Listener() : socket(::socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        bind(socket, reinterpret_cast<sockaddr*>(&address), size);
        listen(socket, 4);
        getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
        port = std::to_string(ntohs(address.sin_port));
    }
    ~Listener() { close(socket); }
    std::string address(const std::string& scheme = "http") const { return scheme + "://127.0.0.1:" + port; }

    int socket;
    std::string port;
};

// Takes one connection, says its words, and nothing more.
class SilentServer : public Listener {
public:
    explicit SilentServer(std::string_view words) {
        speaker_ = std::thread([this, words] {
            connection_ = accept(socket, nullptr, nullptr);
            (void)!write(connection_, words.data(), words.size());
        });
    }
    ~SilentServer() {
        speaker_.join();
        close(connection_);
    }

private:
    int connection_ = -1;
    std::thread speaker_;
};

TEST(Transfers, EndWhereAServerFallsSilent) {
    using std::chrono::seconds;
    const SilentServer no_greeting(""), no_answer(""), no_body("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n");
    const auto start = std::chrono::steady_clock::now();
    Transfers transfers(Client({.connecting = seconds(2), .silence = seconds(1)}));
    transfers.start(0, {no_greeting.address("https")});  // TLS greets as a part of connecting
    transfers.start(1, {no_answer.address("http")});
    transfers.start(2, {no_body.address("http")});
    std::size_t ended = 0;
    for (; const auto next = transfers.next(); ++ended) {
        ASSERT_FALSE(next->answer) << next->id;
        const std::string reason = next->answer.error().text();
        EXPECT_TRUE(reason.starts_with("network error: ")) << reason;
        EXPECT_EQ(reason.contains("too slow"), next->id != 0) << reason;
    }
    EXPECT_EQ(ended, 3);
    EXPECT_LT(std::chrono::steady_clock::now() - start, seconds(5));
}

// Answers so many requests, and leaves the others without a word. It closes each connection, and doesn't say so.
class ForgetfulServer : public Listener {
public:
    ForgetfulServer(std::string_view answer, int answers) {
        speaker_ = std::thread([this, answer, answers] {
            for (int left = answers, connection; (connection = accept(socket, nullptr, nullptr)) >= 0;) {
                char request[4096];
                const ssize_t size = read(connection, request, sizeof request);
                requests_.emplace_back(request, static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
                if (left-- > 0) (void)!write(connection, answer.data(), answer.size());
                close(connection);
            }
        });
    }
    ~ForgetfulServer() { requests(); }

    // What has come in. Nothing does any more.
    const std::vector<std::string>& requests() {
        shutdown(socket, SHUT_RDWR);
        if (speaker_.joinable()) speaker_.join();
        return requests_;
    }

private:
    std::vector<std::string> requests_;
    std::thread speaker_;
};

// A second one could buy twice.
TEST(Transfers, SendSomeRequestsOnceWhateverBecomesOfThem) {
    ForgetfulServer server("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nOK", 1);
    const Client client;
    EXPECT_EQ(Transfers(client).get({server.address()})->body, "OK");
    const Request order{.address = server.address() + "/order", .body = "{\"size\": 1}", .is_sent_once = true};
    EXPECT_FALSE(Transfers(client).get(order));
    ASSERT_EQ(server.requests().size(), 2);
    EXPECT_TRUE(server.requests()[1].starts_with("POST /order HTTP/1.1\r\n"));
    EXPECT_TRUE(server.requests()[1].ends_with("\r\n\r\n{\"size\": 1}"));
}

TEST(Transfers, SendNoBodyToAnotherAddress) {
    ForgetfulServer server("HTTP/1.1 307 Elsewhere\r\nLocation: /there\r\nContent-Length: 0\r\n\r\n", 9);
    EXPECT_EQ(Transfers(Client()).get({.address = server.address(), .body = "a secret"})->status, 307);
    EXPECT_EQ(server.requests().size(), 1);
}

}  // namespace
}  // namespace torvex::http
