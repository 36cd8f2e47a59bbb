import { isSameBytes, wipe } from '../../crypto/bytes.ts';
import type { ObjectName, PersonaHandle } from './persona-handle.ts';
import { LAST_GENERATION, type SealedObject, type SealedObjectSet } from './persona-record.ts';
import { PersonaStorageError, type PersonaTransaction, type StoredSession } from './types.ts';

/** A working copy of a persona's objects. */
export type WorkingCopy = {
  readonly turn: PersonaTransaction;
  /** Waits for all that was asked for, and gives what became of the objects. Afterwards nothing more can be asked for. */
  finish(): Promise<SealedObjectSet>;
  /** Wipes everything that was read. May be called without `finish`. */
  dispose(): Promise<void>;
};

export function openWorkingCopy(handle: PersonaHandle, installation: string, active: SealedObjectSet): WorkingCopy {
  let { vault, sessions } = active;
  const handedOut: Uint8Array[] = [];
  let isOpen = true;
  /** The last change. Changes run one after the other, in the order in which they were asked for, and none runs after a failure. */
  let last: Promise<unknown> = Promise.resolve();

  function inOrder<T>(work: () => Promise<T> | T): Promise<T> {
    if (!isOpen) return Promise.reject(new PersonaStorageError('closed'));
    const done = last.then(work);
    last = done;
    done.catch(() => {}); // the caller that ends the turn gets the failure
    return done;
  }

  async function open(name: ObjectName & SealedObject): Promise<Uint8Array> {
    const { sealed, ...place } = name;
    const plain = await handle.openObject(installation, place, sealed);
    handedOut.push(plain);
    return plain;
  }

  /** What is given belongs to the caller, who may wipe or reuse it at once. */
  function withCopy(bytes: Uint8Array, work: (copy: Uint8Array) => Promise<void>): Promise<void> {
    const copy = bytes.slice();
    return inOrder(() => work(copy)).finally(() => wipe(copy));
  }

  const turn: PersonaTransaction = {
    installation,

    readVault: (id) =>
      inOrder(async () => {
        const kept = vault.find((each) => each.id === id);
        return kept ? open(kept) : null;
      }),

    putVault: (id, plain) =>
      withCopy(plain, async (copy) => {
        const kept = vault.find((each) => each.id === id);
        if (kept && isSameBytes(await open(kept), copy)) return;
        const sealed = await handle.sealObject(installation, { id }, copy);
        vault = [...without(vault, id), { id, sealed }];
      }),

    readSession: (id) =>
      inOrder(async (): Promise<StoredSession | null> => {
        const kept = sessions.find((each) => each.id === id);
        return kept ? { generation: BigInt(kept.generation), snapshot: await open(kept) } : null;
      }),

    putSession: (id, generation, snapshot) =>
      withCopy(snapshot, async (copy) => {
        const kept = sessions.find((each) => each.id === id);
        const isNext = generation > BigInt(kept?.generation ?? 0) && generation <= LAST_GENERATION;
        if (!isNext) throw new PersonaStorageError('invalid');
        const name = { id, generation: String(generation) };
        const sealed = await handle.sealObject(installation, name, copy);
        sessions = [...without(sessions, id), { ...name, sealed }];
      }),

    dropVault: (id) =>
      inOrder(() => {
        vault = without(vault, id);
      }),

    dropSession: (id) =>
      inOrder(() => {
        sessions = without(sessions, id);
      }),
  };

  return {
    turn,
    async finish() {
      isOpen = false;
      await last;
      return { vault, sessions };
    },
    async dispose() {
      isOpen = false;
      await last.catch(() => {}); // the caller has heard of it, or did not ask
      for (const plain of handedOut) wipe(plain);
    },
  };
}

/** Whether nothing would change. The order does not matter. */
export const isSameSet = (one: SealedObjectSet, other: SealedObjectSet): boolean =>
  areSame(one.vault, other.vault) && areSame(one.sessions, other.sessions);

/** An object that was sealed again has another text, and one that was not is the very same. */
const areSame = (one: readonly SealedObject[], other: readonly SealedObject[]): boolean =>
  one.length === other.length && one.every((each) => other.includes(each));

const without = <T extends SealedObject>(objects: readonly T[], id: string): readonly T[] =>
  objects.filter((each) => each.id !== id);
