import { type Clock, nowSeconds, pause } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import type { PublicCallRelays } from './public-call-relays.ts';
import { type PublicRelayLogin, RelayIsBusy } from './relay-login.ts';

export type BorrowedRelayNeeds = {
  readonly relays: PublicCallRelays;
  readonly clock: Clock;
  /** From 0 to below 1. */
  random(): number;
  readonly hidesAddress: boolean;
  /** Connections use this login from now on, or none. */
  apply(login: PublicRelayLogin | null): void;
  notice(text: string): void;
};

const NO_ANSWER = 'The public call relay you chose did not answer, so this call uses the room’s usual connection.';
const NOT_RENEWED =
  'The public call relay did not renew its login. The call may lose its relay when the current login ends.';
const LOST = 'Call relay lost: the public call relay’s login ended and could not be renewed.';
const GOES_ON = 'The call carries on without it where a direct connection works.';
const STAYS_HIDDEN = 'You chose to hide your IP address, so this call will not switch to a direct connection.';

/** Everybody's logins end at different times, and are asked for at different times, too. */
const SPREAD_MS = 30_000;
const BUSY_MS = 10_000;
/** Too late to ask again. */
const LAST_SECONDS = 30;

/** Gets a login of the public relay that the person has chosen, and renews it until the life ends. Resolves when that is decided. */
export async function borrowPublicRelay(life: Life, needs: BorrowedRelayNeeds): Promise<void> {
  const { relays, clock, random, hidesAddress, apply, notice } = needs;
  const candidates = relays.candidates();
  let stopTimers = () => {};
  life.onClose(() => stopTimers());

  function use(key: string, login: PublicRelayLogin): void {
    stopTimers();
    apply(login);
    const left = (login.expiresAt - nowSeconds(clock)) * 1000;
    const stopRenewing = clock.later(() => void renew(key, login), left / 2 + random() * SPREAD_MS);
    const stopEnding = clock.later(() => end(key), left);
    stopTimers = () => {
      stopRenewing();
      stopEnding();
    };
  }

  function end(key: string): void {
    stopTimers();
    relays.dropLogin(key);
    apply(null);
    notice(`${LOST} ${hidesAddress ? STAYS_HIDDEN : GOES_ON}`);
  }

  async function renew(key: string, before: PublicRelayLogin): Promise<void> {
    for (let wait = BUSY_MS; life.current(); wait *= 2) {
      try {
        // its advert may have ended since
        if (!relays.isKnown(key)) await relays.discover();
        const login = await relays.login(key, true);
        if (life.current()) use(key, login);
        return;
      } catch (error) {
        const isLate = nowSeconds(clock) + wait / 1000 >= before.expiresAt - LAST_SECONDS;
        if (life.current() && (isLate || !(error instanceof RelayIsBusy))) {
          notice(NOT_RENEWED);
          return;
        }
      }
      await pause(clock, wait);
    }
  }

  let hasSearched = false;
  for (const key of candidates) {
    if (!relays.isKnown(key) && !hasSearched) {
      hasSearched = true;
      await relays.discover().catch(() => {}); // then it stays unknown
    }
    const login = relays.isKnown(key) ? await relays.login(key).catch(() => null) : null;
    if (!life.current()) return;
    if (!login) continue;
    relays.markGood(key);
    life.onClose(() => relays.dropLogin(key));
    use(key, login);
    return;
  }
  if (candidates.length > 0) notice(NO_ANSWER);
}
