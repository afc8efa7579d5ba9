/*
 * Checks a server's certificate chain with OpenSSL. The authority's PEM text becomes the store of
 * trusted roots, the DER chain becomes a stack, and a verification context joins the two with the
 * wanted host.
 */
#include "crypto/certificates.h"

#include <memory>

#include <openssl/pem.h>
#include <openssl/x509_vfy.h>

namespace pexlo::crypto {

namespace {

// One deleter for every OpenSSL type used here; freeing a stack frees the certificates in it as
// well.
struct Release {
    void operator()(BIO* text) const { BIO_free(text); }
    void operator()(X509* certificate) const { X509_free(certificate); }
    void operator()(X509_STORE* store) const { X509_STORE_free(store); }
    void operator()(X509_STORE_CTX* check) const { X509_STORE_CTX_free(check); }
    void operator()(STACK_OF(X509) * certificates) const { sk_X509_pop_free(certificates, X509_free); }
};
template <class T>
using Owned = std::unique_ptr<T, Release>;

// Reads certificates until no further one can be parsed, so the text may hold several. Empty text
// gives an empty store, which trusts nobody.
Owned<X509_STORE> store_of(std::string_view authority)
{
    Owned<X509_STORE> store(X509_STORE_new());
    Owned<BIO> text(BIO_new_mem_buf(authority.data(), static_cast<int>(authority.size())));
    // The store takes its own reference, so `one` may release its own after each round.
    while (Owned<X509> one{PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr)})
        X509_STORE_add_cert(store.get(), one.get());
    return store;
}

Owned<STACK_OF(X509)> read(std::span<const std::string> chain)
{
    Owned<STACK_OF(X509)> certificates(sk_X509_new_null());
    for (const auto& one : chain) {
        // d2i_X509 moves the pointer it is given, hence a separate variable.
        const auto* bytes = reinterpret_cast<const unsigned char*>(one.data());
        // From here on the stack owns the certificate.
        if (auto* certificate = d2i_X509(nullptr, &bytes, static_cast<long>(one.size())))
            sk_X509_push(certificates.get(), certificate);
    }
    return certificates;
}

}

bool vouches_for(std::string_view authority, std::span<const std::string> chain, const std::string& host)
{
    auto store = store_of(authority);
    auto certificates = read(chain);
    // Declared last and so freed first: the context only borrows the store and the stack.
    Owned<X509_STORE_CTX> check(X509_STORE_CTX_new());
    if (host.empty() || sk_X509_num(certificates.get()) < 1 ||
        !X509_STORE_CTX_init(check.get(), store.get(), sk_X509_value(certificates.get(), 0),
                             certificates.get()))
        return false;
    // Makes the verification ask for a certificate that may serve as a TLS server.
    X509_STORE_CTX_set_default(check.get(), "ssl_server");
    auto* wanted = X509_STORE_CTX_get0_param(check.get());
    bool is_named = X509_VERIFY_PARAM_set1_ip_asc(wanted, host.c_str()) ||
                    X509_VERIFY_PARAM_set1_host(wanted, host.c_str(), host.size());
    return is_named && X509_verify_cert(check.get()) == 1;
}

}
