import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { toHex } from '../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../lib/crypto/hash.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { readScopes, type Scope } from './scopes.ts';

/** What the signer application has granted to an account, and where it publishes that. */
export type ContactsPairing = {
  /** 32 hex digits. */
  readonly grantId: string;
  /** The key that the application uses for this grant alone. */
  readonly railPubkey: string;
  readonly relay: string;
  readonly scopes: readonly Scope[];
  /** A copy of the contacts counts no longer than this. */
  readonly maxStalenessSeconds: number;
  readonly pairedAt: Seconds;
};

const SHORT_HEX = /^[0-9a-f]{32}$/;
const RELAY = /^(?:wss:\/\/|ws:\/\/(?:localhost|127\.0\.0\.1)(?:[:/]|$))/i;
const LONGEST_RELAY = 256;
const STALENESS_SECONDS = { least: 3600, most: 30 * 24 * 3600, usual: 7 * 24 * 3600 } as const;

export const isShortHex = (value: unknown): value is string => typeof value === 'string' && SHORT_HEX.test(value);

export const isPairingRelay = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= LONGEST_RELAY && RELAY.test(value);

const tagOf = (purpose: string, text: string): string =>
  toHex(sha256(`obrin:contacts:${purpose}:${text}`)).slice(0, 32);

/** The tag of the copies of a grant's contacts. */
export const projectionTag = (grantId: string): string => tagOf('proj', grantId);
/** The tag under which an account leaves what it would like to change. */
export const proposalTag = (grantId: string, account: string): string => tagOf('prop', `${grantId}:${account}`);
/** The tag of the answer to a pairing. */
export const acknowledgementTag = (challenge: string): string => tagOf('ack', challenge);

export type PairingRequest = {
  readonly account: string;
  readonly scopes: readonly Scope[];
  readonly relay: string;
  /** 32 hex digits of chance. */
  readonly challenge: string;
  readonly now: Seconds;
};

/** The link that the signer application opens, also from its code: `parsePairingUri` reads it. */
export function buildPairingUri({ account, scopes, relay, challenge, now }: PairingRequest): string {
  if (!isPairingRelay(relay)) throw new Error('obrin-contacts: invalid relay URL');
  const fields = new URLSearchParams({
    v: '2',
    app: account,
    name: 'Quendle',
    caps: readScopes(scopes).join(','),
    dir: 'owner',
    relay,
    t: String(now),
    challenge,
  });
  return `obrin-grant://pair?${fields}`;
}

export type CodeParts = Pick<PairingRequest, 'account' | 'challenge'> & Pick<ContactsPairing, 'grantId' | 'railPubkey'>;

/** Six digits that the person types into their application: a photographed link alone does not show whose application answered. */
export function pairingCode({ account, challenge, grantId, railPubkey }: CodeParts): string {
  const digest = sha256(['obrin-contacts:pairing-code:v1', account, challenge, grantId, railPubkey].join('\n'));
  const number = new DataView(digest.buffer, digest.byteOffset).getUint32(0) % 1_000_000;
  return String(number).padStart(6, '0');
}

/** The application's answer to this challenge, or null. */
export function parsePairingAck(text: string, challenge: string, now: Seconds): ContactsPairing | null {
  const value = parseJson(text);
  return isRecord(value) && value.v === 2 && value.challenge === challenge
    ? readPairing({ ...value, scopes: value.grantedCapabilities, pairedAt: now })
    : null;
}

/** Reads a pairing, from an answer or as it is kept. */
export function readPairing(value: unknown): ContactsPairing | null {
  if (!isRecord(value)) return null;
  const { grantId, railPubkey, relay, maxStalenessSeconds, pairedAt } = value;
  const scopes = readScopes(value.scopes);
  if (!isShortHex(grantId) || !isHexKey(railPubkey) || !isPairingRelay(relay) || scopes.length === 0) return null;
  if (!isWholeNumber(pairedAt)) return null;
  const { least, most, usual } = STALENESS_SECONDS;
  const asked = typeof maxStalenessSeconds === 'number' ? maxStalenessSeconds : 0;
  return {
    grantId,
    railPubkey,
    relay,
    scopes,
    pairedAt,
    maxStalenessSeconds: asked >= least && asked <= most ? asked : usual,
  };
}
