/*
 * Turns an unknown value into a Handshake, or throws at the first field that does not fit.
 * readHandshake checks the outer fields and hands each persona to readPersona, whose error passes
 * straight through, so one bad persona refuses the whole value. The result is a new object, so
 * fields that are not checked here never reach the caller.
 */
import { isRecord, readHexKey } from '../check.ts';
import { isDisplayName } from './display-name.ts';

/** What two people's applications had exchanged before the card was made. */
export type Handshake = {
  readonly v: 1;
  readonly pubkey: string;
  readonly nonce: string;
  readonly displayName?: string;
  readonly personas?: readonly { readonly pubkey: string; readonly label?: string }[];
};

const NONCE = /^[0-9a-f]{32}$/i;
const MOST_PERSONAS = 16;

/** Throws the sentence that says what is wrong with it. */
export function readHandshake(value: unknown): Handshake {
  if (!isRecord(value)) throw new Error('handshake: not an object');
  const { v, nonce, displayName, personas } = value;
  if (v !== 1) throw new Error('handshake: v must be 1');
  const pubkey = readHexKey(value.pubkey);
  if (!pubkey) throw new Error('handshake: pubkey must be 64 hex chars');
  // Either case is accepted but lower case is returned, so one nonce has one spelling afterwards.
  if (typeof nonce !== 'string' || !NONCE.test(nonce)) throw new Error('handshake: nonce must be 32 hex chars');
  if (displayName !== undefined && !isDisplayName(displayName)) throw new Error('handshake: displayName');
  // Exactly 16 personas still pass. An empty list passes too and stays in the result as an empty
  // list.
  if (personas !== undefined && (!Array.isArray(personas) || personas.length > MOST_PERSONAS)) {
    throw new Error('handshake: personas');
  }
  return {
    v,
    pubkey,
    nonce: nonce.toLowerCase(),
    ...(displayName !== undefined && { displayName }),
    ...(personas && { personas: personas.map(readPersona) }),
  };
}

function readPersona(value: unknown): { readonly pubkey: string; readonly label?: string } {
  const pubkey = isRecord(value) ? readHexKey(value.pubkey) : null;
  // The second isRecord call lets the compiler narrow the type for the label below.
  if (!isRecord(value) || !pubkey) throw new Error('handshake: persona pubkey');
  const { label } = value;
  if (label === undefined) return { pubkey };
  if (!isDisplayName(label)) throw new Error('handshake: persona label');
  return { pubkey, label };
}
