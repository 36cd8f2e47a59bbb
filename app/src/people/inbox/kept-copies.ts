import { isRecord } from '../../../../lib/check.ts';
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

/** By whom a copy is that was opened and not kept, and why. It is opened again when that has changed. */
type LeftOut = { readonly author: string; readonly because: 'blocked' | 'full' };

/** How far a relay has been read, in whole seconds: all that was new by then, and when it gave everything that it holds. */
export type ReadSpan = { readonly at: number; readonly wholeAt: number };

export type KeptCopiesNeeds = {
  readonly account: string;
  readonly records: LargeRecords;
  /** Whole seconds. */
  now(): number;
  isContact(pubkey: string): boolean;
  isBlocked(pubkey: string): boolean;
  /** Told whether the disk takes it. */
  onSaved(isSaved: boolean): void;
};

const SECONDS_A_DAY = 86_400;
/** Relays are asked for no older copies. */
export const INBOX_SECONDS = 32 * SECONDS_A_DAY;

/** Strangers have places of their own, so that they take none from people whom the person knows. */
const MOST_MESSAGES = 128;
const MOST_FROM_STRANGERS = 64;
const MOST_INVITATIONS = 256;
/** Clocks of others may be ahead by as much. What is dated later waits until then. */
const AHEAD_SECONDS = 60;

export const isDue = (sentAt: number, now: number): boolean => sentAt <= now + AHEAD_SECONDS;

/** In seconds, more than any date. */
const ALL_TIME = 2 ** 40;

/**
 * What this device keeps of an account's private messages. They lie there opened, so the signer is asked for each copy only once. Of
 * everything else that came it keeps the ids, by the day of the copy.
 */
export function createKeptCopies(needs: KeptCopiesNeeds) {
  const { account, records, now, isContact, isBlocked, onSaved } = needs;
  const messages = new Map<string, KeptMessage>();
  const invitations = new Map<string, KeptInvitation>();
  /** To whom the account has written. They stay known when their messages are gone. */
  const answered = new Set<string>();
  const days = new Map<number, Map<string, LeftOut | null>>();
  const spans = new Map<string, ReadSpan>();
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
  const writeDay = (day: number) => write(`copies/${day}`, () => days.get(day) && [...(days.get(day) ?? [])]);
  const writeSpans = () => write('spans', () => [...spans]);

  function mark(copy: CopyMark, leftOut: LeftOut | null = null): void {
    const day = dayOf(copy);
    days.set(day, (days.get(day) ?? new Map()).set(copy.id, leftOut));
    writeDay(day);
  }

  const leftOut = (author: string): LeftOut | null =>
    isKnown(author) ? null : { author, because: isBlocked(author) ? 'blocked' : 'full' };

  /**
   * The oldest go first, but before them those of blocked people and what strangers have dated ahead, and invitations of strangers
   * before those of others.
   */
  function makeRoom(): void {
    const time = now();
    const peerOf = ({ message }: KeptMessage) => message.peer ?? message.author;
    const all = Array.from(messages.values(), (kept) => {
      const { id, sentAt } = kept.message;
      const goesFirst = isBlocked(peerOf(kept)) || !(isKnown(peerOf(kept)) || isDue(sentAt, time));
      return { kept, id, at: sentAt - (goesFirst ? ALL_TIME : 0) };
    });
    const known = all.filter(({ kept }) => isKnown(peerOf(kept)));
    const strangers = all.filter(({ kept }) => !isKnown(peerOf(kept)));
    for (const { kept } of [...beyond(MOST_MESSAGES, known), ...beyond(MOST_FROM_STRANGERS, strangers)]) {
      messages.delete(kept.message.id);
      writeMessage(kept.message.id);
      mark(kept.copy, leftOut(kept.message.author));
    }
    const invited = Array.from(invitations.values(), ({ rumor, copy }) => {
      const { id, pubkey, created_at } = rumor;
      return { id, pubkey, copy, at: created_at - (isKnown(pubkey) ? 0 : ALL_TIME) };
    });
    for (const { id, pubkey, copy } of beyond(MOST_INVITATIONS, invited)) {
      removeInvitation(id);
      mark(copy, leftOut(pubkey));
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
    const first = Math.floor((time - INBOX_SECONDS) / SECONDS_A_DAY);
    for (const day of days.keys()) {
      if (day >= first) continue;
      days.delete(day);
      writeDay(day);
    }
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

    /** Reads what lies on the disk. Another window may have gone on with it. */
    async load(): Promise<void> {
      let kept: ReadonlyMap<string, string>;
      let before: number;
      do {
        await save();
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
    /** Somebody else keeps it now. */
    removeInvitation,

    spanOf: (url: string) => spans.get(url) ?? null,
    setSpan(url: string, span: ReadSpan): void {
      if (spans.get(url)?.at === span.at) return;
      spans.set(url, span);
      writeSpans();
    },

    /** For people who became known, or are no longer blocked. True when relays have copies that are to be opened again. */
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
        spans.clear();
        writeSpans();
      }
      return isAny;
    },
  };
}

/** What has no place any more. */
const beyond = <T extends { readonly id: string; readonly at: number }>(places: number, all: readonly T[]) =>
  all.length > places
    ? all.toSorted((a, b) => a.at - b.at || (a.id < b.id ? -1 : 1)).slice(0, all.length - places)
    : [];
