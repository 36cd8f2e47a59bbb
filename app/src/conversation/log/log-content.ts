import { buildConversation } from '../../../../lib/chat/conversation-view.ts';
import type { NamedMember } from '../../../../lib/chat/mentions.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { everybodyIn } from '../../../../lib/session/people-view.ts';
import { isSameDay } from '../../../../lib/ui/dates.ts';
import type { Conversation } from '../conversation.ts';
import type { ConversationDelivery } from '../delivery/follow-delivery.ts';
import { type CalledAgent, receiptHints } from '../delivery/receipt-hints.ts';
import type { RoomNote, RoomNotes } from '../notes/room-notes.ts';
import { deliveryMarks } from './delivery-marks.ts';
import type { DrawnStretch } from './drawn-stretch.ts';
import { type LogReader, rowsOf } from './log-model.ts';
import { createOwnMessages } from './own-messages.ts';
import { labelPeople } from './person-label.ts';
import type { LogPicture } from './render-log.tsx';

export type LogContentNeeds = {
  readonly conversation: Pick<Conversation, 'me' | 'guest' | 'people' | 'known' | 'seenPeople'>;
  readonly delivery: Pick<ConversationDelivery, 'members' | 'isQuiet' | 'stateOf' | 'delivered'>;
  readonly notes: Pick<RoomNotes, 'all'>;
};

export type LogContent = Pick<LogPicture, 'rows' | 'before' | 'notes' | 'delivery' | 'hints' | 'nowMs'>;

/** Works out what the log of a conversation says, and only for what is drawn of it. */
export function createLogContent({ conversation, delivery, notes }: LogContentNeeds, clock: Clock) {
  const { me: participant, guest, people: peopleThere, known: acquaintances, seenPeople } = conversation;
  const own = createOwnMessages(participant, delivery);
  /** Also those who have left since the room was opened. */
  const agents = new Map<string, CalledAgent>();
  let known: LogReader | null = null;
  let names = acquaintances?.();
  let seen = seenPeople?.();

  function readerOf(messages: readonly ChatMessage[]): LogReader {
    const nowMs = clock.nowMs();
    const here = peopleThere();
    for (const person of here) if (person.agent) agents.set(person.participant, person);
    const people = everybodyIn(here, messages).map((each) => ({ ...each, agent: agents.has(each.participant) }));
    const isSame = known && isSameDay(new Date(known.nowMs), new Date(nowMs)) && areSame(known.people, people);
    const namesNow = acquaintances?.();
    const seenNow = seenPeople?.();
    if (known && isSame && names === namesNow && seen === seenNow) return known;
    names = namesNow;
    seen = seenNow;
    const label = labelPeople(everybodyIn(here, messages, seen), { participant, guest }, acquaintances);
    known = { participant, guest, people, label, nowMs };
    return known;
  }

  return {
    /** The same object while everybody is called the same and the day lasts: rows that were made for it stay good. */
    readerOf,
    of(messages: readonly ChatMessage[], stretch: DrawnStretch, reader: LogReader): LogContent {
      const nowMs = clock.nowMs();
      const view = buildConversation(messages);
      const rows = rowsOf(stretch.entries, stretch.before, view, reader);
      const now = { ...reader, nowMs };
      const present = new Set(peopleThere().map((person) => person.participant));
      return {
        rows,
        before: stretch.before?.original.sentAt,
        notes: notesWithin(stretch, notes.all()),
        delivery: deliveryMarks(rows, own.in(messages), delivery, now),
        hints: receiptHints(stretch.entries, view, { ...now, agents: [...agents.values()], present }),
        nowMs,
      };
    },
    /** Somebody has confirmed a message. */
    receiptsChanged: own.receiptsChanged,
  };
}

const areSame = (a: readonly NamedMember[], b: readonly NamedMember[]) =>
  a.length === b.length &&
  a.every(({ participant, name, agent }, index) => {
    const other = b[index];
    return participant === other?.participant && name === other.name && agent === other.agent;
  });

/** Those that stand beside a message that is drawn. */
function notesWithin({ before, after }: DrawnStretch, notes: readonly RoomNote[]): readonly RoomNote[] {
  const from = before?.original.sentAt ?? Number.NEGATIVE_INFINITY;
  const to = after?.original.sentAt ?? Number.POSITIVE_INFINITY;
  return notes.filter(({ at }) => at > from && at <= to);
}
