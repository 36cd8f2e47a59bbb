import { concatBytes, toHex, utf8 } from '../../crypto/bytes.ts';
import { openWith, sealWith } from '../../storage/device-key.ts';
import type { SealedObject, SealedSession } from './persona-record.ts';

/** How a persona's record and objects lie on the disk: a first byte of 1, the nonce, and what AES-GCM makes of the rest. */

const FIRST_BYTE = 1;
const NONCE_AT = 1;
const SEALED_AT = 13;
/** What sealing adds. */
export const SEALING_BYTES = 29;

/** Belongs to the record: what was moved here from another place does not open. */
export const recordPlace = (persona: string, revision: string): Uint8Array =>
  utf8(JSON.stringify(['quendle.mls-persona', 1, persona, revision]));

/** The place of an object, by its name and, for a session, its generation. */
export const objectPlace = (
  persona: string,
  installation: string,
  object: Omit<SealedObject, 'sealed'> | Omit<SealedSession, 'sealed'>,
): Uint8Array => {
  const [kind, generation] = 'generation' in object ? ['session', object.generation] : ['vault', null];
  return utf8(JSON.stringify(['quendle.mls-persona.object', 1, persona, installation, kind, object.id, generation]));
};

/** Seals bytes for one place. Only tests hand in a nonce. */
export async function sealAt(
  place: Uint8Array,
  plain: Uint8Array,
  key: CryptoKey,
  chosen?: Uint8Array<ArrayBuffer>,
): Promise<Uint8Array> {
  const { nonce, ciphertext } = await sealWith(key, plain, place, chosen);
  return concatBytes(Uint8Array.of(FIRST_BYTE), nonce, ciphertext);
}

/** Throws for anything that was not sealed with this key for this place. The caller wipes what it gets. */
export async function openAt(place: Uint8Array, sealed: Uint8Array, key: CryptoKey): Promise<Uint8Array> {
  if (sealed[0] !== FIRST_BYTE) throw new Error('This is no sealed record.');
  const parts = { nonce: sealed.subarray(NONCE_AT, SEALED_AT), ciphertext: sealed.subarray(SEALED_AT) };
  return openWith(key, parts, place);
}

/** The name under which a persona's rows are found. It does not tell a reader of the disk who the persona is. */
export async function rowNameOf(persona: string, names: CryptoKey): Promise<string> {
  return toHex(new Uint8Array(await crypto.subtle.sign('HMAC', names, utf8(`persona|${persona}`))));
}
