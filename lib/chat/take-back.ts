import { toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { pause } from '../flow/clock.ts';
import { createTimer } from '../flow/timer.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { type ChatStream, filterOf } from './chat-streams.ts';
import { composeMessage, type MessageOptions } from './compose-message.ts';
import type { ConversationContext } from './conversation-context.ts';
import { buildConversation, type ConversationEntry, type ConversationView } from './conversation-view.ts';
import type { Writer } from './conversation-writer.ts';
import { MAX_MESSAGES_A_MINUTE, MINUTE_SECONDS } from './held-messages.ts';
import { type ChatMessage, CORRECTED_LATER, messageKey, RETRACTED, sentMs } from './message.ts';
import { indexMessages } from './message-index.ts';
import { newestStored } from './stored-page.ts';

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
  /** Takes an event of an earlier key into the log when that person has sent it. */
  take(event: NostrEvent, participant: string): void;
  say(message: ChatMessage, stream: ChatStream): Promise<void>;
};

/** An omission as a message, and where it is to be said. */
type Due = { readonly message: ChatMessage; readonly stream: ChatStream; readonly omission: Omission };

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

/** An omission is dated so long after the words that it takes back. */
const AFTER_MS = 1000;
/** Another device may have had to date it some minutes later: see `timeFor`. */
const LATER_SECONDS = 600;
const PAGE = 500;
/** The log first gets what relays have. */
const FIRST_WAIT_MS = 5000;
const LONGEST_WAIT_MS = 60 * 60 * 1000;
/** A person may have taken back hundreds of messages. */
const BETWEEN_MS = 1000;

const NONE: readonly never[] = [];

export function createTakeBack(context: ConversationContext, needs: TakeBackNeeds): TakeBack {
  const { transport, clock, policy, streams, held, signal } = context;
  const { messages, canSend, take, say } = needs;
  const timer = createTimer(clock, sayAll);
  /** What readers refuse is not sent again and again. */
  const said = new Set<string>();
  /** The ids of retractions and corrections that this device has just sent, and of omissions that relays did not have when asked. */
  const unsaid = new Set<string>();
  /** Relays may refuse old dates, and accept the others. */
  const refused = new Set<string>();
  /** The person's messages, when none of them needed an omission. Looking through all of them takes milliseconds. */
  let settled: readonly ChatMessage[] | null = null;
  let isSaying = false;
  let failures = 0;

  /** Null when there is no time left under that key at which readers would accept the message. */
  function timeFor({ after, before }: Omission, { leftAt }: ChatStream, device: string): number | null {
    const latest = Math.min(sentMs(before), (leftAt + 1) * 1000) - 1;
    let at = Math.min(sentMs(after) + AFTER_MS, latest);
    // readers leave out messages of a device that has sent too many around that time
    while (held.sentNear(device, secondOf(at)).length >= MAX_MESSAGES_A_MINUTE) at += MINUTE_SECONDS * 1000;
    return at > sentMs(after) && at <= latest ? at : null;
  }

  const saidBy = ({ credential }: Writer): readonly ChatMessage[] =>
    indexMessages(messages()).byWriter.get(credential.pubkey) ?? NONE;

  function next(): Due | null {
    const writer = signal.aborted || !canSend() ? null : needs.writer();
    if (!writer) return null;
    const own = saidBy(writer);
    if (own === settled) return null;
    const { credential, deviceSk, proof } = writer;
    const { pubkey: participant } = credential;
    const device = publicKeyOf(deviceSk);
    for (const omission of omissionsBy(own, buildConversation(messages()))) {
      const { id, text, options } = omission;
      const stream = said.has(id) || refused.has(id) ? null : streams.find(omission.stream);
      const sentAtMs = stream && !stream.lost && timeFor(omission, stream, device);
      if (!stream || !sentAtMs) continue;
      const sender = { id, participant, device, credential, proof, sentAt: secondOf(sentAtMs), sentAtMs };
      return { message: composeMessage(text, options, sender), stream, omission };
    }
    if (refused.size === 0) settled = own;
    return null;
  }

  async function sayOnce({ message, stream, omission }: Due): Promise<void> {
    const { after, before } = omission;
    if (unsaid.has(before.id) || unsaid.delete(message.id)) {
      await say(message, stream);
      said.add(message.id);
      failures = 0;
      await pause(clock, BETWEEN_MS);
    } else {
      // another window or device of this person may have said it, and so may this one, when its disk was full
      const filter = {
        ...filterOf([stream]),
        since: after.sentAt,
        until: message.sentAt + LATER_SECONDS,
        limit: PAGE,
      };
      const { events } = await newestStored(transport, filter, signal, { urgency: 'past', mostAreEnough: true });
      for (const event of events) take(event, message.participant);
      unsaid.add(message.id);
    }
  }

  const tryLater = () => timer.set(Math.min(FIRST_WAIT_MS * 2 ** failures, LONGEST_WAIT_MS));

  async function sayAll(): Promise<void> {
    if (isSaying) return;
    isSaying = true;
    let due: Due | null = null;
    try {
      for (due = next(); due; due = next()) await sayOnce(due);
      if (refused.size > 0) tryLater();
      refused.clear();
    } catch (error) {
      if (!signal.aborted) {
        console.warn('What was taken back could not be taken back under an earlier key of the room yet:', error);
        if (due) refused.add(due.message.id);
        failures++;
        tryLater();
      }
    }
    isSaying = false;
  }

  return {
    look(isSent = false) {
      // relays keep nothing of a quiet room for long
      if (policy?.quiet || streams.list.length + streams.older.length === 1) return;
      const writer = isSent ? needs.writer() : null;
      const newest = writer && saidBy(writer).at(-1);
      if (newest?.replaces ?? newest?.retracts) {
        unsaid.add(newest.id);
        timer.setWithin(0);
      } else timer.setOnce(FIRST_WAIT_MS);
    },
    close: timer.stop,
  };
}

/** How many times the writer has corrected the message, without what was repeated under earlier keys. */
export function countCorrections({ original, edits }: Pick<ConversationEntry, 'original' | 'edits'>): number {
  const repeatedAt = new Set([original, ...edits].map((version) => sentMs(version) + AFTER_MS));
  return edits.filter((edit) => edit.text !== CORRECTED_LATER && !repeatedAt.has(sentMs(edit))).length;
}

const secondOf = (milliseconds: number) => Math.floor(milliseconds / 1000);

/** The newest first: the person may close the program soon. */
function omissionsBy(own: readonly ChatMessage[], conversation: ConversationView): readonly Omission[] {
  const changed = own.toReversed().flatMap(({ participant, replaces, retracts }) => {
    const messageId = replaces ?? retracts;
    return messageId === undefined ? [] : messageKey({ participant, messageId });
  });
  return [...new Set(changed)].flatMap((key) => {
    const entry = conversation.get(key);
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
      const id = toHex(sha256([stream, after.id, text, ...filesOf(options)].join(':'))).slice(0, 32);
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

const filesOf = ({ attachments = [], artwork = [] }: Pick<ChatMessage, 'attachments' | 'artwork'>): readonly string[] =>
  [...attachments, ...artwork].map((file) => file.sha256);
