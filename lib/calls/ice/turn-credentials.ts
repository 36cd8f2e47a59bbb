import { hasOnly, isRecord, isWholeNumber } from '../../check.ts';
import type { Clock } from '../../flow/clock.ts';
import { inTime } from '../../flow/until-aborted.ts';
import { ANONYMOUS_REQUEST, readLoginAnswer } from './login-answer.ts';
import { checkIceServer, LONGEST_RELAY_TEXT, type TurnLogin } from './turn-settings.ts';

/** A login that expires, at a time of the steady clock. */
export type TimedLogin = TurnLogin & { readonly endsAt: number };

/** The path at which the program's own origin hands out logins for a relay, if it has one. */
const ENDPOINT = '/turn';
const ANSWER_MS = 4000;
const [SHORTEST_SECONDS, LONGEST_SECONDS] = [3600, 86_400];

/** Null when there is no login for any reason. Calls then continue without it. */
export async function fetchTurnServers(load: typeof fetch, clock: Clock): Promise<TimedLogin | null> {
  const askedAt = clock.steadyMs();
  try {
    const answer = await inTime(clock, ANSWER_MS, 'No login came.', async (signal) => {
      const headers = { 'X-Quendle-Turn-Urls': 'extended-v1' };
      return readLoginAnswer(await load(ENDPOINT, { ...ANONYMOUS_REQUEST, headers, signal }), LONGEST_RELAY_TEXT);
    });
    if (!isRecord(answer) || !hasOnly(answer, ['urls', 'username', 'credential', 'credentialType', 'ttl'])) return null;
    const { ttl } = answer;
    const login = checkIceServer(answer);
    if (!login || !isWholeNumber(ttl) || ttl < SHORTEST_SECONDS || ttl > LONGEST_SECONDS) return null;
    // the engine is slow with relays that are reached by TCP without TLS
    const urls = login.urls.filter((url) => !/^turn:.*\?transport=tcp$/.test(url));
    return urls.length > 0 ? { ...login, urls, endsAt: askedAt + ttl * 1000 } : null;
  } catch {
    return null;
  }
}
