import { splitMessageBlocks } from '../app/src/conversation/text/split-message.ts';
import { buildConversation } from '../lib/chat/conversation-view.ts';
import { reactionIndex } from '../lib/chat/reactions.ts';
import { busyRoom } from './busy-room.ts';

const MESSAGES = 500;

/** Milliseconds for everything that has to be known of a conversation before all of it can be drawn. */
function fold(runs: number): readonly number[] {
  return Array.from({ length: runs }, () => {
    // what has been folded once is remembered
    const messages = busyRoom(MESSAGES);
    const begin = performance.now();
    const { stream } = buildConversation(messages);
    const reactions = reactionIndex(messages);
    for (const { original, shown } of stream) {
      reactions.for({ messageId: original.id, participant: original.participant });
      splitMessageBlocks(shown.text);
    }
    return performance.now() - begin;
  });
}

Object.assign(globalThis, { fold });
