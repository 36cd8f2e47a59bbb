import { type ChatMessage, messageKey } from '../../../../lib/chat/message.ts';
import { indexMessages } from '../../../../lib/chat/message-index.ts';
import type { KeptFiles } from '../../../../lib/files/kept-files.ts';

/** Removes this device's copies of the files that people have taken back, with their message or by a correction. */
export function forgetRetracted(kept: Pick<KeptFiles, 'forget'>): (messages: readonly ChatMessage[]) => void {
  const done = new Set<string>();

  return (messages) => {
    for (const { id, participant, retracts, replaces } of messages) {
      const messageId = retracts ?? replaces;
      if (messageId === undefined || done.has(id)) continue;
      const { byKey, about } = indexMessages(messages);
      const subject = messageKey({ participant, messageId });
      const original = byKey.get(subject);
      // it may still come, with older messages
      if (!original) continue;
      done.add(id);
      const versions = [original, ...about(subject).filter(({ reaction }) => !reaction)];
      const isRetracted = versions.some((version) => version.retracts !== undefined);
      const stay = new Set(isRetracted ? [] : hashesOf(versions.at(-1)));
      for (const sha256 of new Set(versions.flatMap(hashesOf))) {
        if (stay.has(sha256)) continue;
        kept
          .forget(sha256, participant)
          .catch((error) => console.warn('The copy of a file could not be removed:', error));
      }
    }
  };
}

const hashesOf = (message: ChatMessage | undefined): readonly string[] =>
  message?.attachments?.map(({ sha256 }) => sha256) ?? [];
