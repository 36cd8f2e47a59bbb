import { fromHex, toHex, wipe } from '../../crypto/bytes.ts';
import type {
  Coordinator,
  CustodyObject,
  Decision,
  QmlsEngine,
  SessionMark,
  Staged,
  WitnessAnswer,
} from '../engine/types.ts';
import type { PersonaHandle, StoredPersona } from './persona-handle.ts';
import { NO_OBJECTS, type SealedObject, type SealedObjectSet, type SealedPersona } from './persona-record.ts';
import {
  InvalidVaultError,
  type Pending,
  type PersonaStorageCode,
  PersonaStorageError,
  type SessionMarks,
  type Unconfirmed,
  type WitnessChannels,
  type WitnessConnection,
} from './types.ts';

/** Ends a call, since the witness does not confirm what is stored. */
export class Ended extends Error {
  constructor(readonly state: Unconfirmed) {
    super(`This persona is ${state.state}: ${state.reason}`);
  }
}

/**
 * One call's way to the witness. Everything that does not end well ends the call with `Ended`.
 *
 * A change is stored as staged, then announced, and becomes active once the witness has confirmed it. So it may be cut off anywhere:
 * the next call reads from the witness which of both it knows.
 */
export interface WitnessedCoordinator {
  /** Brings what is stored here and what the witness knows into agreement. */
  reconcile(): Promise<void>;
  commit(candidate: SealedObjectSet): Promise<void>;
  /** Destroys the installation. Never returns. */
  clear(): Promise<never>;
  stored(): StoredPersona;
  marks(): SessionMarks;
  retiring(): boolean;
  /** Fences the persona for damage that comes up meanwhile. */
  guard<T>(codes: readonly PersonaStorageCode[], work: () => Promise<T>): Promise<T>;
  /** May be called twice. */
  close(): Promise<void>;
}

type WitnessedNeeds = {
  readonly engine: QmlsEngine;
  readonly handle: PersonaHandle;
  readonly stored: StoredPersona;
  readonly channels: WitnessChannels;
  readonly current: () => boolean;
  readonly known: KnownObjects;
};

/** Opening and hashing all objects takes seconds where there are many: it is done once for each, as long as the window lives. */
export type KnownObjects = {
  /** The hashes of objects, by their sealed bytes. */
  readonly hashes: WeakMap<Uint8Array, Uint8Array>;
  readonly opened: WeakSet<Uint8Array>;
};

/** What shows in a record that was read: it will never open again, or never was right. */
export const DAMAGE: readonly PersonaStorageCode[] = ['seal-lost', 'missing-record', 'invalid'];

const UNAVAILABLE: WitnessAnswer = { type: 'unavailable' };

export const pending = (reason: Pending['reason'], refused = false): Ended =>
  new Ended({ state: 'pending', reason, refused });

/** Gives how the call ends. */
export async function fencePersona(handle: PersonaHandle, reason: string, retiring = false): Promise<Ended> {
  const marker = await handle.fence(reason);
  return new Ended({ state: 'fenced', reason: marker.reason ?? reason, subject: marker.subject, retiring });
}

/** Fences the persona when the work finds its vault damaged, or fails with one of these codes. */
export async function guardPersona<T>(
  handle: PersonaHandle,
  codes: readonly PersonaStorageCode[],
  work: () => Promise<T>,
  retiring = () => false,
): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof InvalidVaultError) throw await fencePersona(handle, 'invalid-vault', retiring());
    if (error instanceof PersonaStorageError && codes.includes(error.code)) {
      throw await fencePersona(handle, error.code, retiring());
    }
    throw error;
  }
}

