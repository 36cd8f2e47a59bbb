/*
 * Starts, watches and halts the node that relays calls, and keeps the one `HostState` that callers
 * see. A start goes through `prepare`, which checks account, daily use, keys, program and network
 * in turn before it hands the node its options; what the node then reports comes back through
 * `followRun` and `noteExit`. Starts and halts share `spell`, and work that has waited compares it
 * to learn whether a later start or halt overtook it. A context with a participant has to be set
 * first, since a start without one fails.
 */
import type { RelayContext } from '../../../lib/desktop-bridge.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { type Clock, every, pause } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { logFailure } from '../log-failure.ts';
import { pickControlRelays } from './control-relays.ts';
import { DAILY_LIMIT_BYTES, type DailyUse } from './daily-use.ts';
import {
  afterExit,
  afterRun,
  type HostState,
  hasFailedWith,
  isUp,
  OFF,
  pairingOf,
  restartsIn,
  turnedOn,
  whileHalting,
  withFailure,
} from './host-state.ts';
import type { RelayIdentity, RelayIdentityStore } from './identity.ts';
import type { NetworkKind } from './network-kind.ts';
import type { NodeProgram } from './node-program.ts';
import { createNodeSlot } from './node-slot.ts';
import { sanitiseRelayContext } from './relay-context.ts';
import { RelayError, withCode } from './relay-error.ts';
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

const LOOK_AT_NETWORK_MS = 15_000;
/** A computer that wakes may have no network for a while. */
const NETWORK_WITHIN_MS = 120_000;
const TRY_NETWORK_MS = 5000;

/**
 * Runs the call relay of this computer, or keeps it off. `host-state.ts` has the rules for that, and this function carries them
 * out.
 */
