#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "async/sync.h"
#include "async/task_scope.h"
#include "rpc/api.h"
#include "rpc/outbox.h"
#include "rpc/subscriptions.h"

namespace torvale::rpc {

// Decides what happens with each message of a client: refuses it, or starts its method on the
// method's lane. It never waits. Belongs to one connection, whose tasks run in its scope.
class Session : public std::enable_shared_from_this<Session> {
  public:
    Session(std::shared_ptr<Api> api, TaskScope scope, std::shared_ptr<Outbox> outbox);

    // One message.
    void take(std::string_view text);

    // A message that was too long to be read.
    void refuse_size(size_t length);

    // An event was on its way to the client, who had no room for it.
    void lost_event(uint64_t subscription) { subscriptions_.lost_event(subscription); }

    // Runs the calls that must follow each other, in the order of their arrival.
    Task<> run_lane();

    // The connection is over: forgets the calls that wait for the lane, which keep the session.
    void end();

  private:
    // A request among those that the client waits for, until it is dropped. It keeps the session,
    // whose tables it stands in.
    class InFlight {
      public:
        InFlight(std::shared_ptr<Session> session, std::string id, size_t params_size);
        InFlight(InFlight&&) = default;
        ~InFlight();

        void forget_params();
        const std::string& id() const { return id_; }
        const Token& token() const { return token_; }

      private:
        std::shared_ptr<Session> session_;
        std::string id_;
        size_t params_size_;
        Token token_;
    };

    struct Call {
        InFlight request;
        const ipc::Method* method;
        std::optional<json::Raw> params;
    };

    std::optional<ipc::ApiError> screen(const ipc::Method* method, const std::string& name);
    void greet(InFlight request, const std::optional<json::Raw>& params);
    void cancel(const std::optional<json::Raw>& params);
    void add_credit(const std::optional<json::Raw>& params);
    void refuse(std::optional<json::Raw> id, ipc::ApiError error);

    Task<> run(Call call);
    Task<Outcome> outcome_of(Call* call);
    Task<bool> answer(std::string id, std::variant<std::string, ipc::ApiError> result);

    std::shared_ptr<Api> api_;
    TaskScope scope_;
    std::shared_ptr<Outbox> outbox_;
    bool greeted_ = false;
    std::map<std::string, Token, std::less<>> in_flight_;  // by id, as the client writes it
    size_t params_in_flight_ = 0;                          // bytes
    Channel<Call> lane_;
    Subscriptions subscriptions_;
};

}  // namespace torvale::rpc
