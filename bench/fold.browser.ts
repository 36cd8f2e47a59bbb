import { splitMessageBlocks } from '../app/src/conversation/text/message-blocks.ts';
import { buildConversation } from '../lib/chat/conversation-view.ts';
import type { ChatMessage } from '../lib/chat/message.ts';
import { QUICK_REACTIONS, reactionIndex } from '../lib/chat/reactions.ts';

const MESSAGES = 500;
const REACTIONS = 100;
const EDITS = 100;
const PEOPLE = Array.from({ length: 8 }, (_, index) => String(index).repeat(64));
const TABLE = '| what | who |\n|---|---|\n| tables | Ann |\n| chairs | Max |';

/** A busy room: every tenth message holds a table, some are corrected, and some get reactions. */
function busyRoom(): readonly ChatMessage[] {
  let sentAt = 1_767_225_600;
  const credential = { id: '', pubkey: '', created_at: 0, kind: 0, tags: [], content: '', sig: '' };
  const say = (id: string, participant: string, text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
    ...{ id, participant, device: participant, credential, text, sentAt: sentAt++ },
    ...more,
  });
  const authorOf = (index: number) => PEOPLE[index % PEOPLE.length] as string;
  const messages = Array.from({ length: MESSAGES }, (_, index) =>
    say(
      `${index}`,
      authorOf(index),
      index % 10 ? `Line ${index} of what has been said. `.repeat(4) : `So far:\n\n${TABLE}`,
    ),
  );
  const reactions = Array.from({ length: REACTIONS }, (_, index) => {
    const target = { messageId: `${(index * 7) % MESSAGES}`, participant: authorOf((index * 7) % MESSAGES) };
    const emoji = QUICK_REACTIONS[index % QUICK_REACTIONS.length] as string;
    return say(`r${index}`, authorOf(index + 1), emoji, { reaction: { ...target, emoji, active: true, revision: 1 } });
  });
  const edits = Array.from({ length: EDITS }, (_, index) =>
    say(`e${index}`, authorOf(index * 3), `Line ${index}, put right`, { replaces: `${index * 3}` }),
  );
  return [...messages, ...reactions, ...edits];
}

/** Milliseconds for everything that a log works out before it draws. */
function fold(runs: number): readonly number[] {
  const messages = busyRoom();
  return Array.from({ length: runs }, () => {
    const begin = performance.now();
    const { stream } = buildConversation([...messages]);
    const reactions = reactionIndex(messages);
    for (const { original, shown } of stream) {
      reactions.for({ messageId: original.id, participant: original.participant });
      splitMessageBlocks(shown.text);
    }
    return performance.now() - begin;
  });
}

Object.assign(globalThis, { fold });
