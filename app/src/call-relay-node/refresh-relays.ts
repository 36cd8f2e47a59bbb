import type { CallAccess } from '../../../lib/call-relay-node/call-access.ts';
import { statusOf } from '../../../lib/call-relay-node/request-error.ts';
import type { NodeTurnLogin } from '../../../lib/call-relay-node/turn-login.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import {
  type IsUsable,
  isGrant,
  type KeptLogin,
  type KnownRelays,
  livingRelays,
  loginSecondsLeft,
  type OwnNode,
  usableLogins,
  withGrant,
  withLogin,
  withoutGrant,
} from './known-relays.ts';

export type RefreshNeeds = {
  readonly clock: Clock;
  known(): KnownRelays;
  learn(next: KnownRelays): void;
  readonly isUsable: IsUsable;
  requestGrant(pairing: OwnNode): Promise<CallAccess>;
  fetchLogin(access: CallAccess): Promise<NodeTurnLogin>;
  /** Tells the person's own node who may use it. `current`: whether the answer still counts. */
  nameDevices(pairing: OwnNode, grant: CallAccess, current: () => boolean): Promise<void>;
  /** Tells the room of the person's own relay. */
  publish(): void;
  /** The person's own node gave no access. */
  ownFailed(): void;
  /** The node of another member gave no access. */
  refused(): void;
  /** All nodes were asked. */
  refreshed(): void;
};

export type Refresh = {
  /** Resolves when calls can use a relay, or need none. Throws what went wrong otherwise. */
  run(): Promise<void>;
  /** A failure is tried again by itself. */
  runQuietly(): void;
  /** In the last run, the node of another member gave no access. */
  readonly wasRefused: boolean;
};

const RENEW_GRANT_SECONDS = 360;
const RENEW_LOGIN_SECONDS = 90;
const REFUSED = 403;

type Failure = { readonly isOwn: boolean; readonly error: unknown };

/** Asks the nodes for access and logins that are missing or end soon. One run goes at a time, and at most one follows it. */
export function createRefresh(life: Life, needs: RefreshNeeds): Refresh {
  const { clock, known, learn, isUsable, requestGrant, fetchLogin, nameDevices, publish, ownFailed } = needs;
  let running: Promise<void> | null = null;
  let isWanted = false;
  let wasRefused = false;

  const now = () => nowSeconds(clock);

  function run(): Promise<void> {
    isWanted = true;
    running ??= runWhileWanted().finally(() => {
      running = null;
    });
    return running;
  }

  async function runWhileWanted(): Promise<void> {
    let failure: Failure | undefined;
    while (isWanted && life.current()) {
      isWanted = false;
      failure = await runOnce();
    }
    if (failure) throw failure.error;
  }

  /** Gives what went wrong, if calls can use no relay because of it. */
  function runOnce(): Promise<Failure | undefined> {
    const { term } = known();
    const current = () => life.current() && known().term === term;
    wasRefused = false;
    return runAttempt({ current }, async (attempt) => {
      const ownFailures = await renewGrant(attempt);
      const { pairing, grant } = known();
      // a failure is no problem: the node then lets in every device that has the grant
      if (pairing && grant) await attempt.step(nameDevices(pairing, grant, current).catch(() => {}));
      const failures = [...ownFailures, ...(await renewLogins(attempt))];
      needs.refreshed();
      if (usableLogins(known(), isUsable).length > 0) return undefined;
      return failures.findLast(({ isOwn }) => isOwn) ?? failures.at(-1);
    });
  }

  async function renewGrant({ step }: Attempt): Promise<readonly Failure[]> {
    const { pairing, grant } = known();
    if (!pairing || (grant && grant.expiresAt - now() >= RENEW_GRANT_SECONDS)) return [];
    const [answer] = await step(Promise.allSettled([requestGrant(pairing)]));
    if (answer.status === 'rejected') {
      ownFailed();
      return [{ isOwn: true, error: answer.reason }];
    }
    learn(withGrant(known(), answer.value));
    publish();
    return [];
  }

  async function renewLogins({ step }: Attempt): Promise<readonly Failure[]> {
    const failures: Failure[] = [];
    for (const access of livingRelays(known(), now())) {
      if (!isUsable(access) || loginSecondsLeft(known(), access, now()) > RENEW_LOGIN_SECONDS) continue;
      const [answer] = await step(Promise.allSettled([fetchLogin(access)]));
      if (answer.status === 'rejected') failures.push(noteFailure(access, answer.reason));
      else noteLogin({ access, login: answer.value, fetchedAt: clock.steadyMs() });
    }
    return failures;
  }

  function noteLogin(login: KeptLogin): void {
    const { grant } = known();
    learn(withLogin(known(), login));
    if (known().grant?.node?.id !== grant?.node?.id) publish();
  }

  function noteFailure(access: CallAccess, error: unknown): Failure {
    const isRefused = statusOf(error) === REFUSED;
    const isOwn = isGrant(known(), access);
    if (isOwn) {
      ownFailed();
      if (isRefused) learn(withoutGrant(known()));
    } else if (isRefused) {
      wasRefused = true;
      needs.refused();
    }
    return { isOwn, error };
  }

  return {
    run,
    runQuietly: () => void run().catch(() => {}),
    get wasRefused() {
      return wasRefused;
    },
  };
}
