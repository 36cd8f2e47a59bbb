import type { Arrival } from '../../../../lib/chat/conversation-history.ts';
import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { isPlainMessage } from '../../../../lib/chat/message.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { isNamed, type LateMessage, lateMessage, unreadLate } from '../../records/late-messages.ts';
import type { SavedRoom } from '../../records/saved-room.ts';

export type LateArrivalNeeds = {
  readonly clock: Clock;
  readonly chat: Pick<ConversationLog, 'messages' | 'onChange' | 'onArrival'>;
  /** The person's own key: their own messages are never new. */
  readonly participant: string;
  /** Loads the room's record. */
  load(): SavedRoom | null;
  found(late: readonly LateMessage[]): void;
};

/** Notices messages of one conversation that come after the person has read beyond them. */
export type LateArrivals = {
  /** Tells the person's other devices which of the messages that came late to them this one had in time: those were read here. */
  answer(): void;
  close(): void;
};

/** The longest pause within one answer of a relay. */
const ANSWER_MS = 30_000;

export function noticeLateArrivals({ clock, chat, participant, load, found }: LateArrivalNeeds): LateArrivals {
  let waiting: Arrival[] = [];
  /** Messages that came when the person had read beyond them, so that it is uncertain whether they saw them. */
  const doubtful = new Set<string>();
  let mayAnswer = true;
  /** How far the person had read here before relays began to say what is new: they give the newest first. */
  let readBefore = 0;
  let newsAt = Number.NEGATIVE_INFINITY;

  function look(): void {
    const arrivals = waiting;
    waiting = [];
    const saved = load();
    if (!saved) return;
    if (arrivals.some(({ source }) => source !== 'live')) {
      const now = clock.steadyMs();
      if (now > newsAt + ANSWER_MS) readBefore = saved.readHereAt ?? 0;
      newsAt = now;
    }
    for (const arrival of arrivals) {
      const { id, sentAt } = arrival.message;
      if (sentAt > saved.readAt || saved.readIds.includes(id)) continue;
      doubtful.add(id);
      if (isLate(arrival, saved, readBefore)) void check(arrival);
    }
  }

  async function check({ message, wasKept }: Arrival): Promise<void> {
    try {
      if (!(await wasKept())) found([lateMessage(message)]);
      else if (doubtful.delete(message.id)) answer();
    } catch (error) {
      console.warn('A message that came late could not be noted:', error);
    }
  }

  function answer(): void {
    const saved = mayAnswer ? load() : null;
    if (!saved) return;
    const asked = unreadLate(saved).filter(({ isAsked }) => isAsked);
    mayAnswer = asked.length > 0;
    const had = asked.length > 0 ? chat.messages().filter(({ id }) => !doubtful.has(id)) : [];
    const read = asked.filter((late) => had.some((message) => isNamed(late, message)));
    if (read.length > 0) found(read.map((late) => ({ ...late, isRead: true })));
  }

  const endings = [
    chat.onArrival((arrival) => {
      if (arrival.message.participant === participant || !isPlainMessage(arrival.message)) return;
      // the record is read once for a burst of messages, since it has to be unsealed
      if (waiting.length === 0) queueMicrotask(look);
      waiting.push(arrival);
    }),
    chat.onChange(answer),
  ];
  return {
    answer() {
      mayAnswer = true;
      answer();
    },
    close() {
      for (const end of endings) end();
    },
  };
}

function isLate({ message, source }: Arrival, saved: SavedRoom, readBefore: number): boolean {
  const { late = [], readHereFrom = 0, readHereAt = 0 } = saved;
  const { sentAt } = message;
  if (source === 'live' || late.some((each) => isNamed(each, message))) return true;
  // another device may have shown the person what relays give only now
  return source === 'new' && (sentAt <= readBefore || (sentAt > readHereFrom && sentAt <= readHereAt));
}
