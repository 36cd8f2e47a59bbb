import { type ChatMessage, messageKey, refOf } from '../../../../lib/chat/message.ts';
import { indexMessages } from '../../../../lib/chat/message-index.ts';
import type { KeptFiles } from '../../../../lib/files/kept-files.ts';

/** Removes this device's copies of the files that people have taken back, with their message or by a correction. */
export function forgetRetracted(kept: Pick<KeptFiles, 'forget'>): (messages: readonly ChatMessage[]) => void {
  const done = new Set<string>();

  return (messages) => {
    const staying = new Map<string, ReadonlySet<string>>();
    for (const { id, participant, retracts, replaces } of messages) {
      const messageId = retracts ?? replaces;
      if (messageId === undefined) continue;
      // another member may use the same id
      const change = messageKey({ participant, messageId: id });
      if (done.has(change)) continue;
      const { byKey, about } = indexMessages(messages);
      const subject = messageKey({ participant, messageId });
      const original = byKey.get(subject);
      // it may still come, with older messages
      if (!original) continue;
      done.add(change);
      const files = new Set([original, ...changesIn(about(subject))].flatMap(hashesOf));
      if (files.size === 0) continue;
      const stay = staying.get(participant) ?? filesShownBy(participant, messages);
      staying.set(participant, stay);
      for (const sha256 of files) {
        if (stay.has(sha256)) continue;
        kept
          .forget(sha256, participant)
          .catch((error) => console.warn('The copy of a file could not be removed:', error));
      }
    }
  };
}

/** The files in a member's messages as these stand now. The member may have sent one of them more than once. */
function filesShownBy(participant: string, messages: readonly ChatMessage[]): ReadonlySet<string> {
  const { about, byWriter } = indexMessages(messages);
  const shown = (byWriter.get(participant) ?? []).flatMap((message) => {
    if (message.replaces !== undefined) return [];
    const changes = changesIn(about(messageKey(refOf(message))));
    return changes.some(({ retracts }) => retracts !== undefined) ? [] : hashesOf(changes.at(-1) ?? message);
  });
  return new Set(shown);
}

const changesIn = (about: readonly ChatMessage[]) => about.filter(({ reaction }) => !reaction);

const hashesOf = (message: ChatMessage | undefined): readonly string[] =>
  message?.attachments?.map(({ sha256 }) => sha256) ?? [];
