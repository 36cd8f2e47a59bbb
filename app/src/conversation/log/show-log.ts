import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { buildConversation, type ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { type ChatMessage, messageKey, refOf } from '../../../../lib/chat/message.ts';
import { type Clock, every, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Conversation } from '../conversation.ts';
import type { ConversationDelivery } from '../delivery/follow-delivery.ts';
import type { News } from '../news.ts';
import type { RoomNotes } from '../notes/room-notes.ts';
import { createArrivals } from './arrivals.ts';
import { canStay, moveStretch, NEWEST } from './drawn-stretch.ts';
import { isInSight } from './in-sight.ts';
import { createPlaceKeeper, type KeptPlace } from './kept-place.ts';
import { createLogContent } from './log-content.ts';
import type { RowActions } from './message-row.tsx';
import { createNewMessages } from './new-messages.ts';
import { loadOlderOnDemand } from './older-messages.ts';
import { createReadingPosition } from './reading-position.ts';
import { clearLog, renderLog } from './render-log.tsx';

export type LogNeeds = {
  /** What scrolls, and the log in it. */
  readonly viewport: HTMLElement;
  readonly log: HTMLElement;
  /** Where new messages are read out. */
  readonly arrivals: HTMLElement;
  readonly clock: Clock;
  readonly invite: () => void;
  readonly joinRule: () => string | null;
  /** Who else can read a private chat, as a sentence. */
  readonly readers: () => string | null;
  /** Puts the focus into the message field. */
  readonly write: () => void;
};

/** What the log needs of a conversation, and of what is known beside it. */
export type LogSubject = {
  readonly conversation: Pick<
    Conversation,
    'me' | 'people' | 'photoOf' | 'addressOf' | 'onPeople' | 'connection' | 'intro'
  > & {
    readonly log: Pick<ConversationLog, 'stream' | 'messages' | 'onChange' | 'enoughToShow' | 'hasOlder' | 'loadOlder'>;
  };
  readonly delivery: Pick<ConversationDelivery, 'members' | 'isQuiet' | 'stateOf' | 'delivered' | 'onChange'>;
  readonly notes: Pick<RoomNotes, 'all' | 'onChange'>;
  /** Null where nobody notes how far people read. */
  readonly news: (() => News) | null;
  /** Null where nobody keeps where people stopped reading. */
  readonly place: KeptPlace | null;
};

/** What the person can do with a message there. */
export type ConversationActions = Omit<RowActions, 'toggle' | 'jumpTo' | 'whoIs'>;

export type ShownLog = {
  /** Leads the person to a message, by its `messageKey`. `isAtOnce`: the log has just opened, and moves by itself. */
  jumpTo(key: string, isAtOnce?: boolean): void;
  /** May come after the next conversation's beginning. */
  close(): void;
  /** For the arrow keys, which go on from there. */
  focusLatest(): void;
};

/** The first of a burst of changes is drawn at once, the others together. */
const BURST_MS = 40;
const HALF_MINUTE_MS = 30_000;
const TARGET_MS = 2000;

/** Shows one conversation at a time. */
export function createLogScreen({ viewport, log, arrivals, clock, invite, joinRule, readers, write }: LogNeeds) {
  let endShown = () => {};
  /** Long messages that somebody opened stay open for as long as the page does. */
  const open = new Set<string>();

  return function showConversationLog(subject: LogSubject, messageActions: ConversationActions): ShownLog {
    const { conversation, delivery, notes, news, place } = subject;
    const { log: chat, me, photoOf, connection } = conversation;
    endShown();
    const content = createLogContent(subject, clock);
    const fresh = createNewMessages({ viewport, log, news, clock });
    let isAnswered = false;
    let messages: readonly ChatMessage[] = [];
    let reader = content.readerOf(messages);
    let stretch = moveStretch(messages, NEWEST, NEWEST);
    let newest: ConversationEntry | null = null;
    let hasUnseen = false;
    let target: string | null = null;
    let forgetTarget = () => {};

    const elementOf = (key: string) => [...log.children].find((row) => row.getAttribute('data-key') === key);
    const position = createReadingPosition({
      viewport,
      log,
      held: fresh.heldElement,
      onMove() {
        fresh.checkPassed();
        keeper.moved();
        const isUpToDate = hasUnseen && position.isAtLatest;
        if (isUpToDate) hasUnseen = false;
        if (isUpToDate || !canStay(stretch, readingAt())) paint();
      },
    });
    const keeper = createPlaceKeeper({ kept: place, position, chat, clock });
    const openedAt = nowSeconds(clock);
    const older = loadOlderOnDemand({ viewport, conversation: chat, clock });
    const announcer = createArrivals(arrivals, clock);
    const actions = {
      ...messageActions,
      whoIs: { photoOf, addressOf: (participant: string) => conversation.addressOf?.(participant) ?? null },
      invite() {
        // the dialog gives the focus back to where it was, and the pressed button may be gone by then
        write();
        invite();
      },
      joinRule,
      readers,
      write,
      toggle(key: string) {
        const isOpen = open.delete(key);
        if (!isOpen) open.add(key);
        position.unfold(drawStretch);
        // whoever has read to its end would be left far below it
        if (isOpen) elementOf(key)?.scrollIntoView({ block: 'nearest' });
      },
      jumpTo(key: string, isAtOnce = false) {
        forgetTarget();
        keeper.forget();
        if (messages !== chat.messages()) draw();
        const sentAt = buildConversation(messages).get(key)?.original.sentAt;
        if (sentAt === undefined) return;
        const around = moveStretch(messages, sentAt, stretch.middle);
        const isFar = around.middle !== stretch.middle;
        stretch = around;
        target = key;
        position.unfold(drawStretch);
        forgetTarget = clock.later(() => {
          target = null;
          paint();
        }, TARGET_MS);
        const isCalm = log.ownerDocument.defaultView?.matchMedia('(prefers-reduced-motion: reduce)').matches;
        const row = elementOf(key) as HTMLElement | undefined;
        row?.focus({ preventScroll: true });
        row?.scrollIntoView({ block: 'center', behavior: isCalm || isFar || isAtOnce ? 'auto' : 'smooth' });
      },
      toLatest() {
        // where the new messages begin, and from there to their end
        const first = fresh.heldElement();
        if (first && isInSight(viewport, first)) fresh.pass();
        position.follow();
        paint();
        // the button that was pressed goes away
        viewport.focus({ preventScroll: true });
      },
    };
    /** A stretch moves on before its end is in sight. Whoever gets there has jumped, and wants to see the newest. */
    const readingAt = () =>
      position.isFollowing
        ? (fresh.held?.original.sentAt ?? NEWEST)
        : Number(position.place?.line.getAttribute('data-at') ?? stretch.middle);
    const drawStretch = () => {
      const isWaiting = !isAnswered || !connection.connected;
      const { intro } = conversation;
      const said = content.of(messages, stretch, reader);
      renderLog(
        log,
        { ...said, photoOf, open, target, unread: fresh.line?.key ?? null, hasUnseen, isWaiting, intro },
        actions,
      );
    };
    const paint = () => {
      stretch = moveStretch(messages, readingAt(), stretch.middle);
      position.keep(drawStretch);
    };
    const toEnd = () => {
      fresh.pass();
      position.follow();
    };

    function draw(): void {
      fresh.checkPassed();
      const last = newest;
      messages = chat.messages();
      reader = content.readerOf(messages);
      newest = newestOf(messages);
      fresh.look(messages, newest, isAnswered);
      const isOther = newest !== null && newest.key !== last?.key;
      // whoever writes wants to see it stand there
      const isWritten = newest !== null && newest.original.participant === me && newest.original.sentAt >= openedAt;
      if (isOther && last && isWritten) toEnd();
      paint();
      const back = keeper.next(messages, isAnswered);
      if (back) returnTo(back.message, back.offset);
      // what came in is missed only if it cannot be seen now; a log that cannot follow has left some of it below
      const isLeftBelow = !position.isAtLatest && (hasUnseen || isOther || position.isFollowing);
      if (fresh.moveLine() || isLeftBelow !== hasUnseen) {
        hasUnseen = isLeftBelow;
        paint();
      }
      announcer.announce(messages, reader);
      older.fill();
    }

    function returnTo(message: ChatMessage, offset: number): void {
      stretch = moveStretch(messages, message.sentAt, stretch.middle);
      position.keep(drawStretch);
      const line = elementOf(messageKey(refOf(message)));
      if (line) position.goTo(line, offset);
    }

    const drawSoon = atMostEvery(BURST_MS, clock, draw);
    const endings = [
      keeper.close,
      chat.onChange(drawSoon.ask),
      conversation.onPeople(drawSoon.ask),
      delivery.onChange(() => {
        content.receiptsChanged();
        drawSoon.ask();
      }),
      notes.onChange(drawSoon.ask),
      // times of day become dates at midnight, and agents are waited for no longer
      every(clock, HALF_MINUTE_MS, drawSoon.ask),
      connection.onConnection(drawSoon.ask),
      drawSoon.close,
      () => forgetTarget(),
      position.close,
      older.close,
      announcer.close,
      () => clearLog(log),
    ];
    drawSoon.ask();
    void chat.enoughToShow.then(() => {
      isAnswered = true;
      if (endings.length > 0) drawSoon.ask();
    });

    const end = () => {
      for (const each of endings.splice(0)) each();
    };
    endShown = end;
    const focusLatest = () => {
      toEnd();
      paint();
      (log.querySelector('.msg[tabindex="0"]') as HTMLElement | null)?.focus();
    };
    return { jumpTo: actions.jumpTo, focusLatest, close: end };
  };
}

function newestOf(messages: readonly ChatMessage[]): ConversationEntry | null {
  const { entryOf } = buildConversation(messages);
  const newest = messages.findLast((message) => entryOf(message) !== null);
  return newest ? entryOf(newest) : null;
}

/** Runs at once after a pause, and within a burst once in a while. */
function atMostEvery(milliseconds: number, clock: Clock, run: () => void) {
  let stop: (() => void) | null = null;
  let isAsked = false;

  function ask(): void {
    isAsked = true;
    if (stop) return;
    isAsked = false;
    stop = clock.later(() => {
      stop = null;
      if (isAsked) ask();
    }, milliseconds);
    run();
  }

  return { ask, close: () => stop?.() };
}
