import { isRecord } from '../../../../lib/check.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { Rumor } from '../../../../lib/gift-wrap/layers.ts';
import type { OrdinaryMessage } from '../../../../lib/gift-wrap/ordinary-message.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';

/** The wrap in which something came. */
type CopyMark = Pick<NostrEvent, 'id' | 'created_at'>;

/** What is known of an own message: nothing yet, that it was sent, or that the person's other devices can read it too. */
export type SendStatus = 'unconfirmed' | 'copy-unconfirmed' | 'sent';

export type KeptMessage = {
  readonly message: OrdinaryMessage;
  readonly copy: CopyMark;
  readonly isRead?: true;
  readonly sendStatus?: SendStatus;
};

type KeptInvitation = { readonly rumor: Rumor; readonly copy: CopyMark };

/** The author of a copy that was opened and not kept, and the reason. It is opened again when that has changed. */
type LeftOut = { readonly author: string; readonly because: 'blocked' | 'full' };

/** How far a relay has been read: all that was new by then, and when it last gave everything that is asked for. */
export type ReadSpan = { readonly at: Seconds; readonly wholeAt: Seconds };

export type KeptCopiesNeeds = {
  readonly account: string;
  readonly records: LargeRecords;
  now(): Seconds;
  isContact(pubkey: string): boolean;
  isBlocked(pubkey: string): boolean;
  /** Told whether the disk takes it. */
  onSaved(isSaved: boolean): void;
};

const SECONDS_A_DAY = 86_400;
/** Relays are asked for copies that were no older when this device last read there, or are no older now when it is new. */
export const INBOX_SECONDS = 32 * SECONDS_A_DAY;
/** After a longer time, a copy is opened once more when another relay gives it too. */
const LONGEST_AWAY_SECONDS = 366 * SECONDS_A_DAY;

/** Strangers have places of their own, so that they take none from people whom the person knows. */
const MOST_MESSAGES = 128;
const MOST_FROM_STRANGERS = 64;
const MOST_INVITATIONS = 256;
/**
 * The most copies of all days together, because a stranger may send a letter each second. A forgotten copy is opened once more
 * when a relay gives it.
 */
const MOST_COPIES = 262_144;
/** A longer day is not written anew for each copy, but when it has grown by a sixteenth. */
const LONG_DAY = 256;
const GROWN = 17 / 16;
/** Clocks of others may be ahead by as much. What is dated later waits until then. */
const AHEAD_SECONDS = 60;

export const isDue = (sentAt: Seconds, now: Seconds): boolean => sentAt <= now + AHEAD_SECONDS;

/**
 * What this device keeps of an account's private messages. They lie there opened, so the signer is asked for each copy only once. Of
 * everything else that came it keeps the ids, by the day of the copy.
 */
