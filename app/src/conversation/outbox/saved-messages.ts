import { isRecord } from '../../../../lib/check.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import { type NostrEvent, readEvent } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { PersonStore } from '../../records/stores.ts';

/** An unsent message as it outlives the program. */
export type SavedMessage = {
  readonly id: string;
  readonly channel: string;
  readonly text: string;
  readonly files: readonly string[];
  readonly event: NostrEvent;
  readonly state: SavedState;
  readonly editable?: true;
  /** Until then another window may still undo it. */
  readonly holdUntil?: number;
};

const SAVED_STATES = ['waiting', 'moved', 'refused', 'unknown'] as const;
type SavedState = (typeof SAVED_STATES)[number];

/** The unsent messages that one room keeps on this device. Every window of the program writes to the same record. */
export type SavedMessages = {
  /** From now on this window answers for these messages too. */
  read(most: number): Promise<readonly SavedMessage[]>;
  /**
   * Writes what this window changed since it last read or wrote, and leaves the rest as it is. Gives the ids that another
   * window settled meanwhile: it sent them, deleted them, or is sending one that was taken back here.
   */
  write(own: () => readonly SavedMessage[]): Promise<ReadonlySet<string>>;
};

/** The saved text of each message by its id. */
type Entries = Map<string, string>;

export function createSavedMessages(store: PersonStore, lock: Lock, roomId: string): SavedMessages {
  const key = `quendle.pending.${roomId}`;
  /** This window's messages as they were saved when it last looked. */
  const known: Entries = new Map();

  function load(): Entries {
    const text = store.get(key);
    const list = text === null ? [] : parseJson(text);
    if (!Array.isArray(list) || !list.every(hasId)) throw new Error('pending-message storage is unreadable');
    return new Map(list.map((entry) => [entry.id, JSON.stringify(entry)]));
  }

  return {
    read: (most) =>
      lock(key, async () => {
        const found: SavedMessage[] = [];
        for (const [id, text] of load()) {
          // What this version cannot read stays where it is, for the version that wrote it.
          const message = readSavedMessage(parseJson(text));
          if (!message || found.length === most) continue;
          known.set(id, text);
          found.push(message);
        }
        return found;
      }),

    write: (own) =>
      lock(key, async () => {
        const saved = load();
        const ours: Entries = new Map(own().map((message) => [message.id, JSON.stringify(message)]));
        const settled = new Set<string>();

        for (const id of new Set([...known.keys(), ...ours.keys()])) {
          const [mine, before, now] = [ours.get(id), known.get(id), saved.get(id)];
          if (before !== undefined && now === undefined) settled.add(id);
          else if (mine === before) continue;
          else if (mine !== undefined) saved.set(id, mine);
          else if (now === before) saved.delete(id);
          else settled.add(id);
        }

        if (saved.size > 0) store.set(key, `[${[...saved.values()].join()}]`);
        else store.remove(key);
        known.clear();
        for (const id of ours.keys()) {
          const text = saved.get(id);
          if (text !== undefined) known.set(id, text);
        }
        return settled;
      }),
  };
}

const hasId = (entry: unknown): entry is { readonly id: string } => isRecord(entry) && typeof entry.id === 'string';

function readSavedMessage(value: unknown): SavedMessage | null {
  if (!isRecord(value)) return null;
  const { id, channel, text, files, state, editable, holdUntil } = value;
  const event = readEvent(value.event);
  if (typeof id !== 'string' || typeof channel !== 'string' || typeof text !== 'string' || !event) return null;
  if (!Array.isArray(files) || !files.every((name) => typeof name === 'string') || !isSavedState(state)) return null;
  return {
    ...{ id, channel, text, files, event, state },
    ...(editable === true && { editable }),
    ...(typeof holdUntil === 'number' && { holdUntil }),
  };
}

const isSavedState = (value: unknown): value is SavedState => SAVED_STATES.some((state) => state === value);
