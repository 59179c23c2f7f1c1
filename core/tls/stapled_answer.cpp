#include "tls/stapled_answer.h"

#include <openssl/bytestring.h>

namespace torvale {
namespace {

constexpr unsigned field(unsigned number) {
    return CBS_ASN1_CONTEXT_SPECIFIC | CBS_ASN1_CONSTRUCTED | number;
}

}  // namespace

bool says_revoked(Bytes stapled_answer) {
    CBS in, response, wrapped, typed, text, basic, data, statuses, status, skipped;
    CBS_init(&in, stapled_answer.data(), stapled_answer.size());
    if (!CBS_get_asn1(&in, &response, CBS_ASN1_SEQUENCE) ||
        !CBS_get_asn1(&response, nullptr, CBS_ASN1_ENUMERATED) ||  // whether there is an answer
        !CBS_get_asn1(&response, &wrapped, field(0)) ||
        !CBS_get_asn1(&wrapped, &typed, CBS_ASN1_SEQUENCE) ||
        !CBS_get_asn1(&typed, nullptr, CBS_ASN1_OBJECT) ||
        !CBS_get_asn1(&typed, &text, CBS_ASN1_OCTETSTRING) ||
        !CBS_get_asn1(&text, &basic, CBS_ASN1_SEQUENCE) ||
        !CBS_get_asn1(&basic, &data, CBS_ASN1_SEQUENCE) ||
        !CBS_get_optional_asn1(&data, nullptr, nullptr, field(0)) ||  // version
        !CBS_get_any_asn1(&data, &skipped, nullptr) ||                // who answers
        !CBS_get_asn1(&data, nullptr, CBS_ASN1_GENERALIZEDTIME) ||
        !CBS_get_asn1(&data, &statuses, CBS_ASN1_SEQUENCE))
        return false;
    while (CBS_get_asn1(&statuses, &status, CBS_ASN1_SEQUENCE)) {
        unsigned word = 0;
        if (CBS_get_asn1(&status, nullptr, CBS_ASN1_SEQUENCE) &&  // of which certificate
            CBS_get_any_asn1(&status, &skipped, &word) && word == field(1))
            return true;
    }
    return false;
}

}  // namespace torvale
