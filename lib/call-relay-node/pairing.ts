import { isRecord, isWholeNumber } from '../check.ts';
import { fromBase64url, fromHex, fromUtf8, toHex } from '../crypto/bytes.ts';
import { newSecretKey } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';
import { parseJson } from '../parse-json.ts';
import { isToken, type NodePairing, readPairing } from './call-access.ts';
import { normaliseWirrelEndpoint } from './node-address.ts';
import type { AskNode } from './node-request.ts';
import { statusOf } from './request-error.ts';

/** The link that a node shows its owner, who pairs it by that. The code works once. */
export type NodePairingLink = { readonly endpoint: string; readonly code: string };

export const WIRREL_FRAGMENT = '#wirrel=';

const LONGEST_LINK = 4096;
const LINK_SECONDS = 360;
/** The HTTP statuses by which a node says that it has removed the pairing. */
const GONE = [403, 404];
const UNREADABLE = 'This Wirrel pairing link could not be read.';
const EXPIRED = 'This Wirrel pairing link has expired. Open Wirrel and pair again.';

/** Reads the part of a pairing link from the "#" on. `now` in whole seconds. Throws when the link is of no use. */
export function parseWirrelPairingLink(fragment: string, now: Seconds): NodePairingLink {
  const isLink = fragment.startsWith(WIRREL_FRAGMENT) && fragment.length <= LONGEST_LINK;
  const fields = isLink ? parseJson(fromUtf8(fromBase64url(fragment.slice(WIRREL_FRAGMENT.length)))) : null;
  if (!isRecord(fields) || typeof fields.endpoint !== 'string') throw new Error(UNREADABLE);
  const { v, code, expiresAt, endpoint } = fields;
  const isOpen = isWholeNumber(expiresAt) && expiresAt > now && expiresAt <= now + LINK_SECONDS;
  if (v !== 1 || !isToken(code) || !isOpen) throw new Error(EXPIRED);
  return { endpoint: normaliseWirrelEndpoint(endpoint), code };
}

/** Gives the part from the "#" on of a link that the person has pasted. Throws when the link is of no use. */
export function readWirrelPairingUrl(text: string, now: Seconds): string {
  const url = text.trim().length <= LONGEST_LINK ? URL.parse(text.trim()) : null;
  if (!url || url.username || url.password || url.search || !isJoinAddress(url)) throw new Error(UNREADABLE);
  parseWirrelPairingLink(url.hash, now);
  return url.hash;
}

const isJoinAddress = ({ protocol, host, pathname }: URL) =>
  protocol === 'quendle:'
    ? host === 'join' && ['', '/'].includes(pathname)
    : protocol === 'https:' && ['/j', '/j/'].includes(pathname);

/** Pairs the node. Every device with the pairing can then give rooms access to it. */
export async function claimWirrelPairing(ask: AskNode, { endpoint, code }: NodePairingLink): Promise<NodePairing> {
  const secretKey = newSecretKey();
  const answer = await ask(endpoint, '/v1/pairings/claim', { code }, secretKey);
  const pairing = readPairing({
    v: answer.version,
    endpoint: answer.endpoint,
    id: answer.id,
    secretKey: toHex(secretKey),
  });
  if (pairing?.endpoint !== endpoint) throw new Error('Invalid Wirrel pairing answer.');
  return pairing;
}

/** Ends the pairing for all devices that have it. */
export async function removeWirrelPairing(ask: AskNode, { endpoint, id, secretKey }: NodePairing): Promise<void> {
  await ask(endpoint, '/v1/pairings/remove-self', { id }, fromHex(secretKey)).catch((error: unknown) => {
    if (!GONE.includes(statusOf(error))) throw error;
  });
}
