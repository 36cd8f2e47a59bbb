/*
 * Turns the text of a pairing code into the bundle that starts a device link, or throws one
 * sentence meant for the person. The length and the prefix are tested first, then the rest is
 * decoded from base64url to UTF-8 to JSON, and each field is checked before use. A malformed,
 * expired or invalid code leaves the inner function as null, so the outer one has a single place
 * that throws.
 */
import { isHexKey, isRecord, isWholeNumber } from '../check.ts';
import { fromBase64url, fromBinary, fromHex, fromUtf8 } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import { parseJson } from '../parse-json.ts';
import { tovrelCardEndpoint } from './card.ts';
import type { PairingBundle } from './engine.ts';

const PREFIX = 'yarnel:';
const LONGEST_CODE = 10_000;
const LONGEST_NAME = 256;
const LONGEST_LIFE_SECONDS = 600;
const SECRET = /^[0-9a-f]{32}$/;

/** Reads the code that a home server shows for pairing. The caller wipes the secret. */
export function readPairingCode(code: string, now: Seconds): PairingBundle {
  // The length is tested before decoding, so an oversized text costs no base64 or JSON work. The
  // limit counts the prefix too.
  const bundle = code.length <= LONGEST_CODE && code.startsWith(PREFIX) ? read(code.slice(PREFIX.length), now) : null;
  if (bundle) return bundle;
  throw new Error('Use a current Yarnel pairing code (version 2, valid for at most ten minutes).');
}

function read(text: string, now: Seconds): PairingBundle | null {
  try {
    const value = parseJson(fromUtf8(fromBase64url(text)));
    if (!isRecord(value)) return null;
    const { v, yarnel, secret, role, name, exp, card } = value;
    // Another version is refused outright, even when its other fields would fit.
    if (v !== 2 || !isHexKey(yarnel) || (role !== 'phone' && role !== 'box')) return null;
    if (typeof name !== 'string' || name.length > LONGEST_NAME) return null;
    // The expiry must lie after now and at most 600 seconds ahead. With now at 1000, 1001 to 1600
    // pass, while 1000 and 1601 fail. A server whose clock runs ahead can therefore have a fresh
    // ten-minute code refused.
    if (!isWholeNumber(exp) || exp <= now || exp > now + LONGEST_LIFE_SECONDS) return null;
    if (typeof secret !== 'string' || !SECRET.test(secret) || typeof card !== 'string') return null;
    // The card is ordinary base64 inside the JSON, unlike the base64url around it. A malformed
    // text makes atob throw, which ends in the catch below.
    const serverCard = fromBinary(atob(card));
    tovrelCardEndpoint(serverCard); // throws for an invalid card
    // The route id is made here and is not part of the code, so reading the same code twice gives
    // two different ids.
    return { routeId: crypto.randomUUID(), serverCard, pairingSecret: fromHex(secret), expiresAt: exp };
  } catch {
    return null;
  }
}
