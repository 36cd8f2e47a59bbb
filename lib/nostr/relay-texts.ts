/** What relays say in words, and what the person is told about it. */

/** Why an event was not even sent. */
export const HELD = 'held: this relay asked this device to slow down';
export const PAUSED = 'Writes paused: the relay asked this device to slow down';

/** The worst comes first. */
const READ_EVIDENCE = ['refused', 'authentication-required', 'confirmed'] as const;

/** What a relay's last answer to a question says about reading there. */
export type ReadEvidence = (typeof READ_EVIDENCE)[number];

export const worstEvidence = (answers: readonly (ReadEvidence | null | undefined)[]): ReadEvidence | undefined =>
  READ_EVIDENCE.find((each) => answers.includes(each));

/** The word before the first colon, which programs may act on. */
export function reasonPrefix(text: string): string | null {
  const said = text.replace(/^ERROR: ?/, ''); // some relays put this before everything
  return /^([a-z][a-z-]*):/i.exec(said)?.[1]?.toLowerCase() ?? null;
}

export const isRateLimited = (reason: string): boolean => reasonPrefix(reason) === 'rate-limited';

export const tooManySubscriptions = (text: string): boolean =>
  /too many (concurrent )?(reqs|subscriptions)/i.test(text);

/** Whether a notice asks this device to slow down. A reader that fell behind is told to ask again, not to wait. */
export const isRateLimitNotice = (text: string): boolean =>
  !/reader fell behind|reconnect and query again/i.test(text) && /\brate\b|rate[- ]?limit|too many/i.test(text);

const READ_REFUSALS = new Set(['blocked', 'banned', 'restricted', 'rate-limited', 'invalid', 'unsupported', 'pow']);

export function readEvidenceOf(reason: string): ReadEvidence | null {
  const prefix = reasonPrefix(reason) ?? '';
  if (prefix === 'auth-required') return 'authentication-required';
  return READ_REFUSALS.has(prefix) ? 'refused' : null;
}

const LASTING_REFUSALS = new Set(['blocked', 'banned', 'restricted', 'pow']);

/** Whether asking again on the same terms is pointless. */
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