export function createRelayHost(needs: RelayHostNeeds): RelayHosting {
  const { identity, use, program, clock } = needs;
  const node = createNodeSlot({ startRun: needs.startRun, clock, changed: followRun, exited: noteExit });
  let state = OFF;
  let context: RelayContext = { relays: [], handPaired: false };
  let hasOpened = false;

  /** Each start and each halt begins a new spell. Work of an earlier spell that still waited to start the relay ends with that. */
  let spell = createLife();
  let isStarting = false;
  /** Lifts the program's hold once a node has ended that did not do so in time. */
  let resumesAtExit: (() => void) | undefined;

  let stopWatching: (() => void) | undefined;
  /** This computer's address in the network for which the relay was last started. */
  let address: string | undefined;

  // Compares `run` by identity: a change of `blocked` or `wanted` alone keeps the same `run`
  // object and so plans no second restart. The restart timer belongs to the current spell and ends
  // with it.
  function become(next: HostState): void {
    const hasNews = next.run !== state.run;
    state = next;
    needs.changed();
    const wait = hasNews ? restartsIn(state, clock.nowMs()) : null;
    if (wait !== null) spell.onClose(clock.later(start, wait));
    if (state.wanted) {
      stopWatching ??= every(clock, LOOK_AT_NETWORK_MS, () => void followNetwork());
    } else {
      stopWatching?.();
      stopWatching = undefined;
    }
  }

  const fail = (error: unknown) => become(withFailure(state, withCode(error)));

  // Clears `isStarting` itself, because the start that is cut off here no longer may: its
  // `finally` finds another spell.
  function newSpell() {
    void spell.close();
    spell = createLife();
    isStarting = false;
    return spell;
  }

  function start(): void {
    if (state.blocked || node.isTaken || isStarting) return;
    const started = newSpell();
    isStarting = true;
    void runAttempt(started, prepare)
      .catch(fail)
      .finally(() => {
        // A start that was overtaken must not clear the flag of the newer one.
        if (spell === started) isStarting = false;
      });
  }

  // The cheap refusals come before the status `starting`, so a missing account or a used-up day
  // never shows as a start. Each wait goes through `step`, which ties it to the spell of this
  // attempt.
  async function prepare(attempt: Attempt): Promise<void> {
    const { step } = attempt;
    const { participant, relays, handPaired } = context;
    if (!participant) throw new RelayError('ERR_NO_ACCOUNT');
    if (handPaired) throw new RelayError('ERR_HAND_PAIRED');
    await step(use.load());
    if (use.isUsedUp()) throw new RelayError('ERR_DAILY_LIMIT');
    become({ ...state, run: { status: 'starting' } });

    const owner = await keysOf(identity, participant, relays, attempt);
    const executable = await step(pathOf(program));
    address = undefined; // when there is no network now, the next one counts as new
    const bind = await step(needs.localAddress());
    address = bind;
    const network = await step(needs.classify(bind));
    // `address` is already set here, so the network watcher tries again only once the address
    // differs.
    if (network.kind === 'vpn') {
      become({ ...state, run: { status: 'cannot-host', reason: 'vpn' } });
      return;
    }
    // A node that was released may still be running; the new one waits for its end, and a failure
    // to end fails this start.
    if (node.leaving) await step(node.leaving.stop());

    const { turnSecret, pairingPublicKey, controlRelays, listenPort } = owner;
    // A forwarding VPN is the one kind that gives a gateway, and `via` below follows from it.
    const gateway = network.kind === 'vpn-forwarding' ? network.gateway : undefined;
    const { stateFile } = identity;
    node.start(executable, { turnSecret, pairingPublicKey, stateFile, controlRelays, bind, listenPort, gateway });
    state = { ...state, owner, via: gateway ? 'vpn' : undefined };
    use.beginRun();
  }

  // Counts the bytes before it looks at the limit, so the report that reaches the limit also ends
  // the run. A run that is no longer up gives its slot back before `become` may plan a restart.
  function followRun(run: RelayRunState): void {
    if (run.counts) use.count(run.counts.bytesRelayed);
    if (isUp(run)) {
      become({ ...state, run });
      if (use.isUsedUp()) void endForToday();
    } else {
      node.release();
      become(afterRun(state, run));
    }
  }

  // `afterExit` returns the same object when the exit changes nothing, and then nobody is told. A
  // waiting `resume` goes last, so that it sees the state after the exit.
  function noteExit(): void {
    const next = afterExit(state);
    if (next !== state) become(next);
    resumesAtExit?.();
  }

  async function endForToday(): Promise<void> {
    if (await haltUndisturbed()) fail(new RelayError('ERR_DAILY_LIMIT'));
  }

  /** False when the node did not end in time. `next`: what else changes with the halt. */
  async function halt(next = state): Promise<boolean> {
    // The new spell comes first: it cuts off a start that is still preparing, which could
    // otherwise start a node after this halt.
    const halted = newSpell();
    const hadRun = node.isTaken;
    node.release();
    become(whileHalting(next, hadRun));
    if (!node.leaving) return true;
    try {
      await node.leaving.stop();
    } catch (error) {
      // After a newer start or halt the state is theirs, so the failure is not written over it;
      // the caller still gets false.
      if (spell === halted) fail(error);
      return false;
    }
    await use.save();
    return true;
  }

  /** True when the relay has stopped and was not started or halted again meanwhile. */
  async function haltUndisturbed(): Promise<boolean> {
    const stopped = halt();
    // `halt` runs up to its first `await` before it returns, so `spell` is already the one that
    // this halt began.
    const halted = spell;
    return (await stopped) && spell === halted;
  }

  async function followNetwork(): Promise<void> {
    const found = await needs.localAddress().catch(() => undefined);
    // a change during a start is found again after it
    if (found === address || !state.wanted || state.blocked || isStarting) return;
    address = found;
    if (node.isTaken && !(await haltUndisturbed())) return;
    if (found) start();
  }

  // Waits in the current spell, so a halt meanwhile ends the waiting. `start` then replaces that
  // spell with its own.
  function startWithNetwork(): void {
    runAttempt(spell, async (attempt) => {
      await waitForNetwork(needs, attempt);
      start();
    }).catch(fail);
  }

  // Halts first, even when nothing runs, and lifts `blocked` only once no node is left. If the
  // node stays, the same call is repeated from `noteExit`; if another start or halt came between,
  // that one decides and this returns false.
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
    become({ ...state, blocked: false });
    if (options?.restart && state.wanted) startWithNetwork();
    return true;
  }

  async function open(): Promise<void> {
    // Set before the wait, so that a second context during the load does not open again.
    hasOpened = true;
    await use.load();
    needs.changed();
    if (use.startsOnOpen() && !state.wanted) startForPerson();
  }

  function startForPerson(): void {
    // A request during a hold is dropped, not remembered: `wanted` stays as it was.
    if (state.blocked) return;
    state = turnedOn(state); // the page hears of it when the relay starts or fails to
    start();
  }

  return {
    state: () => ({
      available: true,
      blocked: state.blocked,
      wanted: state.wanted,
      startOnOpen: use.startsOnOpen(),
      today: use.today(),
      dailyLimit: DAILY_LIMIT_BYTES,
      ...shownOf(state.run),
      ...(state.via && isUp(state.run) && { via: state.via }),
    }),
    pairing: () => pairingOf(state),
    // A value that cannot be used leaves the earlier context in place. A new context does not
    // touch a running node; the next `prepare` reads it.
    setContext(value) {
      context = sanitiseRelayContext(value) ?? context;
      if (context.participant && !hasOpened) void open();
    },
    start: startForPerson,
    stop(options) {
      // An earlier `resume` that still waits for the node's exit must not lift this new hold.
      if (options?.block) resumesAtExit = undefined;
      return halt(options?.block ? { ...state, blocked: true } : { ...state, wanted: false });
    },
    resume,
    reopen() {
      if (state.wanted && !state.blocked && !node.isTaken && !isStarting) startWithNetwork();
    },
    async setStartOnOpen(on) {
      const isKept = await use.setStartOnOpen(on);
      needs.changed();
      return isKept;
    },
    async removeKeys() {
      // Keys can be removed only after a failure with `ERR_IDENTITY`, so working keys are never
      // dropped here.
      if (state.blocked || isStarting || !hasFailedWith(state, 'ERR_IDENTITY')) return false;
      const before = spell;
      await identity.remove();
      if (spell !== before) return false;
      become({ ...state, run: OFF.run });
      return true;
    },
  };
}

