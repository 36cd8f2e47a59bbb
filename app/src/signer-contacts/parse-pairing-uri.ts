/*
 * Turns a pairing link into a checked request, or into a refusal that names its cause. The fields
 * are checked one after another, and the first fault ends the reading. Remarks gather in one list
 * on the way and go out with either result, so a null `request` marks a refusal and a filled
 * `warnings` alone does not.
 */
import { isHexKey } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { cleanText } from '../../../obrin-login/src/clean-text.ts';
import { isPairingRelay, isShortHex } from './pairing.ts';
import { readScopes, type Scope } from './scopes.ts';

/** What a program asks of the application that holds a person's contacts. */
export type AskedPairing = {
  readonly v: 2;
  readonly appPubkey: string;
  readonly appName: string;
  readonly capabilities: readonly Scope[];
  /** Of the person, or of another one for whom they care. */
  readonly directory: 'owner' | 'dependant';
  readonly rendezvousRelay: string;
  readonly t: Seconds;
  /** 32 hex digits. */
  readonly challenge: string;
};

export type PairingFault =
  | 'too-long'
  | 'malformed'
  | 'bad-version'
  | 'bad-app-pubkey'
  | 'bad-relay'
  | 'bad-timestamp'
  | 'stale-timestamp'
  | 'bad-challenge'
  | 'caps-empty'
  | 'bad-app-name';

/** With these the request still counts. */
export type PairingRemark = 'caps-truncated' | 'caps-unknown-token' | 'bad-directory' | 'name-truncated';

export type ParsedPairing = {
  readonly request: AskedPairing | null;
  readonly warnings: readonly (PairingFault | PairingRemark)[];
};

const LONGEST_LINK = 2048;
const MOST_CAPABILITIES = 16;
const LONGEST_NAME = 64;
const FRESH_SECONDS = 300;

/** Reads the link as the application does. It may come from any program. */
export function parsePairingUri(
  text: unknown,
  { nowSec, freshnessSeconds = FRESH_SECONDS }: { readonly nowSec: Seconds; readonly freshnessSeconds?: number },
): ParsedPairing {
  const warnings: PairingRemark[] = [];
  // The fault comes last, after the remarks gathered so far.
  const refuse = (fault: PairingFault): ParsedPairing => ({ request: null, warnings: [...warnings, fault] });

  // Measured before the trim and before any parsing, so spaces around the link count too. What is
  // not text gets the same fault.
  if (typeof text !== 'string' || text.length > LONGEST_LINK) return refuse('too-long');
  // A `#` after the question mark makes the link malformed; nothing is cut off to save it.
  const [, query] = /^obrin-grant:\/\/pair\/?\?([^#]*)$/i.exec(text.trim()) ?? [];
  if (query === undefined) return refuse('malformed');
  const fields = new URLSearchParams(query);
  // A missing field reads as empty, and of a repeated one the first counts.
  const field = (name: string) => fields.get(name) ?? '';

  if (field('v') !== '2') return refuse('bad-version');
  const appPubkey = field('app').toLowerCase();
  if (!isHexKey(appPubkey)) return refuse('bad-app-pubkey');
  const rendezvousRelay = field('relay');
  if (!isPairingRelay(rendezvousRelay)) return refuse('bad-relay');
  // Fifteen digits stay below 2^53, so `Number` keeps them exact.
  if (!/^\d{1,15}$/.test(field('t'))) return refuse('bad-timestamp');
  const t = Number(field('t'));
  // A time too far ahead is refused just like one too far back.
  if (Math.abs(nowSec - t) > freshnessSeconds) return refuse('stale-timestamp');
  // `isShortHex` takes small letters only, so a link in capitals passes because of this step.
  const challenge = field('challenge').toLowerCase();
  if (!isShortHex(challenge)) return refuse('bad-challenge');

  const asked = field('caps').split(',');
  const tokens = asked.slice(0, MOST_CAPABILITIES);
  const capabilities = readScopes(tokens);
  if (asked.length > tokens.length) warnings.push('caps-truncated');
  if (capabilities.length === 0) return refuse('caps-empty');
  // Counted over distinct tokens, so naming a scope twice earns no remark. With `x` and the
  // directory scope there are two tokens and one known scope: 1 < 2.
  if (capabilities.length < new Set(tokens).size) warnings.push('caps-unknown-token');

  // Cleaned without a limit, so that the length can still be compared below. The spread splits by
  // code point, and the cut never halves a surrogate pair.
  const name = [...cleanText(field('name'), Number.POSITIVE_INFINITY)];
  const appName = name.slice(0, LONGEST_NAME).join('');
  if (!appName) return refuse('bad-app-name');
  if (name.length > LONGEST_NAME) warnings.push('name-truncated');
  const directory = field('dir') === 'dependant' ? 'dependant' : 'owner';
  // A missing `dir` is remarked on as well, and reads as `owner`.
  if (field('dir') !== directory) warnings.push('bad-directory');
  return { request: { v: 2, appPubkey, appName, capabilities, directory, rendezvousRelay, t, challenge }, warnings };
}
