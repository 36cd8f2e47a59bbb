import { toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { pause } from '../flow/clock.ts';
import { createTimer } from '../flow/timer.ts';
import type { ChatStream } from './chat-streams.ts';
import { composeMessage, type MessageOptions } from './compose-message.ts';
import type { ConversationContext } from './conversation-context.ts';
import { buildConversation, type ConversationEntry } from './conversation-view.ts';
import type { Writer } from './conversation-writer.ts';
import { MAX_MESSAGES_A_MINUTE, MINUTE_SECONDS } from './held-messages.ts';
import { type ChatMessage, CORRECTED_LATER, messageKey, RETRACTED, sentMs } from './message.ts';
import { indexMessages } from './message-index.ts';

/**
 * Newcomers read what was said under the room's first key, but not what was said under later keys that members have forgotten. So what a
 * person takes back under a later key is also taken back under the key of their message, and dated directly after it:
 *
 *     first key:    "The code is 4711" · "Retracted a message"
 *     later key:                                                   "Retracted a message"
 *
 * Removed members still have the first key. They learn no new words: instead of a correction, they read only that there was one.
 */
export type TakeBack = {
  /** Call this when the log has changed, with `isSent` when this device has just sent the message. */
  look(isSent?: boolean): void;
  close(): void;
};

export type TakeBackNeeds = {
  /** Null in a log that sends no messages. */
  writer(): Writer | null;
  messages(): readonly ChatMessage[];
  canSend(): boolean;
  say(message: ChatMessage, stream: ChatStream): Promise<void>;
};

/** Something that is still to be said under an earlier key. */
type Omission = {
  /** The same on all devices of the person, so that readers have it once. */
  readonly id: string;
  readonly stream: string;
  readonly text: string;
  readonly options: MessageOptions;
  /** The newest words under that key. */
  readonly after: ChatMessage;
  /** The message that took them back. */
  readonly before: ChatMessage;
};

/** Relays may still show that another device of this person has said it. */
const FIRST_WAIT_MS = 5000;
const LONGEST_WAIT_MS = 60 * 60 * 1000;
/** A person may have taken back hundreds of messages. */
const BETWEEN_MS = 1000;

export function createTakeBack(context: ConversationContext, needs: TakeBackNeeds): TakeBack {
  const { clock, policy, streams, held, signal } = context;
  const { messages, canSend, say } = needs;
  const timer = createTimer(clock, sayAll);
  /** What readers refuse is not sent again and again. */
  const said = new Set<string>();
  let isSaying = false;
  let failures = 0;

  /** Null when there is no time left under that key at which readers would accept the message. */
  function timeFor({ after, before }: Omission, { leftAt }: ChatStream, device: string): number | null {
    const latest = Math.min(sentMs(before), (leftAt + 1) * 1000) - 1;
    let at = Math.min(sentMs(after) + 1000, latest);
    // readers leave out messages of a device that has sent too many around that time
    while (held.sentNear(device, secondOf(at)).length >= MAX_MESSAGES_A_MINUTE) at += MINUTE_SECONDS * 1000;
    return at > sentMs(after) && at <= latest ? at : null;
  }

  function next(): { readonly message: ChatMessage; readonly stream: ChatStream } | null {
    const writer = signal.aborted || !canSend() ? null : needs.writer();
    if (!writer) return null;
    const { credential, deviceSk, proof } = writer;
    const { pubkey: participant } = credential;
    const device = publicKeyOf(deviceSk);
    for (const omission of omissionsBy(participant, messages())) {
      const { id, text, options } = omission;
      const stream = said.has(id) ? null : streams.find(omission.stream);
      const sentAtMs = stream && !stream.lost && timeFor(omission, stream, device);
      if (!stream || !sentAtMs) continue;
      const sender = { id, participant, device, credential, proof, sentAt: secondOf(sentAtMs), sentAtMs };
      return { message: composeMessage(text, options, sender), stream };
    }
    return null;
  }

  async function sayAll(): Promise<void> {
    if (isSaying) return;
    isSaying = true;
    try {
      for (let each = next(); each; each = next()) {
        await say(each.message, each.stream);
        said.add(each.message.id);
        await pause(clock, BETWEEN_MS);
      }
      failures = 0;
    } catch (error) {
      if (!signal.aborted) {
        console.warn('What was taken back could not be taken back under an earlier key of the room yet:', error);
        timer.set(Math.min(FIRST_WAIT_MS * 2 ** ++failures, LONGEST_WAIT_MS));
      }
    }
    isSaying = false;
  }

  return {
    look(isSent = false) {
      // relays keep nothing of a quiet room for long
      if (policy?.quiet || streams.list.length + streams.older.length === 1) return;
      if (isSent) timer.setWithin(0);
      else timer.setOnce(FIRST_WAIT_MS);
    },
    close: timer.stop,
  };
}

const secondOf = (milliseconds: number) => Math.floor(milliseconds / 1000);

function omissionsBy(participant: string, messages: readonly ChatMessage[]): readonly Omission[] {
  const conversation = buildConversation(messages);
  const own = indexMessages(messages).byWriter.get(participant) ?? [];
  const changed = new Set(own.flatMap(({ replaces, retracts }) => replaces ?? retracts ?? []));
  return [...changed].flatMap((messageId) => {
    const entry = conversation.get(messageKey({ participant, messageId }));
    return entry ? omissionsOf(entry) : [];
  });
}

function omissionsOf({ original, edits, about }: ConversationEntry): readonly Omission[] {
  const versions = [original, ...edits];
  const retractions = about.filter(({ retracts }) => retracts !== undefined);
  const before = retractions[0] ?? edits.at(-1) ?? original;
  const told = new Set([before, ...retractions].map(({ stream }) => stream));
  /** The newest version under each other key. */
  const newest = new Map(versions.flatMap((version) => (told.has(version.stream) ? [] : [[version.stream, version]])));

  return [...newest].flatMap(([stream = '', after]) => {
    const omit = (text: string, options: MessageOptions) => {
      const id = toHex(sha256(`${stream}:${after.id}:${text}`)).slice(0, 32);
      return { id, stream, text, options, after, before };
    };
    if (retractions.length > 0) return omit(RETRACTED, { retracts: original.id });

    const text = after.text === before.text ? after.text : CORRECTED_LATER;
    const left = new Set(filesOf(before));
    const { attachments, artwork } = after;
    if (text === after.text && filesOf(after).every((file) => left.has(file))) return [];
    return omit(text, {
      replaces: original.id,
      attachments: attachments?.filter((file) => left.has(file.sha256)),
      artwork: artwork?.filter((file) => left.has(file.sha256)),
    });
  });
}

const filesOf = ({ attachments = [], artwork = [] }: ChatMessage): readonly string[] =>
  [...attachments, ...artwork].map((file) => file.sha256);
