import { type Clock, nowSeconds, type Seconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import type { Line } from '../nostr/bundled-subscriptions.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RelayDescription } from '../nostr/transport.ts';
import type { RoomPolicy } from '../room/access/room-policy.ts';
import { ASKED_BACK_SECONDS, type PastScope, type PresentScope } from '../room/epochs/past-epochs.ts';
import type { Expiry } from '../room/events/expiration.ts';
import { laneOfRelays } from '../room/links/relay-lanes.ts';
import { type ArchivePort, NO_ARCHIVE } from './archive-port.ts';
import { createChatStreams, streamOf } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import { type Arrival, createConversationHistory } from './conversation-history.ts';
import { type ConversationWriter, createConversationWriter, type Writer } from './conversation-writer.ts';
import type { DeliveryReceipt } from './delivery-receipt.ts';
import { createEarlyEvents, LONGEST_WAIT_SECONDS } from './early-events.ts';
import { parseChatEvent } from './envelope.ts';
import { createHeldMessages, WINDOW_MESSAGES } from './held-messages.ts';
import { createHiddenMessages, type HiddenMessages } from './hidden-messages.ts';
import { createLateWords, type LateWords, type LateWordsNeeds } from './late-words.ts';
import type { ChatMessage } from './message.ts';
import { createMessageIntake, type EventSource } from './message-intake.ts';
import type { PastPage } from './past-messages.ts';
import { createReceiptExchange, type ReceiptExchange } from './receipt-exchange.ts';
import { createSayAgain } from './say-again.ts';
import { createTakeBack } from './take-back.ts';

/** One conversation of a room, its own chat or a named channel, as this device sees it. */
export type ConversationLog = Pick<
  ConversationWriter,
  'prepare' | 'send' | 'setCredential' | 'setDisplayName' | 'countWaiting'
> & {
  /** The `d` tag of this conversation's events. It changes with the room's key. */
  readonly stream: string;
  readonly closed: boolean;
  readonly readOnly: boolean;
  /** Resolves when the relays have sent their stored events, or are no longer waited for. */
  readonly firstAnswer: Promise<void>;
  /** Resolves then, or earlier: when most have, and the others are away. What is not there may still come. */
  readonly enoughToShow: Promise<void>;
  /** Resolves when the log has the messages that this device keeps. Until then, `prepare` may allow too many within a minute. */
  readonly recalled: Promise<void>;
  /** Whether asking for older messages may bring some. */
  readonly hasOlder: boolean;
  /** The devices that have received each message. */
  readonly receipts: ReceiptExchange;
  /** In order of time, without messages of blocked people. The same array until it changes. */
  messages(): readonly ChatMessage[];
  /** The messages of blocked people. */
  readonly hidden: HiddenMessages;
  /** The listener is called once for a burst of changes. Returns a function that removes it. */
  onChange(listener: (messages: readonly ChatMessage[]) => void): () => void;
  /** The listener is called at once with each message that relays bring. Returns a function that removes it. */
  onArrival(listener: (arrival: Arrival) => void): () => void;
  /** Call this when a person was blocked or unblocked. */
  refreshPolicy(): void;
  /** Returns how many messages came. A second call during the first gets the same result. */
  loadOlder(limit?: number): Promise<number>;
  /**
   * Reads messages that are older than the log, for a search, and takes none into it. Each page says where the next one begins.
   * Rejects when they cannot be had.
   */
  readPast(until?: Seconds): Promise<PastPage>;
  /** The message in an event of this conversation. The event may not have been sent yet. */
  read(event: NostrEvent): ChatMessage | null;
  /**
   * Whether this device says a message of its own again, because the room had left the key under which it was sent: true once a relay has
   * it, null before. False for all other messages.
   */
  isSaidAgain(event: NostrEvent): boolean | null;
  /** Whether other members accept a message of this conversation, by the room's present keys and members. */
  readonly counts: LateWords['counts'];
  /**
   * The room has a new key, and this device has it or knows that it lacks it. Messages that were prepared for another key are
   * refused.
   */
  rekey(epoch: PresentScope, past: readonly PastScope[]): void;
  /** Closes the log permanently. May be called twice. */
  close(): void;
};

export type ConversationLogOptions = LateWordsNeeds & {
  readonly transport: Line;
  readonly clock: Clock;
  /** Without an archive, the log has only the messages that relays still hold. */
  readonly archive?: ArchivePort | undefined;
  readonly roomId: string;
  /** The room's present keys. At epoch 0 they are the room's own. */
  readonly epoch: PresentScope;
  /** The room's earlier keys. */
  readonly past?: readonly PastScope[] | undefined;
  /** Undefined for the room's own chat. */
  readonly channel?: string | undefined;
  /** Messages of people whom the policy does not admit are left out. */
  readonly policy?: RoomPolicy | undefined;
  /** The person whose log it is. */
  readonly reader?: string | undefined;
  /** Without a writer, the log only reads. */
  readonly writer?: Writer | undefined;
  /** The writer only confirms messages that have arrived, and never sends any of its own. */
  readonly silent?: boolean | undefined;
  /** For a log of unread messages: the time at which it begins. Without it, the log begins a month ago. */
  readonly since?: Seconds | undefined;
  /** The room's end, when it has one: relays may forget its messages then. */
  readonly expiresAt?: Expiry | undefined;
  readonly isBlocked?: ((participant: string) => boolean) | undefined;
  /** Whether a member was removed while this device was away. Their earlier messages may arrive only now. */
  readonly wasRemovedMeanwhile?: ((participant: string) => boolean) | undefined;
  /** False while this device lacks the room's present key: it continues to read, and sends nothing. */
  readonly canSend?: (() => boolean) | undefined;
  /**
   * Called with each valid message, perhaps more than once, also with those of blocked people. `isCurrent` says that it came
   * under the room's present key.
   */
  readonly onMessage?: ((message: ChatMessage, isCurrent: boolean) => void) | undefined;
  /**
   * The same for receipts under the room's present key, which come only while `receipts` are followed. Under an earlier one, a
   * removed member could send them for made-up people.
   */
  readonly onReceipt?: ((receipt: DeliveryReceipt) => void) | undefined;
  /** Called before a message is kept, with the id of the room's key that opens it. */
  readonly keepsUnder?: ((epoch: string) => void) | undefined;
};

const OLDER_PAGE = 100;

export function createConversationLog(options: ConversationLogOptions): ConversationLog {
  const { clock, roomId, channel, policy, canSend = () => true } = options;
  const life = new AbortController();
  const { signal } = life;
  const streams = createChatStreams(clock, channel);
  streams.move(options.epoch, options.past ?? []);
  const held = createHeldMessages(WINDOW_MESSAGES);
  const since = options.since ?? Math.max(0, nowSeconds(clock) - ASKED_BACK_SECONDS);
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
  const intake = createMessageIntake({
    held,
    since,
    open,
    isLate,
    keep: (...taken) => history.keep(...taken),
    lane: () => laneOf(options.transport.describe?.() ?? []),
  });
  const readAgain = () => history.recall(true);
  const early = createEarlyEvents<EventSource>(clock, { arrive: take, readAgain });
  const hidden = createHiddenMessages(clock, held, { arrive: (event) => take(event, 'relay'), readAgain });
  const writing = createConversationWriter(context, {
    writer: options.writer,
    messages,
    early: early.messages,
    canSend,
    recalled: () => history.recalled,
    onSent(event) {
      takeOwn(event);
      takeBack.look(streams.of(event) === streams.current);
    },
  });
  const again = createSayAgain(context, {
    isLate: (word) => isLate(word) && streams.list.some(({ id }) => id === word.stream),
    isOwn: (message) => !options.silent && writing.isOwn(message),
    canSend,
    say: (message) => writing.say(message),
  });
  const takeBack = createTakeBack(context, {
    writer: () => (options.silent ? null : writing.writer),
    messages,
    canSend,
    take(event, participant) {
      if (!intake.hasSeen(event) && read(event, 'own')?.participant === participant) takeOwn(event);
    },
    say: writing.say,
  });
  const receipts = createReceiptExchange(context, {
    writer: () => (canSend() ? writing.writer : null),
    onReceipt(receipt) {
      if (receipt.stream === streams.current.id) options.onReceipt?.(receipt);
    },
    isLeftOut: (participant) => isBlockedPerson(participant) || Boolean(options.isRemoved?.(participant)),
  });
  const history = createConversationHistory(context, {
    intake,
    isUnreadOnly: options.since !== undefined,
    take,
    show,
    onChange: changed,
    onArrival: arrivals.tell,
    keepsUnder: options.keepsUnder,
  });

  function take(event: NostrEvent, source: EventSource): void {
    if (intake.take(event, source)) changed();
  }

  function takeOwn(event: NostrEvent): void {
    // what is said under an earlier key belongs between older messages, and must not displace the oldest of them
    if (streams.of(event) !== streams.current) held.grow(1);
    take(event, 'own');
  }

  function read(event: NostrEvent, source: EventSource = 'relay', secondsAhead = LONGEST_WAIT_SECONDS) {
    const isFromHere = source === 'archive' || source === 'own';
    const stream = isFromHere ? streams.find(streamOf(event)) : streams.of(event);
    if (!stream) return null;
    const message = parseChatEvent(event, {
      roomId,
      stream,
      channel,
      policy,
      now: nowSeconds(clock),
      secondsAhead,
      // the transport has verified the event, or this device has just signed it
      verify: () => true,
      // the archive holds only events that were checked here before
      ...(source === 'archive' && { verifyPass: () => true }),
    });
    return message && { ...message, stream: stream.id };
  }

  /** Null for an invalid message, undefined for one that is too early and will be read again. */
  function open(event: NostrEvent, source: EventSource): ChatMessage | null | undefined {
    if (early.has(event)) return undefined;
    const message = read(event, source, Number.POSITIVE_INFINITY);
    if (!message) return null;
    // this computer's clock may be behind by years, and then nothing can be said of the message yet
    if (message.sentAt > nowSeconds(clock) + LONGEST_WAIT_SECONDS) {
      early.holdBack(event, message, source);
      return undefined;
    }
    const isOut = isLeftOut(message, source);
    if (!isOut) options.onMessage?.(message, isCurrent(message));
    if (isOut || isHidden(message)) {
      // the message may become valid when its sender is admitted or unblocked, or when another rekey wins
      if (source !== 'archive') history.leftOut(message.stream);
      return isOut ? null : hidden.take(event, message);
    }
    // a message of this device stays at the time at which it was written
    return !writing.isOwn(message) && early.holdBack(event, message, source) ? undefined : message;
  }

  const isCurrent = ({ stream }: ChatMessage) => stream === streams.current.id;

  const isLeftOut = (message: ChatMessage, source: EventSource) =>
    (!isCurrent(message) && isFromOutside(message, source)) || !stays(message);

  function show(event: NostrEvent, source: EventSource): ChatMessage | null {
    const message = read(event, source);
    return message && !isLeftOut(message, source) && !isHidden(message) ? message : null;
  }

  /** A removed member could write such a message now and date it back. */
  function isFromOutside({ participant, stream = '' }: ChatMessage, source: EventSource): boolean {
    if (!options.isRemoved?.(participant) || source === 'archive') return false;
    if (source === 'live') return true;
    return !options.wasRemovedMeanwhile?.(participant) && !streams.find(stream)?.isCatchingUp;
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
      // when the list cannot be read, the sender counts as blocked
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
    takeBack.look();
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
    enoughToShow: history.enoughToShow,
    get recalled() {
      return history.recalled;
    },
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
    readPast: history.readPast,
    prepare: writing.prepare,
    send: writing.send,
    countWaiting: writing.countWaiting,
    read(event) {
      const message = read(event);
      return message && !isHidden(message) ? message : null;
    },
    counts,
    isSaidAgain(event) {
      const sent = read(event);
      const here = sent && held.list.find(({ id }) => id === sent.id);
      if (!here) return false;
      if (again.isDue(here)) return null;
      if (here.stream === sent.stream) return false;
      return here.lane ? true : null;
    },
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
      takeBack.close();
      receipts.close();
      history.close();
      listeners.clear();
      arrivals.clear();
      streams.wipe();
    },
  };
}

/** A message lies on all relays of its conversation, whichever of them has delivered it here. */
function laneOf(relays: readonly RelayDescription[]): NonNullable<ChatMessage['lane']> {
  const circle = relays.filter((relay) => relay.circle).map(({ url }) => url);
  const lane = laneOfRelays(
    relays.map(({ url }) => url),
    circle,
  );
  return lane === 'sheltered' ? lane : 'public';
}
