import { isHexKey, isRecord } from '../../../../lib/check.ts';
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
  readonly writer?: string;
  readonly state: SavedState;
  /** The person's own relay, where it was written for that alone. */
  readonly route?: string;
  readonly editable?: true;
  /** Its files wait for the room's own storage, in the window that sent it. */
  readonly storage?: true;
  /** Until this time another window may still undo it. Of a message that is `unknown`: when the last window began to send it. */
  readonly holdUntil?: number;
};

const SAVED_STATES = ['waiting', 'moved', 'refused', 'unknown'] as const;
type SavedState = (typeof SAVED_STATES)[number];

/** The unsent messages that one room keeps on this device. Every window of the program writes to the same record. */
export type SavedMessages = {
  /**
   * Reads messages for which this window did not answer yet, and does from now on. With `areAtRest`, only those that no window
   * has changed since this one looked last, and that any window can send.
   */
  read(most: number, others?: OtherWindows, areAtRest?: boolean): Promise<readonly SavedMessage[]>;
  /**
   * Writes this window's messages, and leaves those of others as they are. First `others` hears what has become of them
   * elsewhere; `own` is asked after that, and no other window writes in between.
   */
  write(own: () => readonly SavedMessage[], others?: OtherWindows): Promise<void>;
};

/** What other windows have done with a message since this one last read or wrote. */
export type OtherWindows = {
  /** It has left for good: sent, deleted, or taken back into the message box. */
  gone(id: string): void;
  /** Another window has begun to send the message, so a relay may have it. This is how it is saved now. */
  begun(message: SavedMessage): void;
  /** This window answers for the message from now on: what it writes next has to contain it. */
  left(message: SavedMessage): void;
};

/** The saved text of each message by its id. */
type Entries = Map<string, string>;

/** A message for which `isOthers` is true waits for another person who uses this device. */
export function createSavedMessages(
  store: PersonStore,
  lock: Lock,
  roomId: string,
  isOthers: (message: SavedMessage) => boolean = () => false,
): SavedMessages {
  const key = `quendle.pending.${roomId}`;
  /** This window's messages as they were saved when it last looked. */
  let known: Entries = new Map();
  /** All messages, as they were saved when this window last looked for those of others. */
  let seen: Entries = new Map();

  function load(): Entries {
    const text = store.get(key);
    const list = text === null ? [] : parseJson(text);
    if (!Array.isArray(list) || !list.every(hasId)) throw new Error('pending-message storage is unreadable');
    return new Map(list.map((entry) => [entry.id, JSON.stringify(entry)]));
  }

  function hear(saved: Entries, others?: OtherWindows): void {
    for (const [id, before] of [...known]) {
      const now = saved.get(id);
      if (now === before) continue;
      if (now === undefined) {
        known.delete(id);
        others?.gone(id);
      } else {
        known.set(id, now);
        const message = readSavedMessage(parseJson(now));
        if (message?.state === 'unknown') others?.begun(message);
      }
    }
  }

  return {
    read: (most, others, areAtRest = false) =>
      lock(key, async () => {
        const saved = load();
        hear(saved, others);
        const found: SavedMessage[] = [];
        for (const [id, text] of saved) {
          if (known.has(id) || (areAtRest && seen.get(id) !== text)) continue;
          // What this version cannot read stays where it is, for the version that wrote it.
          const message = readSavedMessage(parseJson(text));
          if (!message || isOthers(message) || found.length >= most) continue;
          // only the window that sends it has its files
          if (areAtRest && message.storage) continue;
          known.set(id, text);
          found.push(message);
          others?.left(message);
        }
        seen = saved;
        return found;
      }),

    write: (own, others) =>
      lock(key, async () => {
        const saved = load();
        hear(saved, others);
        const ours: Entries = new Map(own().map((message) => [message.id, JSON.stringify(message)]));
        for (const id of known.keys()) if (!ours.has(id)) saved.delete(id);
        for (const [id, text] of ours) saved.set(id, text);
        if (saved.size > 0) store.set(key, `[${[...saved.values()].join()}]`);
        else store.remove(key);
        known = ours;
      }),
  };
}

const hasId = (entry: unknown): entry is { readonly id: string } => isRecord(entry) && typeof entry.id === 'string';

function readSavedMessage(value: unknown): SavedMessage | null {
  if (!isRecord(value)) return null;
  const { id, channel, text, files, writer, state, route, editable, storage, holdUntil } = value;
  const event = readEvent(value.event);
  if (typeof id !== 'string' || typeof channel !== 'string' || typeof text !== 'string' || !event) return null;
  if (!Array.isArray(files) || !files.every((name) => typeof name === 'string') || !isSavedState(state)) return null;
  return {
    id,
    channel,
    text,
    files,
    event,
    ...(isHexKey(writer) && { writer }),
    state,
    ...(typeof route === 'string' && { route }),
    ...(editable === true && { editable }),
    ...(storage === true && { storage }),
    ...(typeof holdUntil === 'number' && { holdUntil }),
  };
}

const isSavedState = (value: unknown): value is SavedState => SAVED_STATES.some((state) => state === value);
