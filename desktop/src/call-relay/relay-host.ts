import type { RelayContext } from '../../../lib/desktop-bridge.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { type Clock, every, pause } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { logFailure } from '../log-failure.ts';
import { pickControlRelays } from './control-relays.ts';
import { DAILY_LIMIT_BYTES, type DailyUse, untilTomorrow } from './daily-use.ts';
import type { RelayIdentity, RelayIdentityStore } from './identity.ts';
import type { NetworkKind } from './network-kind.ts';
import type { NodeProgram } from './node-program.ts';
import { sanitiseRelayContext } from './relay-context.ts';
import { RelayError, type RelayErrorCode, withCode } from './relay-error.ts';
import type { RelayHosting } from './relay-hosting.ts';
import { type RelayRunState, shownOf } from './run-state.ts';
import type { RelayRun, RelayRunNeeds } from './supervisor.ts';

export type RelayHostNeeds = {
  readonly identity: RelayIdentityStore;
  readonly use: DailyUse;
  readonly program: NodeProgram;
  /** This computer's address on its network. Rejects without one. */
  localAddress(): Promise<string>;
  classify(address: string): Promise<NetworkKind>;
  startRun(needs: RelayRunNeeds): RelayRun;
  readonly clock: Clock;
  changed(): void;
};

const RESTART_AFTER_CRASH_MS = 10_000;
const LOOK_AT_NETWORK_MS = 15_000;
/** After sleep a network may take its time. */
const NETWORK_WITHIN_MS = 120_000;
const TRY_NETWORK_MS = 5000;

/**
 * Runs the call relay of this computer, or keeps it off. Two things decide that: whether the person wants it, which sleep,
 * a closing window and an update do not change, and whether the program holds it off for one of these.
 */
