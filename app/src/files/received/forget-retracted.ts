import { type ChatMessage, messageKey } from '../../../../lib/chat/message.ts';
import { indexMessages } from '../../../../lib/chat/message-index.ts';
import type { KeptFiles } from '../../../../lib/files/kept-files.ts';

/** Removes this device's copies of the files that people have taken back, with their message or by a correction. */
export function forgetRetracted(kept: Pick<KeptFiles, 'forget'>): (messages: readonly ChatMessage[]) => void {
  const done = new Set<string>();

  return (messages) => {
    for (const { id, participant, retracts, replaces, attachments = [] } of messages) {
      const messageId = retracts ?? replaces;
      if (messageId === undefined || done.has(id)) continue;
      const original = indexMessages(messages).byKey.get(messageKey({ participant, messageId }));
      // it may still come, with older messages
      if (!original) continue;
      done.add(id);
      for (const { sha256 } of original.attachments ?? []) {
        if (attachments.some((each) => each.sha256 === sha256)) continue;
        kept.forget(sha256).catch((error) => console.warn('The copy of a file could not be removed:', error));
      }
    }
  };
}