export function createKeptCopies(needs: KeptCopiesNeeds) {
  const { account, records, now, isContact, isBlocked, onSaved } = needs;
  const messages = new Map<string, KeptMessage>();
  const invitations = new Map<string, KeptInvitation>();
  /** The people to whom the account has written. They stay known when their messages are gone. */
  const answered = new Set<string>();
  const days = new Map<number, Map<string, LeftOut | null>>();
  /** How long they were when they were written. */
  const daysWritten = new Map<number, number>();
  /** The days that have grown a little since they were saved. */
  const grownDays = new Set<number>();
  const spans = new Map<string, ReadSpan>();
  /** The relays that are read. Null until they are known. */
  let relays: readonly string[] | null = null;
  /** What has to be written, by its name. */
  const unsaved = new Map<string, () => string | null>();
  let saving: Promise<void> | null = null;
  /** How many there were. */
  let changes = 0;

  const dayOf = ({ created_at }: CopyMark) => Math.floor(created_at / SECONDS_A_DAY);
  const isKnown = (pubkey: string) =>
    pubkey === account || (!isBlocked(pubkey) && (answered.has(pubkey) || isContact(pubkey)));

  function write(name: string, value: () => unknown): void {
    changes++;
    unsaved.set(name, () => {
      const now = value();
      return now === undefined ? null : JSON.stringify(now);
    });
  }
  const writeMessage = (id: string) => write(`message/${id}`, () => messages.get(id));
  const writeInvitation = (id: string) => write(`invitation/${id}`, () => invitations.get(id));
  function writeDay(day: number): void {
    daysWritten.set(day, days.get(day)?.size ?? 0);
    grownDays.delete(day);
    write(`copies/${day}`, () => days.get(day) && [...(days.get(day) ?? [])]);
  }
  const writeSpans = () => write('spans', () => [...spans]);

  function mark(copy: CopyMark, leftOut: LeftOut | null = null): void {
    const day = dayOf(copy);
    const copies = days.get(day) ?? new Map<string, LeftOut | null>();
    days.set(day, copies.set(copy.id, leftOut));
    changes++;
    grownDays.add(day);
    if (copies.size < LONG_DAY || copies.size >= (daysWritten.get(day) ?? 0) * GROWN) writeDay(day);
  }

  const leftOut = (author: string): LeftOut | null =>
    isKnown(author) ? null : { author, because: isBlocked(author) ? 'blocked' : 'full' };

  /** Messages of blocked people and what strangers have dated ahead go first, and invitations of strangers before those of others. */
  function makeRoom(): void {
    const time = now();
    const all = Array.from(messages.values(), (kept) => {
      const { id, sentAt: at, author, peer: of = author } = kept.message;
      return { kept, id, at, of, goesFirst: isBlocked(of) || !(isKnown(of) || isDue(at, time)) };
    });
    const known = all.filter(({ of }) => isKnown(of));
    const strangers = all.filter(({ of }) => !isKnown(of));
    for (const { kept } of [...beyond(MOST_MESSAGES, known), ...beyond(MOST_FROM_STRANGERS, strangers)]) {
      messages.delete(kept.message.id);
      writeMessage(kept.message.id);
      mark(kept.copy, leftOut(kept.message.author));
    }
    const invited = Array.from(invitations.values(), ({ rumor, copy }) => {
      const { id, pubkey: of, created_at: at } = rumor;
      return { id, copy, at, of, goesFirst: !isKnown(of) };
    });
    for (const { id, of, copy } of beyond(MOST_INVITATIONS, invited)) {
      removeInvitation(id);
      mark(copy, leftOut(of));
    }
  }

  function removeInvitation(id: string): void {
    invitations.delete(id);
    writeInvitation(id);
  }

  function forgetOver(): void {
    const time = now();
    for (const [id, { message }] of messages) {
      if (message.expiresAt === undefined || message.expiresAt > time) continue;
      messages.delete(id);
      writeMessage(id);
    }
    const first = firstDay(time);
    let count = 0;
    // the longest day goes first: a sender who fills it makes the device forget no other
    for (const [day, { size }] of [...days].sort(([, one], [, other]) => one.size - other.size)) {
      if (day >= first) count += size;
      if (day >= first && count <= MOST_COPIES) continue;
      days.delete(day);
      writeDay(day);
    }
  }

  /** So far back, one relay may still give what another one gave before. */
  function firstDay(time: Seconds): number {
    const readTo = Array.from(relays ?? spans.keys(), (url) => spans.get(url)?.at ?? time);
    const first = Math.max(Math.min(time, ...readTo), time - LONGEST_AWAY_SECONDS) - INBOX_SECONDS;
    return Math.floor(first / SECONDS_A_DAY);
  }

  async function writeAll(): Promise<void> {
    while (unsaved.size > 0) {
      const latest = [...unsaved];
      unsaved.clear();
      try {
        await records.write(new Map(latest.map(([name, textOf]) => [name, textOf()])));
      } catch (error) {
        console.warn('Private messages could not be kept:', error);
        for (const [name, textOf] of latest) unsaved.set(name, textOf);
        onSaved(false);
        return;
      }
    }
    onSaved(true);
  }

  /** Resolves when the disk has it all, or does not take it. Then it is tried again with the next change. */
  function save(): Promise<void> {
    forgetOver();
    saving ??= writeAll().finally(() => {
      saving = null;
    });
    return saving;
  }

  /** Saves also what could wait: the window may be closed now. */
  function saveAll(): Promise<void> {
    for (const day of grownDays) writeDay(day);
    return save();
  }

  function take(name: string, value: unknown): void {
    const [kind, id = ''] = name.split('/');
    if (kind === 'message' && isRecord(value)) messages.set(id, value as KeptMessage);
    if (kind === 'invitation' && isRecord(value)) invitations.set(id, value as KeptInvitation);
    if (kind === 'answered') answered.add(id);
    if (kind === 'copies' && Array.isArray(value)) days.set(Number(id), new Map(value));
    if (kind === 'spans' && Array.isArray(value)) for (const [url, span] of value) spans.set(url, span);
  }

  return {
    messages: messages as ReadonlyMap<string, KeptMessage>,
    invitations: invitations as ReadonlyMap<string, KeptInvitation>,
    isKnown,
    save,
    saveAll,

    /** Reads what lies on the disk. Another window may have gone on with it. */
    async load(): Promise<void> {
      let kept: ReadonlyMap<string, string>;
      let before: number;
      do {
        await saveAll();
        before = changes;
        kept = await records.all();
        // it may lack what was written meanwhile
      } while (changes > before);
      if (unsaved.size === 0) for (const each of [messages, invitations, answered, days, spans]) each.clear();
      for (const [name, text] of kept) if (!unsaved.has(name)) take(name, parseJson(text));
      forgetOver();
    },

    /** Whether it need not be opened. */
    has: (copy: CopyMark) => days.get(dayOf(copy))?.has(copy.id) ?? false,
    /** It holds nothing to keep. */
    mark,

    add(kept: KeptMessage): void {
      const { message, copy } = kept;
      const { id, author, peer } = message;
      mark(copy);
      if (!messages.has(id)) messages.set(id, kept);
      writeMessage(id);
      if (author === account && peer && !answered.has(peer)) {
        answered.add(peer);
        write(`answered/${peer}`, () => true);
      }
      makeRoom();
    },
    change(id: string, change: Pick<KeptMessage, 'isRead' | 'sendStatus'>): void {
      const kept = messages.get(id);
      if (!kept) return;
      messages.set(id, { ...kept, ...change });
      writeMessage(id);
    },

    addInvitation(invitation: KeptInvitation): void {
      mark(invitation.copy);
      invitations.set(invitation.rumor.id, invitation);
      writeInvitation(invitation.rumor.id);
      makeRoom();
    },
    /** Removes an invitation that is kept elsewhere now. */
    removeInvitation,

    /**
     * These relays are read from now on. One that is new begins where this device had read the others: while it was away, senders may
     * have used it for long.
     */
    useRelays(urls: readonly string[]): void {
      relays = urls;
      const added = urls.filter((url) => !spans.has(url));
      if (added.length === 0) return;
      const at = spans.size > 0 ? Math.max(...Array.from(spans.values(), (span) => span.at)) : now();
      for (const url of added) spans.set(url, { at, wholeAt: 0 });
      writeSpans();
    },
    spanOf: (url: string) => spans.get(url) ?? null,
    setSpan(url: string, span: ReadSpan): void {
      const before = spans.get(url);
      if (before?.at === span.at && before.wholeAt === span.wholeAt) return;
      spans.set(url, span);
      writeSpans();
    },

    /**
     * Takes back copies of people who became known, or are no longer blocked. True when relays have copies that are to be opened
     * again.
     */
    takeBack(): boolean {
      makeRoom();
      let isAny = false;
      for (const [day, copies] of days) {
        for (const [id, leftOut] of copies) {
          if (!leftOut || isBlocked(leftOut.author)) continue;
          if (leftOut.because === 'full' && !isKnown(leftOut.author)) continue;
          copies.delete(id);
          writeDay(day);
          isAny = true;
        }
      }
      if (isAny) {
        for (const [url, { at }] of spans) spans.set(url, { at, wholeAt: 0 });
        writeSpans();
      }
      return isAny;
    },
  };
}

type Placed = { readonly id: string; readonly at: Seconds; readonly of: string; readonly goesFirst: boolean };

/**
 * Gives what has no place any more. The sender with the most places loses their oldest, so that no sender can take the places of
 * others.
 */
export function beyond<T extends Placed>(places: number, all: readonly T[]): readonly T[] {
  const left = new Set(all.toSorted((a, b) => a.at - b.at || (a.id < b.id ? -1 : 1)));
  while (left.size > places) {
    const first = [...left].filter(({ goesFirst }) => goesFirst);
    const choice = first.length > 0 ? first : [...left];
    const counts = new Map<string, number>();
    for (const { of } of choice) counts.set(of, (counts.get(of) ?? 0) + 1);
    const most = Math.max(...counts.values());
    left.delete(choice.find(({ of }) => counts.get(of) === most) as T);
  }
  return all.filter((each) => !left.has(each));
}
