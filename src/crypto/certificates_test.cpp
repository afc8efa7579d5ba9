/*
 * Runs vouches_for against fixed certificates: first the cases that must pass, then cases that
 * each spoil one thing, such as the host, the authority or the chain. The constants hold bare
 * base64, so one text serves both forms: pem() wraps it for the authority, and base64_decode gives
 * the DER bytes for the chain.
 */
#include "crypto/certificates.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace pexlo::crypto {
namespace {

// Made with openssl: an authority, what it signed for "pexlo.example" and 10.0.0.7, and somebody else.
const std::string authority =
    "MIIBhDCCASugAwIBAgIUMQ7kLYsZAqQJwMsuiO26dmG1J84wCgYIKoZIzj0EAwIwFzEVMBMGA1UEAwwMQW4gYXV0"
    "aG9yaXR5MCAXDTI2MTIyNzA1MTgxOFoYDzIxMjYxMjAzMDUxODE4WjAXMRUwEwYDVQQDDAxBbiBhdXRob3JpdHkw"
    "WTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAATTLl0tYlnrR4ghqsj+VrR3h3w1VR9qv5IgsoaCd2HLgtNEUq7Gj+rN"
    "mKTMNqWbkLXdFeROQIN2D6FyxIBAxg6Co1MwUTAdBgNVHQ4EFgQU+e3r2WfgFyv1v5SpPRodOlUxVYkwHwYDVR0j"
    "BBgwFoAU+e3r2WfgFyv1v5SpPRodOlUxVYkwDwYDVR0TAQH/BAUwAwEB/zAKBggqhkjOPQQDAgNHADBEAiAQq01q"
    "6H/w9hZ0Y5eKZtygwk1+V0M4+U76h71uPHWH5gIgdovbM/QKw5bkBRUnjjA6ikR7/83U3EnGyyqBOnopHOY=";
const std::string server =
    "MIIBozCCAUqgAwIBAgIUTdzXOQL7eFbMsiTav6wnu0qLJA4wCgYIKoZIzj0EAwIwFzEVMBMGA1UEAwwMQW4gYXV0"
    "aG9yaXR5MCAXDTI2MTIyNzA1MTgxOVoYDzIxMjYxMjAzMDUxODE5WjASMRAwDgYDVQQDDAdzZXJ2aWNlMFkwEwYH"
    "KoZIzj0CAQYIKoZIzj0DAQcDQgAE+ZPLiUhaJE0LimhT5E3K5NJWz9DHX+q3au5jFkLIKPRtjzZxifklnXMx03YY"
    "paUcKZzagQIayMJo+Z06/pasZ6N3MHUwHgYDVR0RBBcwFYINcGV4bG8uZXhhbXBsZYcECgAABzATBgNVHSUEDDAK"
    "BggrBgEFBQcDATAdBgNVHQ4EFgQUNnvg3GE7ReU9C3Sr2Ix/XzjdwV8wHwYDVR0jBBgwFoAU+e3r2WfgFyv1v5Sp"
    "PRodOlUxVYkwCgYIKoZIzj0EAwIDRwAwRAIgRIyrIplzznjMhR1Y+ww1tZ6hVI5zeddE+lXZX95iz6gCIBSkhjYS"
    "pySyU/XfR6Qqw02jLiyuEzB005+u0r3uptHr";
// Stands in both roles below: as an authority that did not sign the server's certificate, and as a
// server certificate that the authority did not sign.
const std::string somebody =
    "MIIBezCCASGgAwIBAgIUIKSuRP44Emzaldqf7hIb1hdu9CowCgYIKoZIzj0EAwIwEjEQMA4GA1UEAwwHQW5vdGhl"
    "cjAgFw0yNjEyMjcwNTE4MjhaGA8yMTI2MTIwMzA1MTgyOFowEjEQMA4GA1UEAwwHQW5vdGhlcjBZMBMGByqGSM49"
    "AgEGCCqGSM49AwEHA0IABPmTy4lIWiRNC4poU+RNyuTSVs/Qx1/qt2ruYxZCyCj0bY82cYn5JZ1zMdN2GKWlHCmc"
    "2oECGsjCaPmdOv6WrGejUzBRMB0GA1UdDgQWBBQ2e+DcYTtF5T0LdKvYjH9fON3BXzAfBgNVHSMEGDAWgBQ2e+Dc"
    "YTtF5T0LdKvYjH9fON3BXzAPBgNVHRMBAf8EBTADAQH/MAoGCCqGSM49BAMCA0gAMEUCIQCn8A96bGFBytzyydgA"
    "yZH//oz7kO8bpPCe1SPMY3c8kQIgHX3ThpkAwV/xPT3kuWa7Vb+Wm01rQTBRJVM4K6vumUo=";

// The PEM reader needs the two marker lines, each on a line of its own, around the base64.
std::string pem(const std::string& certificate)
{
    return "-----BEGIN CERTIFICATE-----\n" + certificate + "\n-----END CERTIFICATE-----\n";
}

TEST(Certificates, AreTrustedForTheirHostsWhenTheAuthoritySignedThem)
{
    // Each chain holds the server's certificate alone, so the authority must have signed it
    // directly.
    const std::vector<std::string> chain{*base64_decode(server)}, other_chain{*base64_decode(somebody)};
    EXPECT_TRUE(vouches_for(pem(authority), chain, "pexlo.example"));
    // The right authority comes second here, which shows that reading goes on after the first
    // certificate. The host is an address this time, which takes the other branch of the host
    // check.
    EXPECT_TRUE(vouches_for(pem(somebody) + pem(authority), chain, "10.0.0.7"));

    // The signature is right in these cases, but the certificate names neither this host nor the
    // address next to its own.
    EXPECT_FALSE(vouches_for(pem(authority), chain, "other.example"));
    EXPECT_FALSE(vouches_for(pem(authority), chain, "10.0.0.8"));
    // Without a host there would be nothing to compare the certificate with, so an empty one has
    // to be refused before the verification.
    EXPECT_FALSE(vouches_for(pem(authority), chain, ""));
    EXPECT_FALSE(vouches_for(pem(somebody), chain, "pexlo.example"));
    // No authority at all means that nobody is trusted, not that everybody is.
    EXPECT_FALSE(vouches_for("", chain, "pexlo.example"));
    EXPECT_FALSE(vouches_for(pem(authority), other_chain, "pexlo.example"));
    // An empty chain has no first certificate to check.
    EXPECT_FALSE(vouches_for(pem(authority), {}, "pexlo.example"));
}

}
}
