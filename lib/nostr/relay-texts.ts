/** Reads the texts that relays send, and holds those that the person sees about them. */

/** The reason of an event that was not even sent. */
export const HELD = 'held: this relay asked this device to slow down';
export const PAUSED = 'Writes paused: the relay asked this device to slow down';

/** In this order, the worst first. */
const READ_EVIDENCE = ['refused', 'authentication-required', 'confirmed'] as const;

/** What a relay's last answer to a request says about reading there. */
export type ReadEvidence = (typeof READ_EVIDENCE)[number];

export const worstEvidence = (answers: readonly (ReadEvidence | null | undefined)[]): ReadEvidence | undefined =>
  READ_EVIDENCE.find((each) => answers.includes(each));

/** The word before the first colon, by which programs may decide. */
export function reasonPrefix(text: string): string | null {
  const said = text.replace(/^ERROR: ?/, ''); // some relays write this before every reason
  return /^([a-z][a-z-]*):/i.exec(said)?.[1]?.toLowerCase() ?? null;
}

export const isRateLimited = (reason: string): boolean => reasonPrefix(reason) === 'rate-limited';

export const tooManySubscriptions = (text: string): boolean =>
  /too many (concurrent )?(reqs|subscriptions)/i.test(text);

/** Whether a notice asks this device to slow down. A notice that a reader fell behind asks for a new request, not for a pause. */
export const isRateLimitNotice = (text: string): boolean =>
  !/reader fell behind|reconnect and query again/i.test(text) && /\brate\b|rate[- ]?limit|too many/i.test(text);

const READ_REFUSALS = new Set(['blocked', 'banned', 'restricted', 'rate-limited', 'invalid', 'unsupported', 'pow']);

export function readEvidenceOf(reason: string): ReadEvidence | null {
  const prefix = reasonPrefix(reason) ?? '';
  if (prefix === 'auth-required') return 'authentication-required';
  return READ_REFUSALS.has(prefix) ? 'refused' : null;
}

const LASTING_REFUSALS = new Set(['blocked', 'banned', 'restricted', 'pow']);

/** Whether the same request would be refused again. */
export function refusesForGood(reason: string, hasIdentity: boolean): boolean {
  const prefix = reasonPrefix(reason) ?? '';
  return LASTING_REFUSALS.has(prefix) || (prefix === 'auth-required' && !hasIdentity);
}

const NOT_ACCEPTED = 'Write refused: not accepted from this account or kind';
const WRITE_REFUSALS = new Map([
  ['auth-required', 'Write refused: authentication required'],
  ['rate-limited', 'Write refused: rate limited'],
  ['pow', 'Write refused: proof of work required'],
  ['blocked', NOT_ACCEPTED],
  ['banned', NOT_ACCEPTED],
  ['restricted', NOT_ACCEPTED],
  ['invalid', 'Write refused as invalid'],
]);

export const writeRefusalText = (message: string): string =>
  message === HELD ? PAUSED : (WRITE_REFUSALS.get(reasonPrefix(message) ?? '') ?? 'Write refused');
