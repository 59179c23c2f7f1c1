#include "http/testing.h"

#include <nghttp2/nghttp2.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <map>

#include "net/pipe.h"
#include "net/testing.h"

namespace torvale::http::testing {
namespace {

using torvale::testing::must;

struct Exchange {
    std::string path;
    std::string out;
    bool is_complete = false;
};

struct Connection {
    Http2Server* server;
    std::map<int32_t, Exchange> exchanges;

    int answer(nghttp2_session* session, int32_t id) {
        ++server->requests;
        const nghttp2_data_provider body{
            {},
            [](nghttp2_session*, int32_t id, uint8_t* room, size_t size, uint32_t* flags,
               nghttp2_data_source*, void* self) -> ssize_t {
                Exchange& exchange = static_cast<Connection*>(self)->exchanges[id];
                size = std::min(size, exchange.out.size());
                std::memcpy(room, exchange.out.data(), size);
                exchange.out.erase(0, size);
                if (exchange.out.empty() && exchange.is_complete) *flags |= NGHTTP2_DATA_FLAG_EOF;
                return size || exchange.is_complete ? ssize_t(size) : NGHTTP2_ERR_DEFERRED;
            }};
        std::string name = ":status";
        nghttp2_nv status{reinterpret_cast<uint8_t*>(name.data()),
                          reinterpret_cast<uint8_t*>(server->status.data()), name.size(),
                          server->status.size(), NGHTTP2_NV_FLAG_NONE};
        return nghttp2_submit_response(session, id, &status, 1, &body);
    }
};

nghttp2_session_callbacks* callbacks() {
    static nghttp2_session_callbacks* const made = [] {
        nghttp2_session_callbacks* list = nullptr;
        nghttp2_session_callbacks_new(&list);
        nghttp2_session_callbacks_set_on_header_callback(
            list, [](nghttp2_session*, const nghttp2_frame* frame, const uint8_t* name, size_t size,
                     const uint8_t* value, size_t value_size, uint8_t, void* self) {
                if (as_text({name, size}) == ":path")
                    static_cast<Connection*>(self)->exchanges[frame->hd.stream_id].path =
                        as_text({value, value_size});
                return 0;
            });
        nghttp2_session_callbacks_set_on_data_chunk_recv_callback(
            list, [](nghttp2_session* session, uint8_t, int32_t id, const uint8_t* data,
                     size_t size, void* self) {
                static_cast<Connection*>(self)->exchanges[id].out += as_text({data, size});
                nghttp2_session_resume_data(session, id);
                return 0;
            });
        nghttp2_session_callbacks_set_on_frame_recv_callback(
            list, [](nghttp2_session* session, const nghttp2_frame* frame, void* user) {
                const auto& head = frame->hd;
                if (head.type != NGHTTP2_HEADERS && head.type != NGHTTP2_DATA) return 0;
                auto* self = static_cast<Connection*>(user);
                Exchange& exchange = self->exchanges[head.stream_id];
                exchange.is_complete = head.flags & NGHTTP2_FLAG_END_STREAM;
                if (head.type == NGHTTP2_DATA)
                    return nghttp2_session_resume_data(session, head.stream_id), 0;
                if (exchange.is_complete && self->server->answer)
                    exchange.out = self->server->answer(exchange.path);
                return self->answer(session, head.stream_id);
            });
        return list;
    }();
    return made;
}

}  // namespace

Task<> Http2Server::serve(std::unique_ptr<Stream> stream) {
    Connection connection{this, {}};
    nghttp2_session* made = nullptr;
    nghttp2_session_server_new(&made, callbacks(), &connection);
    const std::unique_ptr<nghttp2_session, void (*)(nghttp2_session*)> session(made,
                                                                               nghttp2_session_del);
    const nghttp2_settings_entry settings{NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, most_streams};
    nghttp2_submit_settings(made, NGHTTP2_FLAG_NONE, &settings, 1);
    for (;;) {
        const uint8_t* frames = nullptr;
        while (const ssize_t size = nghttp2_session_mem_send(made, &frames))
            if (size < 0 || !co_await stream->write({frames, size_t(size)})) co_return;
        const auto data = co_await stream->read();
        if (!data || data->empty()) co_return;
        if (nghttp2_session_mem_recv(made, data->data().data(), data->data().size()) < 0) co_return;
    }
}

std::string pack(std::string_view text, Wrapping wrapping) {
    z_stream stream{};
    deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, int(wrapping), 8, Z_DEFAULT_STRATEGY);
    std::string packed(deflateBound(&stream, text.size()), 0);
    stream.next_in = const_cast<Bytef*>(as_bytes(text).data());
    stream.avail_in = uInt(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = uInt(packed.size());
    deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

Task<> echo(std::unique_ptr<Http2Exchange> exchange) {
    must(exchange->answer(200, {}));
    for (;;) {
        const Buffer data = must(co_await exchange->read());
        if (data.empty()) break;
        must(co_await exchange->write(data.data()));
    }
    must(co_await exchange->shutdown());
}

Task<Result<TunnelStream>> Web::dial_tcp(TunnelDial dial) {
    if (dial.through == "broken") co_return fail(ErrorKind::ConnectionRefused);
    auto [here, there] = make_pipe();
    scope.spawn_until_cancelled(serve_connection(std::move(there), answer));
    co_return TunnelStream{std::move(here), {"node", "group"}};
}

Task<Result<std::unique_ptr<PacketSession>>> Web::open_udp(TunnelDial) {
    return fail(ErrorKind::Unsupported);
}

}  // namespace torvale::http::testing
