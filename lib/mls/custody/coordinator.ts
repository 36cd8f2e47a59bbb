/*
 * Runs work on a persona inside the store's turn for it and reports the outcome as a state. A
 * transaction reconciles with the witness, works on a copy, commits the copy if its set changed,
 * and leaves a confirmation bound to the stored revision. Later reads rely on that confirmation
 * alone and open no witness channel, so a transaction has to succeed first. The methods share the
 * map of confirmations and the set of personas with an effect under way. An `Ended` error becomes
 * the returned state; other errors reach the caller.
 */
import { isHexKey } from '../../check.ts';
import type { QmlsEngine } from '../engine/types.ts';
import type { PersonaHandle, StoredPersona } from './persona-handle.ts';
import type { PersonaStore } from './persona-store.ts';
import { isSameSet, openWorkingCopy } from './persona-transaction.ts';
import {
  type ConfirmedState,
  type PersonaCoordinator,
  PersonaStorageError,
  type PersonaView,
  type SessionMarks,
  type WitnessChannels,
} from './types.ts';
import {
  codeOf,
  DAMAGE,
  Ended,
  fencePersona,
  guardPersona,
  type KnownObjects,
  openWitnessedCoordinator,
  pending,
  type WitnessedCoordinator,
} from './witnessed-coordinator.ts';

type PersonaCoordinatorNeeds = {
  readonly store: PersonaStore;
  readonly channels: WitnessChannels;
  readonly engine: () => Promise<QmlsEngine>;
};

/** What a turn of this window has confirmed. `revision` is null until it ends. */
type Confirmation = { revision: string | null; readonly current: () => boolean };

const NO_MARKS: SessionMarks = new Map();

