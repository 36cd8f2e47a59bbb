import { type Clock, nowSeconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import type { Line } from '../nostr/bundled-subscriptions.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RoomPolicy } from '../room/access/room-policy.ts';
import type { PastScope, PresentScope } from '../room/epochs/past-epochs.ts';
import type { Expiry } from '../room/events/expiration.ts';
import { type ArchivePort, NO_ARCHIVE } from './archive-port.ts';
import { createChatStreams } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import { type Arrival, createConversationHistory } from './conversation-history.ts';
import { type ConversationWriter, createConversationWriter, type Writer } from './conversation-writer.ts';
import { createEarlyEvents, LONGEST_WAIT_SECONDS } from './early-events.ts';
import { parseChatEvent } from './envelope.ts';
import { createHeldMessages, WINDOW_MESSAGES } from './held-messages.ts';
import { createHiddenMessages, type HiddenMessages } from './hidden-messages.ts';
import { createLateWords, type LateWords, type LateWordsNeeds } from './late-words.ts';
import type { ChatMessage } from './message.ts';
import { createMessageIntake, type EventSource } from './message-intake.ts';
import { createReceiptExchange, type ReceiptExchange } from './receipt-exchange.ts';
import { createSayAgain } from './say-again.ts';

/** One conversation of a room, its own chat or a named channel, as this device sees it. */
export type ConversationLog = Pick<ConversationWriter, 'prepare' | 'send' | 'setCredential' | 'setDisplayName'> & {
  /** The `d` tag of this conversation's events. It changes with the room's key. */
  readonly stream: string;
  readonly closed: boolean;
  readonly readOnly: boolean;
  /** Resolves when the relays have sent what they hold, or are not waited for any longer. */
  readonly firstAnswer: Promise<void>;
  /** Whether asking for older messages may bring some. */
  readonly hasOlder: boolean;
  /** Whose devices have its messages. */
  readonly receipts: ReceiptExchange;
  /** In order of time, without those of blocked people. The same array until something changes. */
  messages(): readonly ChatMessage[];
  /** Of blocked people. */
  readonly hidden: HiddenMessages;
  /** Told once for a burst of changes. Gives the end of the subscription. */
  onChange(listener: (messages: readonly ChatMessage[]) => void): () => void;
  /** Told of each message that relays bring, at once. Gives the end of the subscription. */
  onArrival(listener: (arrival: Arrival) => void): () => void;
  /** Somebody was blocked or unblocked. */
  refreshPolicy(): void;
  /** Gives how many came. A second call while one runs gets the same answer. */
  loadOlder(limit?: number): Promise<number>;
  /** The message in an event of this conversation, also of one that was never sent. */
  read(event: NostrEvent): ChatMessage | null;
  /** Whether others heed words of this conversation, by the room's keys and members as they are now. */
  readonly counts: LateWords['counts'];
  /** The room has moved, and this device as far as it can. What was prepared for another key is refused. */
  rekey(epoch: PresentScope, past: readonly PastScope[]): void;
  /** For good. May be called twice. */
  close(): void;
};

export type ConversationLogOptions = LateWordsNeeds & {
  readonly transport: Line;
  readonly clock: Clock;
  /** Without it, the log knows only what relays still have. */
  readonly archive?: ArchivePort | undefined;
  readonly roomId: string;
  /** The room's keys as they stand now; at epoch 0 the room's own. */
  readonly epoch: PresentScope;
  /** Those that it had before. */
  readonly past?: readonly PastScope[] | undefined;
  /** Without it, the room's own chat. */
  readonly channel?: string | undefined;
  /** Messages of people whom it does not admit are left out. */
  readonly policy?: RoomPolicy | undefined;
  /** Whose log it is. */
  readonly reader?: string | undefined;
  /** Without it, the log only reads. */
  readonly writer?: Writer | undefined;
  /** The writer only confirms what has arrived: nothing is said here that nobody asked for. */
  readonly silent?: boolean | undefined;
  /** Where the log begins that shows only what is unread, in whole seconds. Without it, a month ago. */
  readonly since?: number | undefined;
  /** The room's end in whole seconds, when it has one: relays may forget its messages then. */
  readonly expiresAt?: Expiry | undefined;
  readonly isBlocked?: ((participant: string) => boolean) | undefined;
  /** They were removed while this device was away. It may hear only now what they had said until then. */
  readonly wasRemovedMeanwhile?: ((participant: string) => boolean) | undefined;
  /** False while the room has a key that this device does not hold: it reads on, and sends nothing. */
  readonly canSend?: (() => boolean) | undefined;
  /** Told of whatever counts, more than once, also from blocked people. `isCurrent`: it came under the room's present key. */
  readonly onMessage?: ((message: ChatMessage, isCurrent: boolean) => void) | undefined;
};

const WINDOW_SECONDS = 30 * 24 * 60 * 60;
const OLDER_PAGE = 100;

export function createConversationLog(options: ConversationLogOptions): ConversationLog {
  const { clock, roomId, channel, policy, canSend = () => true } = options;
  const life = new AbortController();
  const { signal } = life;
  const streams = createChatStreams(clock, channel);
  streams.move(options.epoch, options.past ?? []);
  const held = createHeldMessages(WINDOW_MESSAGES);
  const since = options.since ?? nowSeconds(clock) - WINDOW_SECONDS;
  const context: ConversationContext = {
    transport: options.transport,
    archive: options.archive ?? NO_ARCHIVE,
    clock,
    roomId,
    channel,
    policy,
    expiresAt: options.expiresAt,
    reader: options.reader,
    since,
    streams,
    held,
    signal,
  };
  const listeners = createListeners<[messages: readonly ChatMessage[]]>('conversation');
  const arrivals = createListeners<[arrival: Arrival]>('arrivals in a conversation');
  let shown: readonly ChatMessage[] | null = null;
  let isTelling = false;
  let olderPage: Promise<number> | null = null;

  const { isLate, counts } = createLateWords(context, options);
  const intake = createMessageIntake({ held, since, open, isLate, keep: (...taken) => history.keep(...taken) });
  const early = createEarlyEvents(clock, (event) => take(event, 'relay'));
  const hidden = createHiddenMessages(clock, held, (event) => take(event, 'relay'));
  const writing = createConversationWriter(context, {
    writer: options.writer,
    messages,
    early: early.messages,
    canSend,
    onSent: (event) => take(event, 'own'),
  });
  const again = createSayAgain(context, {
    isLate,
    isOwn: (message) => !options.silent && writing.isOwn(message),
    canSend,
    say: writing.repeat,
  });
  const receipts = createReceiptExchange(context, {
    writer: () => (canSend() ? writing.writer : null),
    isLeftOut: (participant) => isBlockedPerson(participant) || Boolean(options.isRemoved?.(participant)),
  });
  const history = createConversationHistory(context, {
    intake,
    isUnreadOnly: options.since !== undefined,
    take,
    onChange: changed,
    onArrival: arrivals.tell,
  });

  function take(event: NostrEvent, source: EventSource): void {
    if (intake.take(event, source)) changed();
  }

  function read(event: NostrEvent, source: EventSource = 'relay') {
    const stream = streams.of(event);
    if (!stream) return null;
    const message = parseChatEvent(event, {
      roomId,
      stream,
      channel,
      policy,
      now: nowSeconds(clock),
      secondsAhead: LONGEST_WAIT_SECONDS,
      // the transport has verified the event, or this device has just signed it
      verify: () => true,
      // the archive takes only what was read here before
      ...(source === 'archive' && { verifyPass: () => true }),
    });
    return message && { ...message, stream: stream.id };
  }

  /** Null for what does not count, undefined for what is too early and comes again. */
  function open(event: NostrEvent, source: EventSource): ChatMessage | null | undefined {
    if (early.has(event)) return undefined;
    const message = read(event, source);
    if (!message) return null;
    const isCurrent = message.stream === streams.current.id;
    const isOut = (!isCurrent && isFromOutside(message, source)) || !stays(message);
    if (!isOut) options.onMessage?.(message, isCurrent);
    if (isOut || isHidden(message)) {
      // people are let in and unblocked, and of two changes of the key one loses: then it may count
      if (source !== 'archive') history.leftOut(message.stream);
      return isOut ? null : hidden.take(event, message);
    }
    // what this device has said stands where it was written
    return !writing.isOwn(message) && early.holdBack(event, message) ? undefined : message;
  }

  /** Whoever was removed may write such a thing now, and date it back. */
  function isFromOutside({ participant }: ChatMessage, source: EventSource): boolean {
    if (!options.isRemoved?.(participant) || source === 'archive') return false;
    return source === 'live' || !options.wasRemovedMeanwhile?.(participant);
  }

  function stays(message: ChatMessage): boolean {
    return again.isDue(message) || counts(message);
  }

  function isHidden({ participant, speaker }: ChatMessage): boolean {
    return isBlockedPerson(participant) || (speaker !== undefined && isBlockedPerson(speaker));
  }

  function isBlockedPerson(participant: string): boolean {
    try {
      return options.isBlocked?.(participant) ?? false;
    } catch {
      // a list that cannot be read must not let a blocked person through
      return true;
    }
  }

  function messages(): readonly ChatMessage[] {
    shown ??= held.list.filter((message) => !isHidden(message));
    return shown;
  }

  /** Events come in bursts, and each one would draw the whole conversation again. */
  function changed(): void {
    shown = null;
    if (isTelling) return;
    isTelling = true;
    queueMicrotask(() => {
      isTelling = false;
      listeners.tell(messages());
    });
  }

  return {
    get stream() {
      return streams.current.id;
    },
    get closed() {
      return signal.aborted;
    },
    readOnly: !options.writer,
    firstAnswer: history.firstAnswer,
    get hasOlder() {
      return history.hasOlder;
    },
    receipts,
    messages,
    hidden,
    onChange: listeners.add,
    onArrival: arrivals.add,
    refreshPolicy: changed,
    loadOlder(limit = OLDER_PAGE) {
      olderPage ??= history.loadOlder(limit).finally(() => {
        olderPage = null;
      });
      return olderPage;
    },
    prepare: writing.prepare,
    send: writing.send,
    read(event) {
      const message = read(event);
      return message && !isHidden(message) ? message : null;
    },
    counts,
    setCredential: writing.setCredential,
    setDisplayName: writing.setDisplayName,
    rekey(epoch, past) {
      if (signal.aborted) return;
      streams.move(epoch, past);
      intake.judgeAnew(stays);
      changed();
      history.recall();
      receipts.move();
    },
    close() {
      if (signal.aborted) return;
      life.abort();
      early.close();
      hidden.close();
      again.close();
      receipts.close();
      history.close();
      listeners.clear();
      arrivals.clear();
      streams.wipe();
    },
  };
}
