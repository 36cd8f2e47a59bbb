import { wipe } from '../../crypto/bytes.ts';
import {
  type ConfirmedState,
  type PersonaCoordinator,
  PersonaStorageError,
  type PersonaTransaction,
  type PersonaView,
  type SessionMarks,
  type StoredSession,
  type Unconfirmed,
} from '../custody/types.ts';
import type { MlsSession, NewSession, Step } from '../engine/types.ts';
import { shortenHistories } from './room-list.ts';
import { noteNewSession } from './session-history.ts';

/** The person to whom the sessions belong, as long as `current` holds. */
export type TableOwner = { readonly persona: string; current(): boolean };

/** "unknown": this person has no such session here. */
export type TableResult<T> =
  { readonly state: 'active'; readonly value: T } | { readonly state: 'unknown' } | Unconfirmed;

/** One step of a session, and what is stored with it. Both may run again when there was no room for what they gave. */
export type SessionStep<S extends Step> = {
  take(session: MlsSession, turn: PersonaTransaction): Promise<S>;
  keep(session: MlsSession, turn: PersonaTransaction, step: S): Promise<void>;
};

/**
 * The only way to a person's groups. Each call opens a session from the state that the witness has confirmed, takes at most one step with
 * it, and stores the new state together with all that follows from the step. The step counts, and its caller gets what is to go out, only
 * once the witness has confirmed that. So no state is ever used a second time, in any window.
 */
export interface MlsSessionTable {
  read<T>(
    owner: TableOwner,
    id: string,
    look: (session: MlsSession, view: PersonaView) => Promise<T>,
  ): Promise<TableResult<T>>;
  step<S extends Step>(owner: TableOwner, id: string, step: SessionStep<S>): Promise<TableResult<S>>;
  /** Stores a new session. */
  adopt(owner: TableOwner, made: NewSession, keep: SessionStep<Step>['keep']): Promise<TableResult<Step>>;
}

type TableNeeds = {
  readonly coordinator: PersonaCoordinator;
  readonly open: (id: string, stored: StoredSession, view: PersonaView) => Promise<MlsSession>;
};

/** The witness is asked only when this window has not heard of it since the last change: rounds look again and again. */
export async function readWitnessed<T>(
  coordinator: PersonaCoordinator,
  { persona, current }: TableOwner,
  work: (view: PersonaView) => Promise<T>,
): Promise<ConfirmedState<T>> {
  const known = await coordinator.readConfirmed(persona, work, current);
  const mustAsk = known.state === 'pending' && known.reason === 'witness-unavailable';
  return mustAsk ? coordinator.transact(persona, work, current) : known;
}

export function createMlsSessionTable({ coordinator, open }: TableNeeds): MlsSessionTable {
  /** Null when there is no such session. The caller frees the one that it gets. */
  async function openStored(id: string, view: PersonaView): Promise<MlsSession | null> {
    const stored = await view.readSession(id);
    if (!stored) return null;
    const session = await open(id, stored, view);
    if (session.id === id && session.generation === stored.generation) return session;
    session.free();
    throw new Error('MLS session does not match witnessed generation');
  }

  async function takeStep<S extends Step>(
    session: MlsSession,
    before: bigint,
    turn: PersonaTransaction,
    { take, keep }: SessionStep<S>,
  ): Promise<S> {
    const { id } = session;
    const step = await take(session, turn);
    const { snapshot } = step;
    try {
      if (snapshot) {
        const isNext =
          snapshot.session === id && snapshot.generation === session.generation && snapshot.generation > before;
        if (!isNext) throw new Error('MLS step has no matching next snapshot');
        await turn.putSession(id, snapshot.generation, snapshot.plaintext);
      } else if (session.generation !== before) {
        throw new Error('MLS session changed without a snapshot');
      }
      await keep(session, turn, step);
      return step;
    } finally {
      wipe(snapshot?.plaintext);
    }
  }

  /** Where there is no room, the longest histories give way. */
  async function transact<T>(
    { persona, current }: TableOwner,
    work: (turn: PersonaTransaction) => Promise<T>,
    activated: (marks: SessionMarks) => void = () => {},
  ): Promise<ConfirmedState<T>> {
    let isMore = true;
    for (let times = 0; ; times = 2 * times + 1) {
      const shortenAndWork = async (turn: PersonaTransaction) => {
        isMore = await shortenHistories(turn, times);
        return work(turn);
      };
      try {
        return await coordinator.transact(persona, shortenAndWork, current, activated);
      } catch (error) {
        const isFull = error instanceof PersonaStorageError && error.code === 'full';
        if (!isFull || !isMore) throw error;
      }
    }
  }

  function acknowledge(session: MlsSession, marks: SessionMarks): void {
    if (marks.get(session.id) !== session.generation) throw new Error('MLS generation was not witnessed');
    session.commitAck(session.generation);
  }

  return {
    async read(owner, id, look) {
      const result = await readWitnessed(coordinator, owner, async (view) => {
        const session = await openStored(id, view);
        if (!session) return null;
        try {
          return { found: await look(session, view) };
        } finally {
          session.free();
        }
      });
      if (result.state !== 'active') return result;
      return result.value ? { state: 'active', value: result.value.found } : { state: 'unknown' };
    },

    async step(owner, id, step) {
      const opened: MlsSession[] = [];
      try {
        const result = await transact(
          owner,
          async (turn) => {
            const session = await openStored(id, turn);
            if (!session) return null;
            opened.push(session);
            return takeStep(session, session.generation, turn, step);
          },
          (marks) => {
            const session = opened.at(-1);
            if (session) acknowledge(session, marks);
          },
        );
        if (result.state !== 'active') return result;
        return result.value ? { state: 'active', value: result.value } : { state: 'unknown' };
      } finally {
        for (const session of opened) session.free();
      }
    },

    async adopt(owner, { session, step }, keep) {
      const { snapshot } = step;
      if (session.generation !== 1n || session.ackedGeneration !== 0n) {
        throw new Error('MLS adoption requires a fresh unacknowledged session');
      }
      // the step may have to be stored more than once
      const take = async () => ({
        ...step,
        snapshot: snapshot && { ...snapshot, plaintext: snapshot.plaintext.slice() },
      });
      try {
        const result = await transact(
          owner,
          async (turn) => {
            await noteNewSession(turn, session.id);
            return takeStep(session, 0n, turn, { take, keep });
          },
          (marks) => acknowledge(session, marks),
        );
        return result.state === 'active' ? { state: 'active', value: result.value } : result;
      } finally {
        wipe(snapshot?.plaintext);
        session.free();
      }
    },
  };
}
