import type { ControlOperation, OperationOf } from '../../../../lib/chat/control-message.ts';
import { MAX_TEXT_LENGTH } from '../../../../lib/chat/message.ts';
import { isHexKey } from '../../../../lib/check.ts';
import { fromBase64url, fromUtf8, toBase64url, toHex, utf8 } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, readEvent } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';

/** A descriptor with many members is too long for one message of the control channel, and comes in parts. */
export type MigrationPart = OperationOf<'node-migration'>;

const PART_LENGTH = 1024;
const LONGEST_EVENT = 131_072;
const MOST_PARTS = 171;
const MOST_OPEN = 8;
const MOST_OPEN_BY_ONE = 2;
const MOST_DONE = 64;
const PATIENCE_SECONDS = 300;

export function splitNodeMigration(event: NostrEvent): readonly MigrationPart[] {
  const bytes = utf8(JSON.stringify(event));
  const text = toBase64url(bytes);
  const id = toHex(sha256(bytes));
  const total = Math.ceil(text.length / PART_LENGTH);
  return Array.from({ length: total }, (_, part) => {
    const data = text.slice(part * PART_LENGTH, (part + 1) * PART_LENGTH);
    return { op: 'node-migration', v: 1, id, part, total, data };
  });
}

/** What tells a room that it has moved. */
export function announcementOf(event: NostrEvent): readonly ControlOperation[] {
  const whole = { op: 'node', event } as const;
  return JSON.stringify(whole).length > MAX_TEXT_LENGTH ? splitNodeMigration(event) : [whole];
}

type PartSet = { readonly sender: string; readonly total: number; readonly at: Seconds; readonly data: string[] };

/** Puts events together again, of several people at once. A member who sends nonsense does not hold up the others. */
export function createPartCollector() {
  const open = new Map<string, PartSet>();
  const done = new Map<string, number>();

  function forgetOld(now: Seconds): void {
    const isOver = (at: Seconds) => at > now || at < now - PATIENCE_SECONDS;
    for (const [name, { at }] of open) if (isOver(at)) open.delete(name);
    for (const [name, at] of done) if (isOver(at)) done.delete(name);
  }

  return {
    /** Gives the event with its last part. */
    push({ id, part, total, data }: MigrationPart, sender: string, now: Seconds): NostrEvent | null {
      forgetOld(now);
      const name = `${sender}:${id}`;
      const isWhole = data.length === PART_LENGTH || part === total - 1;
      if (!isHexKey(sender) || done.has(name) || part >= total || total > MOST_PARTS || !isWhole) return null;
      const known = open.get(name);
      const own = [...open.values()].filter((each) => each.sender === sender).length;
      if (!known && (open.size >= MOST_OPEN || own >= MOST_OPEN_BY_ONE)) return null;
      const set = known ?? { sender, total, at: now, data: [] };
      if (set.total !== total || (set.data[part] ?? data) !== data) {
        open.delete(name);
        return null;
      }
      open.set(name, set);
      set.data[part] = data;
      if (Object.keys(set.data).length < total) return null;
      open.delete(name);
      const event = join(set.data, id);
      if (event) done.set(name, now);
      for (const oldest of [...done.keys()].slice(0, -MOST_DONE)) done.delete(oldest);
      return event;
    },
  };
}

function join(data: readonly string[], id: string): NostrEvent | null {
  try {
    const bytes = fromBase64url(data.join(''));
    const isSame = bytes.length <= LONGEST_EVENT && toHex(sha256(bytes)) === id;
    return isSame ? readEvent(parseJson(fromUtf8(bytes))) : null;
  } catch {
    return null;
  }
}