export function createRelayHost(needs: RelayHostNeeds): RelayHosting {
  const { identity, use, program, clock } = needs;
  let status: RelayRunState = { status: 'off' };
  let wanted = false;
  let blocked = false;
  let context: RelayContext = { relays: [], handPaired: false };
  let hasOpened = false;
  /** The program holds the relay off no longer than until the node ends, which it did not do in time. */
  let resumesAtExit: (() => void) | undefined;

  /** Each start and each halt begins a new one. What still waited to start the relay ends with the one before. */
  let spell = createLife();
  let startingIn: typeof spell | undefined;
  let run: RelayRun | undefined;
  /** A run that has failed or was halted. Until its exit was seen, its node holds the ports. */
  let leaving: RelayRun | undefined;
  let owner: RelayIdentity | undefined;
  let via: 'vpn' | undefined;

  let hasRestarted = false;
  let stopWatching: (() => void) | undefined;
  /** Of the network to which the relay was last fitted. */
  let address: string | undefined;

  const isStarting = () => startingIn === spell;
  const hasFailedWith = (code: RelayErrorCode) => status.error?.code === code;

  function newSpell() {
    void spell.close();
    spell = createLife();
    return spell;
  }

  function show(next: RelayRunState): void {
    status = next;
    needs.changed();
  }

  function fail(error: unknown): void {
    const { code, message } = withCode(error);
    show({ status: 'failed', error: { code, message } });
    if (hasFailedWith('ERR_DAILY_LIMIT') && wanted) startAfter(untilTomorrow(clock.nowMs()));
  }

  function startAfter(milliseconds: number): void {
    spell.onClose(clock.later(start, milliseconds));
  }

  function start(): void {
    if (blocked || run || isStarting()) return;
    if (wanted) stopWatching ??= every(clock, LOOK_AT_NETWORK_MS, () => void followNetwork());
    const started = newSpell();
    startingIn = started;
    void runAttempt(started, prepare)
      .catch(fail)
      .finally(() => {
        if (startingIn === started) startingIn = undefined;
      });
  }

  async function prepare({ step }: Attempt): Promise<void> {
    const { participant, relays, handPaired } = context;
    if (!participant) throw new RelayError('ERR_NO_ACCOUNT');
    if (handPaired) throw new RelayError('ERR_HAND_PAIRED');
    await step(use.load());
    if (use.isUsedUp()) throw new RelayError('ERR_DAILY_LIMIT');
    show({ status: 'starting' });

    const saved = await step(identity.load());
    if (saved && saved.participant !== participant) throw new RelayError('ERR_OTHER_ACCOUNT');
    const controlRelays = saved?.controlRelays ?? pickControlRelays(relays);
    if (controlRelays.length === 0) throw new RelayError('ERR_NO_CONTROL_RELAYS');
    const keys = saved ?? (await step(identity.create(participant, controlRelays)));
    const executable = await step(findProgram());
    address = undefined; // without a network now, any that comes is a new one
    const bind = await step(needs.localAddress());
    address = bind;
    const network = await step(needs.classify(bind));
    if (network.kind === 'vpn') {
      show({ status: 'cannot-host', reason: 'vpn' });
      return;
    }
    if (leaving) await step(leaving.stop());

    const gateway = network.kind === 'vpn-forwarding' ? network.gateway : undefined;
    const begun: RelayRun = needs.startRun({
      executable,
      options: {
        turnSecret: keys.turnSecret,
        pairingPublicKey: keys.pairingPublicKey,
        stateFile: identity.stateFile,
        controlRelays,
        bind,
        listenPort: keys.listenPort,
        gateway,
      },
      clock,
      changed: (next) => hear(begun, next),
    });
    run = begun;
    owner = keys;
    via = gateway ? 'vpn' : undefined;
    use.beginRun();
    void begun.exit.then(() => noteExit(begun));
  }

  async function findProgram(): Promise<string> {
    try {
      return await program.find();
    } catch (error) {
      logFailure('Call relay program', error);
      throw new RelayError('ERR_HELPER');
    }
  }

  function hear(from: RelayRun, next: RelayRunState): void {
    if (from !== run) return;
    if (next.counts) use.count(next.counts.bytesRelayed);
    if (next.status === 'starting' || next.status === 'running') {
      show(next);
      if (use.isUsedUp()) void endForToday();
      return;
    }
    leaving = run;
    run = undefined;
    const hasCrashed = next.error?.code === 'ERR_RELAY_EXITED' && wanted;
    if (hasCrashed && hasRestarted) {
      forgetWish();
      fail(new RelayError('ERR_CRASHED_TWICE'));
      return;
    }
    show(next);
    if (!hasCrashed) return;
    hasRestarted = true;
    startAfter(RESTART_AFTER_CRASH_MS);
  }

  function noteExit(gone: RelayRun): void {
    if (leaving === gone) leaving = undefined;
    if (status.status === 'stopping' || hasFailedWith('ERR_STOP_TIMEOUT')) show({ status: 'off' });
    resumesAtExit?.();
  }

  async function endForToday(): Promise<void> {
    if (await haltUndisturbed()) fail(new RelayError('ERR_DAILY_LIMIT'));
  }

  function forgetWish(): void {
    wanted = false;
    stopWatching?.();
    stopWatching = undefined;
  }

  /** False when the node did not end in time. What went wrong before stays on show. */
  async function halt(): Promise<boolean> {
    const halted = newSpell();
    if (run) {
      leaving = run;
      run = undefined;
      show({ ...status, status: 'stopping' });
    } else if (status.status === 'starting' || (hasFailedWith('ERR_DAILY_LIMIT') && !wanted)) {
      show({ status: 'off' });
    } else {
      needs.changed();
    }
    if (!leaving) return true;
    try {
      await leaving.stop();
    } catch (error) {
      if (spell === halted) fail(error);
      return false;
    }
    await use.save();
    return true;
  }

  /** True when the relay has stopped and nobody has started or halted it meanwhile. */
  async function haltUndisturbed(): Promise<boolean> {
    const stopped = halt();
    const halted = spell;
    return (await stopped) && spell === halted;
  }

  async function followNetwork(): Promise<void> {
    const found = await needs.localAddress().catch(() => undefined);
    // a change during a start is still one afterwards
    if (found === address || !wanted || blocked || isStarting()) return;
    address = found;
    if (run && !(await haltUndisturbed())) return;
    if (found) start();
  }

  function startWithNetwork(): void {
    const until = clock.steadyMs() + NETWORK_WITHIN_MS;
    const hasNetwork = () =>
      needs.localAddress().then(
        () => true,
        () => false,
      );
    runAttempt(spell, async ({ step }) => {
      while (!(await step(hasNetwork))) {
        if (clock.steadyMs() >= until) throw new RelayError('ERR_NO_NETWORK');
        await step(pause(clock, TRY_NETWORK_MS));
      }
      start();
    }).catch(fail);
  }

  async function resume(options?: { restart: true }): Promise<boolean> {
    resumesAtExit = undefined;
    const stopped = halt();
    const halted = spell;
    const hasLeft = await stopped;
    if (spell !== halted) return false;
    if (!hasLeft) {
      resumesAtExit = () => void resume(options);
      return false;
    }
    blocked = false;
    needs.changed();
    if (options?.restart && wanted) startWithNetwork();
    return true;
  }

  async function open(): Promise<void> {
    hasOpened = true;
    await use.load();
    needs.changed();
    if (use.startsOnOpen() && !wanted) startForPerson();
  }

  function startForPerson(): void {
    if (blocked) return;
    wanted = true;
    hasRestarted = false;
    start();
  }

  return {
    state: () => ({
      available: true,
      blocked,
      wanted,
      startOnOpen: use.startsOnOpen(),
      today: use.today(),
      dailyLimit: DAILY_LIMIT_BYTES,
      ...shownOf(status),
      ...(via && (status.status === 'starting' || status.status === 'running') && { via }),
    }),
    pairing() {
      const { endpoint, pairing: id, local } = status;
      if (status.status !== 'running' || !endpoint || !id || !local || !owner) return undefined;
      return { v: 1, endpoint, id, secretKey: owner.pairingSecret, participant: owner.participant, local };
    },
    setContext(value) {
      context = sanitiseRelayContext(value) ?? context;
      if (context.participant && !hasOpened) void open();
    },
    start: startForPerson,
    stop(options) {
      if (options?.block) {
        blocked = true;
        resumesAtExit = undefined;
      } else {
        forgetWish();
      }
      return halt();
    },
    resume,
    reopen() {
      if (wanted && !blocked && !run && !isStarting()) startWithNetwork();
    },
    async setStartOnOpen(on) {
      const isKept = await use.setStartOnOpen(on);
      needs.changed();
      return isKept;
    },
    async removeKeys() {
      if (blocked || isStarting() || !hasFailedWith('ERR_IDENTITY')) return false;
      const before = spell;
      await identity.remove();
      if (spell !== before) return false;
      show({ status: 'off' });
      return true;
    },
  };
}