/** The keys of the account's relay. The first time, this makes them. */
async function keysOf(
  identity: RelayIdentityStore,
  participant: string,
  relays: readonly string[],
  { step }: Attempt,
): Promise<RelayIdentity> {
  const saved = await step(identity.load());
  // Refuses before `create` is reached, so the keys of another account are not replaced. For saved
  // keys their own control relays count, even when the context now lists others.
  if (saved && saved.participant !== participant) throw new RelayError('ERR_OTHER_ACCOUNT');
  const controlRelays = saved?.controlRelays ?? pickControlRelays(relays);
  if (controlRelays.length === 0) throw new RelayError('ERR_NO_CONTROL_RELAYS');
  return saved ?? step(identity.create(participant, controlRelays));
}

async function pathOf(program: NodeProgram): Promise<string> {
  try {
    return await program.find();
  } catch (error) {
    // The cause goes to the log only; the state gets just the code.
    logFailure('Call relay program', error);
    throw new RelayError('ERR_HELPER');
  }
}

async function waitForNetwork(
  { clock, localAddress }: Pick<RelayHostNeeds, 'clock' | 'localAddress'>,
  { step }: Attempt,
): Promise<void> {
  // The limit is checked only after a failed look, so there is at least one. With instant lookups
  // they come at 0, 5, 10 and so on up to 120 seconds, and the 25th failure throws.
  const until = clock.steadyMs() + NETWORK_WITHIN_MS;
  const hasNetwork = () =>
    localAddress().then(
      () => true,
      () => false,
    );
  while (!(await step(hasNetwork))) {
    if (clock.steadyMs() >= until) throw new RelayError('ERR_NO_NETWORK');
    await step(pause(clock, TRY_NETWORK_MS));
  }
}