/** Throws what the engine throws for a state that it does not take. */
export function openWitnessedCoordinator(needs: WitnessedNeeds): WitnessedCoordinator {
  const { engine, handle, channels, current, known } = needs;
  let { stored } = needs;
  const { persona, installation } = stored.record;
  const coordinator = openEngine(engine, stored.record, known);
  let connecting: Promise<WitnessConnection | null> | null = null;

  const retiring = () => coordinator.retiring;

  async function fence(reason: string): Promise<never> {
    throw await fencePersona(handle, reason, coordinator.retiring);
  }

  /** After every answer. Mostly there is nothing new. */
  async function persist(next: Partial<Pick<SealedPersona, 'active' | 'staged' | 'cleared'>> = {}): Promise<void> {
    const { revision, record, marker } = stored;
    const after: SealedPersona = { ...record, ...next, coordinator: toHex(coordinator.state) };
    const isSame = (Object.keys(after) as (keyof SealedPersona)[]).every((name) => after[name] === record[name]);
    if (!isSame) stored = await handle.write(revision, after, marker);
  }

  async function connect(): Promise<WitnessConnection | null> {
    const { writerSeed, witnessRoute } = stored.record;
    const seed = fromHex(writerSeed);
    try {
      return await channels(persona, seed, witnessRoute, current);
    } finally {
      wipe(seed);
    }
  }

  async function ask(kind: 'read' | 'advance', request: Uint8Array): Promise<WitnessAnswer> {
    if (!current()) return UNAVAILABLE;
    try {
      connecting ??= connect();
      return (await (await connecting)?.[kind](request)) ?? UNAVAILABLE;
    } catch (error) {
      console.warn('Private groups: the witness could not be reached:', error);
      return UNAVAILABLE;
    }
  }

  async function stageIfNew(candidate: SealedObjectSet): Promise<Staged | null> {
    try {
      return coordinator.stage(listOf(engine, candidate, known));
    } catch (error) {
      if (codeOf(error) === 'Unchanged') return null;
      if (codeOf(error) === 'SequenceExhausted') return fence('sequence-exhausted');
      throw error;
    }
  }

  async function advance(request: Uint8Array): Promise<Decision> {
    const decision = coordinator.onAdvance(await ask('advance', request));
    await persist();
    return decision;
  }

  async function follow(decision: Decision, isSecond = false): Promise<void> {
    const { staged } = stored.record;
    switch (decision.type) {
      case 'active':
        if (staged) await fence('unexpected-stage');
        marks();
        return;
      case 'promote': {
        if (!staged) return fence('stage-corrupt');
        const promotion = coordinator.promote();
        await persist({ active: staged, staged: null });
        marksOf(promotion.promoted(), staged);
        return;
      }
      case 'resend':
        if (isSecond) break;
        return follow(await advance(coordinator.resend()), true);
      case 'fenced':
        return fence(decision.reason);
    }
    throw pending('witness-unavailable', coordinator.refused);
  }

  /** The keeper retires installations. Here it is only found out. */
  async function findRetired(): Promise<void> {
    const request = coordinator.retiringRead();
    if (!request) return;
    coordinator.onRetiringRead(await ask('read', request));
    await persist();
  }

  async function openAll({ vault, sessions }: SealedObjectSet): Promise<void> {
    for (const { sealed, ...name } of [...vault, ...sessions]) {
      if (known.opened.has(sealed)) continue;
      wipe(await handle.openObject(installation, name, sealed));
      known.opened.add(sealed);
    }
  }

  const marks = () => marksOf(coordinator.sessionMarks(), stored.record.active);

  const guard: WitnessedCoordinator['guard'] = (codes, work) => guardPersona(handle, codes, work, retiring);

  async function clear(): Promise<never> {
    const marker = await handle.fence('cleared');
    stored = { ...stored, marker };
    coordinator.installationReplaced();
    if (!coordinator.retiring) {
      await handle.erase(stored.revision);
      return fence('cleared');
    }
    await persist({ active: NO_OBJECTS, staged: null, cleared: true });
    return endCleared();
  }

  /** Its keys are gone. Once its witness has retired it, another one may take its place. */
  async function endCleared(): Promise<never> {
    await findRetired();
    if (coordinator.retiring) return fence('cleared');
    await handle.supersede(stored.revision, stored.marker.subject);
    throw pending('not-enrolled');
  }

  return {
    async reconcile() {
      const { record, marker } = stored;
      if (record.cleared) return endCleared();
      if (marker.reason === 'cleared') return clear(); // which was cut off
      if (marker.state === 'fenced' || coordinator.fenced) return fence(coordinator.fenced ?? 'invalid');
      await guard(DAMAGE, async () => {
        if (!(await handle.hasInnerKey())) throw new PersonaStorageError('seal-lost');
        await openAll(record.active);
        if (record.staged) await openAll(record.staged);
      });
      const decision = coordinator.onRead(await ask('read', coordinator.read()));
      await persist();
      await follow(decision);
    },

    async commit(candidate) {
      const stage = await stageIfNew(candidate);
      if (!stage) return;
      await persist({ staged: candidate });
      await follow(await advance(stage.staged()));
    },

    clear,
    stored: () => stored,
    marks,
    retiring,
    guard,

    async close() {
      const connection = await connecting?.catch(() => null);
      connecting = Promise.resolve(null);
      // what the call has done counts all the same
      await connection?.close().catch((error: unknown) => {
        console.warn('Private groups: the way to the witness did not end:', error);
      });
    },
  };
}

export const codeOf = (error: unknown): unknown => (error as { readonly code?: unknown } | null)?.code;

const openEngine = (
  engine: QmlsEngine,
  { coordinator, active, staged }: SealedPersona,
  known: KnownObjects,
): Coordinator =>
  engine.openCoordinator(
    fromHex(coordinator ?? ''),
    listOf(engine, active, known),
    staged && listOf(engine, staged, known),
  );

function listOf(
  engine: QmlsEngine,
  { vault, sessions }: SealedObjectSet,
  known: KnownObjects,
): readonly CustodyObject[] {
  const hashOf = ({ sealed }: SealedObject): Uint8Array => {
    const hash = known.hashes.get(sealed) ?? engine.coordinatorObjectHash(sealed);
    known.hashes.set(sealed, hash);
    return hash;
  };
  return [
    ...vault.map((each) => ({ type: 'vault' as const, record: fromHex(each.id), sealedHash: hashOf(each) })),
    ...sessions.map((each) => ({
      type: 'session' as const,
      session: fromHex(each.id),
      generation: BigInt(each.generation),
      snapshotHash: hashOf(each),
    })),
  ];
}

/** The witness must vouch for every session exactly as it is stored. */
function marksOf(told: readonly SessionMark[], { sessions }: SealedObjectSet): SessionMarks {
  const marks = new Map(told.map(({ session, generation }) => [toHex(session), generation]));
  const isWhole =
    told.length === sessions.length && sessions.every(({ id, generation }) => marks.get(id) === BigInt(generation));
  if (!isWhole) throw new PersonaStorageError('invalid');
  return marks;
}
