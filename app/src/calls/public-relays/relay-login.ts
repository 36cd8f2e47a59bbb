import { ANONYMOUS_REQUEST, readLoginAnswer } from '../../../../lib/calls/ice/login-answer.ts';
import type { TurnLogin } from '../../../../lib/calls/ice/turn-settings.ts';
import type { PublicRelayAdvert } from '../../../../lib/calls/public-relays/relay-advert.ts';
import { isRecord, isWholeNumber } from '../../../../lib/check.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { inTime } from '../../../../lib/flow/until-aborted.ts';

/** What a public relay lets this device in with, until `expiresAt`. */
export type PublicRelayLogin = TurnLogin & { readonly expiresAt: Seconds };

/** It may have a place later. */
export class RelayIsBusy extends Error {
  override readonly name = 'RelayIsBusy';
  constructor() {
    super('The public call relay is busy.');
  }
}

const NO_LOGIN = 'The public call relay did not issue a login.';
const ANSWER_MS = 4000;
const LONGEST_ANSWER = 4096;
const LONGEST_SECONDS = 3660;
const TOO_MANY_REQUESTS = 429;

const USERNAME = /^(\d+):pub-[0-9a-f]{24}$/;
const CREDENTIAL = /^(?=.{1,64}$)[A-Za-z\d+/]+={0,2}$/;

export type RelayLoginNeeds = { readonly load: typeof fetch; readonly clock: Clock };

export async function requestRelayCredentials(
  { offer }: PublicRelayAdvert,
  { load, clock }: RelayLoginNeeds,
): Promise<PublicRelayLogin> {
  try {
    if (!offer) throw new Error(NO_LOGIN);
    const answer = await inTime(clock, ANSWER_MS, NO_LOGIN, async (signal) => {
      const question = { method: 'POST', body: '{"v":1}', headers: { 'Content-Type': 'application/json' } };
      const response = await load(offer.credentials, { ...ANONYMOUS_REQUEST, ...question, signal });
      if (response.status === TOO_MANY_REQUESTS) throw new RelayIsBusy();
      return readLoginAnswer(response, LONGEST_ANSWER);
    });
    const login = readLogin(answer, offer.urls, nowSeconds(clock));
    if (!login) throw new Error(NO_LOGIN);
    return login;
  } catch (error) {
    throw error instanceof RelayIsBusy ? error : new Error(NO_LOGIN);
  }
}

/** Only for the addresses that the operator has announced. */
function readLogin(answer: unknown, offered: readonly string[], now: Seconds): PublicRelayLogin | null {
  if (!isRecord(answer) || !Array.isArray(answer.urls)) return null;
  const { username, credential, expiresAt } = answer;
  if (typeof username !== 'string' || typeof credential !== 'string' || !isWholeNumber(expiresAt)) return null;
  const urls = offered.filter((url) => (answer.urls as readonly unknown[]).includes(url));
  const isTimely = expiresAt > now && expiresAt <= now + LONGEST_SECONDS;
  const isSound = USERNAME.exec(username)?.[1] === `${expiresAt}` && CREDENTIAL.test(credential);
  return urls.length > 0 && isTimely && isSound ? { urls, username, credential, expiresAt } : null;
}