export function createPersonaCoordinator({ store, channels, engine }: PersonaCoordinatorNeeds): PersonaCoordinator {
  // Made once and handed to each opening, so it outlives a single turn. Weak collections do not
  // keep their objects alive.
  const known: KnownObjects = { hashes: new WeakMap(), opened: new WeakSet() };
  const confirmations = new Map<string, Confirmation>();
  const inEffect = new Set<string>();

  const mustBeCurrent = (current: () => boolean): void => {
    // Asked again after waits, because the caller's interest can end during any of them.
    if (!current()) throw pending('stale');
  };

  // An effect runs while the persona is still held, so an entry made from within it would wait for
  // a turn that cannot come until the effect itself ends.
  function refuseReentry(persona: string): void {
    if (inEffect.has(persona)) throw new Error('Recursive persona entry during a confirmed effect is forbidden.');
  }

  /** The persona is this window's alone meanwhile. */
  async function enter<T>(
    persona: string,
    current: () => boolean,
    work: (handle: PersonaHandle) => Promise<{ readonly value: T; readonly marks?: SessionMarks }>,
  ): Promise<ConfirmedState<T>> {
    // `current` is asked before queueing, on getting the turn and after the work. The last check
    // can report `stale` although a commit went through; nothing is rolled back here.
    try {
      mustBeCurrent(current);
      const { value, marks = NO_MARKS } = await store.withPersona(persona, async (handle) => {
        mustBeCurrent(current);
        return work(handle);
      });
      mustBeCurrent(current);
      return { state: 'active', value, marks };
    } catch (error) {
      if (error instanceof Ended) return error.state;
      throw error;
    }
  }

  const open = async (handle: PersonaHandle, stored: StoredPersona, current: () => boolean) =>
    openWitnessedCoordinator({ engine: await engine(), handle, stored, channels, current, known });

  /** Runs the work once the witness has confirmed what is stored. */
  async function withWitness<T>(
    handle: PersonaHandle,
    current: () => boolean,
    work: (witnessed: WitnessedCoordinator) => Promise<T>,
  ): Promise<T> {
    const stored = await guardPersona(handle, DAMAGE, () => handle.read({ mayLackInnerKey: true }));
    if (!stored) throw pending('not-enrolled');
    // The coordinator is first written at genesis, so null is ordinary before that and merely
    // pending. Under a fenced marker it counts as `invalid`.
    if (stored.record.coordinator === null) {
      throw stored.marker.state === 'fenced' ? await fencePersona(handle, 'invalid') : pending('not-enrolled');
    }
    const witnessed = await open(handle, stored, current).catch(async (error: unknown) => {
      // Fences for this one code. Other failures to open, such as an engine that does not load,
      // pass through and leave the stored state as it is.
      throw codeOf(error) === 'CoordinatorMalformed' ? await fencePersona(handle, 'invalid-coordinator') : error;
    });
    try {
      // Must come before the work, which would otherwise build on a state the witness has not
      // confirmed. The channel is closed even when this fails.
      await witnessed.reconcile();
      mustBeCurrent(current);
      return await work(witnessed);
    } finally {
      await witnessed.close();
    }
  }

  /** What is read is wiped when this ends. */
  async function look<T>(
    handle: PersonaHandle,
    { record }: StoredPersona,
    work: (view: PersonaView) => Promise<T>,
  ): Promise<T> {
    const copy = openWorkingCopy(handle, record.installation, record.active);
    const { installation, readVault, readSession } = copy.turn;
    try {
      const value = await work({ installation, readVault, readSession });
      // The resulting candidate is dropped, so a look commits nothing. It is still awaited, so a
      // failure here withholds the value.
      await copy.finish();
      return value;
    } finally {
      await copy.dispose();
    }
  }

  const transact: PersonaCoordinator['transact'] = async (persona, work, current, activated) => {
    refuseReentry(persona);
    const confirmation: Confirmation = { revision: null, current };
    // Replaces an older confirmation before the turn is even reached. A read that gets its turn
    // first finds a null revision and is turned away.
    confirmations.set(persona, confirmation);

    const result = await enter(persona, current, (handle) =>
      withWitness(handle, current, async (witnessed) => {
        // Asked from the coordinator, not taken from the earlier read, because reconciling came in
        // between.
        const { record } = witnessed.stored();
        const copy = openWorkingCopy(handle, record.installation, record.active);
        try {
          return await witnessed.guard(['seal-lost', 'missing-record'], async () => {
            const value = await work(copy.turn);
            const candidate = await copy.finish();
            mustBeCurrent(current);
            // Work that leaves the set as it was causes no commit, yet its revision is confirmed
            // below all the same.
            if (!isSameSet(candidate, record.active)) await witnessed.commit(candidate);
            mustBeCurrent(current);
            const marks = witnessed.marks();
            // Called after the commit and before the revision is recorded. A promise returned here
            // throws, the revision stays null, and `readConfirmed` cannot build on this turn.
            const waits: unknown = activated?.(marks);
            if (waits !== undefined) throw new Error('Asynchronous persona activation is forbidden');
            confirmation.revision = witnessed.stored().revision;
            return { value, marks };
          });
        } finally {
          await copy.dispose();
        }
      }),
    );
    if (result.state !== 'active') forget(persona, confirmation);
    return result;
  };

  function forget(persona: string, confirmation: Confirmation): void {
    // Compared by identity: if a second transaction has put its own confirmation in place, the
    // failure of the first must not remove it.
    if (confirmations.get(persona) === confirmation) confirmations.delete(persona);
  }

  return {
    transact,

    // Empty work still goes through reconciling, so asking for the status also renews the
    // confirmation.
    status: (persona, current = () => true) => transact(persona, async () => {}, current),

    async readConfirmed(persona, work, current) {
      refuseReentry(persona);
      return enter(persona, current, async (handle) => {
        const confirmation = confirmations.get(persona);
        // Two ways to lose it: the confirming caller's `current` ends, or the entry is removed or
        // replaced, as `invalidate` does.
        const holds = () => confirmation?.current() === true && confirmations.get(persona) === confirmation;
        // Thrown outside the `try` below, so the entry of a transaction still waiting for its turn
        // is not forgotten.
        if (!confirmation?.revision || !holds()) throw pending('witness-unavailable');
        try {
          const stored = await handle.read();
          // Another window may have written since. A differing revision, a fence or a staged
          // change each void the confirmation.
          const isConfirmed =
            stored?.revision === confirmation.revision && stored.marker.state !== 'fenced' && !stored.record.staged;
          if (!isConfirmed || !holds()) throw pending('witness-unavailable');
          const value = await guardPersona(handle, [], () => look(handle, stored, work));
          if (!holds()) throw pending('witness-unavailable');
          return { value };
        } catch (error) {
          // A failure of the caller's own work lands here too, so the next read needs a new
          // transaction.
          forget(persona, confirmation);
          throw error;
        }
      });
    },

    async withConfirmedEffect(persona, work, effect, current) {
      refuseReentry(persona);
      // Reconciling may move the stored state on, so reads need a fresh transaction after this.
      confirmations.delete(persona);
      return enter(persona, current, async (handle) => {
        const found = await withWitness(handle, current, (witnessed) =>
          // what was read is wiped before the effect
          witnessed.guard(DAMAGE, () =>
            look(handle, witnessed.stored(), async (view) => structuredClone(await work(view))),
          ),
        );
        mustBeCurrent(current);
        // Set only now, since the reading before it is no effect. The persona stays held until the
        // effect settles.
        inEffect.add(persona);
        try {
          return { value: await effect(found) };
        } finally {
          inEffect.delete(persona);
        }
      });
    },

    async clear(persona, current, installation) {
      refuseReentry(persona);
      confirmations.delete(persona);
      return enter(persona, current, async (handle) => {
        const marker = await handle.marker();
        // A given installation must match the marker, so a missing marker is a conflict as well.
        if (installation !== undefined && marker?.installation !== installation) {
          throw new PersonaStorageError('conflict');
        }
        const stored = await readOrErase(handle, current);
        mustBeCurrent(current);
        if (!stored) throw pending('not-enrolled');
        // Before genesis there is no subject for a witness to retire, hence the null.
        if (stored.record.coordinator === null) {
          await handle.fence('cleared');
          await handle.supersede(stored.revision, null);
          throw pending('not-enrolled');
        }
        const witnessed = await open(handle, stored, current);
        try {
          return await witnessed.clear();
        } finally {
          await witnessed.close();
        }
      });
    },

    async keeperConfirmsRetired(persona, subject, current) {
      refuseReentry(persona);
      if (!isHexKey(subject)) return false;
      const result = await enter(persona, current, async (handle) => {
        const marker = await handle.marker();
        // Asking again after success gives true once more, as the subject is then among the
        // retired.
        if (marker?.state === 'superseded') return { value: marker.retired.some((each) => each.subject === subject) };
        if (marker?.state !== 'fenced' || marker.subject !== subject) return { value: false };
        const stored = await handle.read({ mayLackInnerKey: true }).catch((error: unknown) => {
          // A lost record must not block retirement: the marker alone has already matched the
          // subject.
          if (isLost(error)) return null;
          throw error;
        });
        if (stored?.record.coordinator) {
          const witnessed = await open(handle, stored, current);
          if (witnessed.retiring()) return { value: false };
        }
        mustBeCurrent(current);
        await handle.supersede(await handle.revision(), subject);
        return { value: true };
      });
      return result.state === 'active' && result.value;
    },

    invalidate(persona) {
      // A transaction under way is not stopped, but its confirmation is no longer in the map, so
      // no read finds it.
      if (persona === undefined) confirmations.clear();
      else confirmations.delete(persona);
    },
  };
}

const isLost = (error: unknown): boolean =>
  error instanceof PersonaStorageError && (error.code === 'seal-lost' || error.code === 'missing-record');

/** What cannot be read any more goes. What only looks wrong stays as it is. */
async function readOrErase(handle: PersonaHandle, current: () => boolean): Promise<StoredPersona | null> {
  try {
    return await handle.read({ mayLackInnerKey: true });
  } catch (error) {
    const isDamaged = error instanceof PersonaStorageError && DAMAGE.includes(error.code);
    if (!isDamaged) throw error;
    // Asked before fencing, so a caller who has gone changes nothing.
    if (!current()) throw pending('stale');
    const ended = await fencePersona(handle, error.code);
    if (error.code === 'invalid') throw ended;
    const [revision, marker] = [await handle.revision(), await handle.marker()];
    if (marker?.subject) {
      await handle.erase(revision);
      throw ended;
    }
    // no witness knows the subject, so it cannot be retired
    await handle.supersede(revision, null);
    throw pending('not-enrolled');
  }
}
