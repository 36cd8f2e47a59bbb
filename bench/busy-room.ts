import type { ChatMessage } from '../lib/chat/message.ts';
import { QUICK_REACTIONS } from '../lib/chat/reactions.ts';

export const PEOPLE: readonly string[] = Array.from({ length: 8 }, (_, index) => String(index).repeat(64));

const TABLE = '| what | who |\n|---|---|\n| tables | Ann |\n| chairs | Max |';
const credential = { id: '', pubkey: '', created_at: 0, kind: 0, tags: [], content: '', sig: '' };
let sentAt = 1_767_225_600;

/** Each message is sent a second after the one before. */
export const say = (id: string, participant: string, text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  participant,
  device: participant,
  credential,
  name: `Person ${participant[0]}`,
  text,
  sentAt: sentAt++,
  ...more,
});

/** So many messages. Every tenth holds a table, every fifth is corrected, and every fifth gets a reaction. */
export const busyRoom = (count: number): readonly ChatMessage[] =>
  Array.from({ length: count }, (_, index) => {
    const [writer, reader] = [index, index + 1].map((person) => PEOPLE[person % PEOPLE.length]) as [string, string];
    const text = index % 10 ? `Line ${index} of what has been said. `.repeat(4) : `So far:\n\n${TABLE}`;
    const message = say(`${index}`, writer, text);
    if (index % 5 === 1)
      return [message, say(`e${index}`, writer, `Line ${index}, put right`, { replaces: message.id })];
    if (index % 5 !== 2) return [message];
    const emoji = QUICK_REACTIONS[index % QUICK_REACTIONS.length] as string;
    const reaction = { messageId: message.id, participant: writer, emoji, active: true, revision: 1 };
    return [message, say(`r${index}`, reader, emoji, { reaction })];
  }).flat();
