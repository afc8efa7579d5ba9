/*
 * Compares the functions of crypto.h with fixed expected values, and checks that damaged,
 * mismatched or wrongly sized input is refused. Fixed keys and nonces make the ciphers' output
 * repeatable; sealing draws a random nonce, so it is tested by opening again.
 */
#include "crypto/crypto.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace pexlo::crypto {
namespace {

// Throws on text that is not hex, so a slip in a test value ends the test at once.
Bytes bytes(std::string_view hex)
{
    return hex_decode(hex).value();
}

const Secret key(Bytes(32, 'k'));

// The expected values come from the RFCs, or from Python's cryptography, nacl, argon2 and hashlib.

TEST(Crypto, BothCiphersWriteWhatOthersWrite)
{
    // Same key and text for both ciphers; only the nonce's length selects between them. Each
    // result is 21 bytes: 5 of text and 16 of tag.
    Bytes with_short_nonce, with_long_nonce, refused;
    ASSERT_TRUE(encrypt_onto(with_short_nonce, key, Bytes(12, 'n'), "bound", "plain"));
    EXPECT_EQ(hex_lower(with_short_nonce), "fe935f3bac5e4bd0038a2f42bedc55dd9d1fb5d739");
    ASSERT_TRUE(encrypt_onto(with_long_nonce, key, Bytes(24, 'n'), "bound", "plain"));
    EXPECT_EQ(hex_lower(with_long_nonce), "8594a9dca8b242dad7597de5f2e711657e0584c67d");
    // Neither a nonce of 8 bytes nor a key of 5 fits a cipher.
    EXPECT_FALSE(encrypt_onto(refused, key, Bytes(8, 'n'), "", "plain"));
    EXPECT_FALSE(encrypt_onto(refused, Secret("short"), Bytes(12, 'n'), "", "plain"));
}

TEST(Crypto, SealedBytesOpenOnlyWholeAndWithWhatTheyAreBoundTo)
{
    auto sealed = *seal(key, "bound", "plain");
    // Equal input must seal differently each time, because the nonce is drawn anew.
    EXPECT_NE(sealed, *seal(key, "bound", "plain"));
    EXPECT_EQ(open(key, "bound", sealed), "plain");
    EXPECT_EQ(open(key, "", *seal(key, "", "")), "");
    EXPECT_FALSE(open(key, "other", sealed));
    // The 33 sealed bytes are cut at each length from 0 to 32, which covers a partial nonce, a
    // nonce without a tag, a partial tag and a missing last byte.
    for (std::size_t size = 0; size < sealed.size(); ++size)
        EXPECT_FALSE(open(key, "bound", sealed.substr(0, size)));
    Bytes out = "before";
    // Long enough to reach the cipher, which then rejects the tag, so this shows that write_onto
    // restores the old length.
    EXPECT_FALSE(decrypt_onto(out, key, Bytes(12, 'n'), "", sealed));
    EXPECT_EQ(out, "before");
}

TEST(Crypto, KeysAreDerivedAsPublished)
{
    EXPECT_EQ(
        hex_lower(hkdf(bytes("000102030405060708090a0b0c"), Bytes(22, '\x0b'), bytes("f0f1f2f3f4f5f6f7f8f9"))
                      .reveal()),
        "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf");
    // An empty salt and empty info are valid input.
    EXPECT_EQ(hex_lower(hkdf({}, Bytes(22, '\x0b'), {}).reveal()),
              "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d");
    EXPECT_EQ(hex_lower(argon2id(Secret("password"), Bytes(16, 's'), 64, 2, 1)->reveal()),
              "da9ab9d26c0c6889bf40f3ead96f3e1d20c9da34b94fd21820e1e9ad039afc61");
    // Four lanes go through the Argon2 library, the single lane above through libsodium.
    EXPECT_EQ(hex_lower(argon2id(Secret("password"), Bytes(16, 's'), 64, 2, 4)->reveal()),
              "423b9ca8697dad56e454792fc3093aed8c92c891e28e8e456ceebebfb504ba37");
    // Zero passes are an impossible cost, so no key comes back.
    EXPECT_FALSE(argon2id(Secret("password"), Bytes(16, 's'), 64, 0, 1));
}

TEST(Crypto, HashesInPiecesEqualTheWhole)
{
    EXPECT_EQ(Hash(Hash::Kind::Sha256).add("a").add("bc").digest(), sha256("abc"));
    EXPECT_EQ(Hash(Hash::Kind::Sha512).add("a").add("bc").digest(), sha512("abc"));
    // Only the first 16 of the 64 bytes are compared.
    EXPECT_TRUE(hex_lower(Hash(Hash::Kind::Blake2b512).add("abc").digest())
                    .starts_with("ba80a53f981c4d0d6a2797b69f12f6e9"));
}

TEST(Crypto, KeysOfSmallOrderAreRefused)
{
    Secret other(Bytes(32, 'o'));
    // Both sides must reach the same secret, each from its own key and the other's public one.
    EXPECT_EQ(x25519(key, x25519_public(other)).value(), x25519(other, x25519_public(key)).value());
    // A one followed by zeros is a point of small order for X25519 and the neutral element for
    // Ed25519.
    auto neutral = '\x01' + Bytes(31, '\0');
    EXPECT_FALSE(x25519(key, Bytes(32, '\0')));
    EXPECT_FALSE(x25519(key, neutral));

    SigningKey signer(Secret(bytes("9d68b2611d09c6f951f6cec145ff2f35cd9047342d34e1508eb9f3485dc22c1f")));
    EXPECT_EQ(hex_lower(signer.public_key()),
              "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
    EXPECT_TRUE(verify(signer.public_key(), "text", signer.sign("text")));
    EXPECT_FALSE(verify(signer.public_key(), "next", signer.sign("text")));
    // With the neutral element as key and as first half, and zero as second half, the signature
    // equation holds for every message, so the key itself must be refused.
    EXPECT_FALSE(verify(neutral, "anything", neutral + Bytes(32, '\0')));
}

}
}
