#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "http/connection.h"
#include "json/value.h"

namespace torvale {

// The account service on a small scale: it answers all that the program asks of one, and keeps what
// it knows in memory. Tests ask it directly and in virtual time, the program `account_service` over
// HTTP. What is public can be changed at any moment.
class AccountService {
  public:
    AccountService();

    http::Answer answer(const http::RequestHead& request, std::string_view body);

    void add_user(const std::string& email, const std::string& password);
    void change_password(const std::string& email, const std::string& password);  // elsewhere
    void expire_tokens();  // so that each has to be renewed

    int64_t most_devices = 5;  // of one account
    bool is_open = false;      // whoever signs in gets an account, which outlives the service
    bool wants_check = false;  // of everybody who signs in, that a person does it
    bool offers_google = true;
    bool sells = true;
    std::string newest_version;  // of the program; empty: isn't told
    json::Value nodes{json::Value::Array()};
    json::Value routing{json::Value::Object()};  // the presets
    std::string device_token;                    // for all devices; empty: each has its own
    std::function<void(std::string_view email, std::string_view code)> send_mail;

    std::vector<std::string> requests;  // that came: "POST /api/v1/auth/login"

    struct Device {
        std::string token;
        std::string name;
        std::string platform;
        std::chrono::system_clock::time_point made;
    };
    struct User {
        int64_t id = 0;
        std::string password;
        std::map<int64_t, Device> devices = {};
    };
    std::map<std::string, User> users;  // by address

    int64_t gap = 0;  // where the last puzzle's piece belongs

  private:
    struct Request;
    struct Session {
        std::string email;
        std::string access_token;
        Clock::time_point expires;
    };
    using Answer = http::Answer;

    Answer sign_in(const Request& request);
    Answer sign_up(const Request& request);
    Answer redeem(const Request& request);
    Answer start_google(const Request& request);
    Answer send_code(const Request& request);
    Answer reset_password(const Request& request);
    Answer make_puzzle(const Request& request);
    Answer check_puzzle(const Request& request);
    Answer refresh(const Request& request);
    Answer sign_out(const Request& request);
    Answer bootstrap(const Request& request);
    Answer devices(const Request& request);
    Answer add_device(const Request& request);
    Answer remove_device(const Request& request);
    Answer site_config(const Request& request);
    Answer web_ticket(const Request& request);
    Answer presets(const Request& request);

    Answer let_in(const std::string& email, const json::Value* device, bool is_new);
    json::Value new_tokens(const std::string& email);
    std::optional<json::Value> register_device(User& user, const json::Value& device);
    bool take_code(const Request& request);
    bool take_check(const Request& request);

    std::map<std::string, Session> sessions_;     // by refresh token
    std::map<std::string, std::string> codes_;    // by address
    std::map<std::string, std::string> tickets_;  // of browsers: the challenge that each answers
    std::map<std::string, int64_t> puzzles_;
    std::vector<std::string> checks_;  // passed, and good for one request each
    int64_t last_id_ = 0;
};

}  // namespace torvale
