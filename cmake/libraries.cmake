find_package(fmt REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(Threads REQUIRED)
if(NOT SANITIZE MATCHES thread)
    set(CMAKE_DISABLE_FIND_PACKAGE_XKB ON)  # only what we don't use of Qt needs it
    find_package(Qt6 REQUIRED COMPONENTS Gui)
    find_path(HARFBUZZ_INCLUDE hb.h PATH_SUFFIXES harfbuzz REQUIRED)
endif()

# The system's BoringSSL lies beside OpenSSL's libraries of the same name: full paths and an rpath
# keep the two apart.
find_path(BORINGSSL_INCLUDE openssl/base.h PATHS /usr/include/android REQUIRED NO_DEFAULT_PATH)
find_library(BORINGSSL_CRYPTO NAMES libcrypto.so.0 libcrypto.so
             PATHS /usr/lib/${CMAKE_LIBRARY_ARCHITECTURE}/android REQUIRED NO_DEFAULT_PATH)
find_library(BORINGSSL_SSL NAMES libssl.so.0 libssl.so
             PATHS /usr/lib/${CMAKE_LIBRARY_ARCHITECTURE}/android REQUIRED NO_DEFAULT_PATH)
get_filename_component(BORINGSSL_FOLDER ${BORINGSSL_SSL} DIRECTORY)
add_library(boringssl INTERFACE)
target_include_directories(boringssl SYSTEM INTERFACE ${BORINGSSL_INCLUDE})
target_link_libraries(boringssl INTERFACE ${BORINGSSL_SSL} ${BORINGSSL_CRYPTO})
target_link_options(boringssl INTERFACE -Wl,-rpath,${BORINGSSL_FOLDER})

# The QUIC library asks for its cryptography by name, and core/quic answers. The second archive holds
# what needs no TLS library, and a part for one that is never linked. Its --wrap lets core/quic put
# congestion controllers of its own in place of the library's, mend how it begins a stream, have a
# failed assertion end one connection, and decide how many gaps a stream may have.
find_library(NGTCP2 libngtcp2.a REQUIRED)
find_library(NGTCP2_CRYPTO libngtcp2_crypto_gnutls.a REQUIRED)
add_library(ngtcp2 INTERFACE)
target_link_libraries(ngtcp2 INTERFACE ${NGTCP2_CRYPTO} ${NGTCP2})
target_link_options(ngtcp2 INTERFACE -Wl,--wrap=ngtcp2_cc_reno_cc_init
                    -Wl,--wrap=ngtcp2_cc_reno_cc_free -Wl,--wrap=ngtcp2_strm_init
                    -Wl,--wrap=__assert_fail -Wl,--wrap=ngtcp2_unreachable_fail
                    -Wl,--wrap=ngtcp2_pkt_decode_frame -Wl,--wrap=ngtcp2_strm_recv_reordering
                    -Wl,--wrap=ngtcp2_ksl_len)

# Only the program that runs scripts knows these two.
find_path(MOZJS_INCLUDE jsapi.h PATH_SUFFIXES mozjs-102 REQUIRED)
find_library(MOZJS mozjs-102 REQUIRED)
add_library(mozjs INTERFACE)
target_include_directories(mozjs SYSTEM INTERFACE ${MOZJS_INCLUDE})
target_link_libraries(mozjs INTERFACE ${MOZJS})
find_library(JQ jq REQUIRED)
