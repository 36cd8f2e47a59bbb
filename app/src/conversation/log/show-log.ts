import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { NamedMember } from '../../../../lib/chat/mentions.ts';
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { everybodyIn } from '../../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { type CalledAgent, receiptHints } from '../delivery/receipt-hints.ts';
import type { RoomDelivery } from '../delivery/room-delivery.ts';
import type { RoomNotes } from '../notes/room-notes.ts';
import { createArrivals } from './arrivals.ts';
import { deliveryMarks } from './delivery-marks.ts';
import { moveStretch, NEWEST } from './drawn-stretch.ts';
import { messageRows } from './log-model.ts';
import type { RowActions } from './message-row.tsx';
import { loadOlderOnDemand } from './older-messages.ts';
import { labelPeople } from './person-label.ts';
import { createReadingPosition } from './reading-position.ts';
import { clearLog, type LogContent, renderLog } from './render-log.tsx';

export type LogNeeds = {
  /** What scrolls, and the log in it. */
  readonly viewport: HTMLElement;
  readonly log: HTMLElement;
  /** Where new messages are read out. */
  readonly arrivals: HTMLElement;
  readonly clock: Clock;
  readonly invite: () => void;
};

/** What the log needs of a joined room. */
export type ShownSession = Pick<RoomSession, 'participant'> & {
  onChange(listener: () => void): () => void;
  participants(): readonly (NamedMember & CalledAgent)[];
  readonly chat: Pick<ConversationLog, 'messages' | 'onChange' | 'firstAnswer' | 'hasOlder' | 'loadOlder'>;
};

/** One room's conversation, and what is known beside it. */
export type LogRoom = {
  readonly session: ShownSession;
  readonly transport: Pick<PoolView, 'connected' | 'onConnection'>;
  readonly delivery: Pick<RoomDelivery, 'members' | 'isQuiet' | 'stateOf' | 'delivered' | 'onChange'>;
  readonly notes: Pick<RoomNotes, 'all' | 'onChange'>;
};

/** What the person can do with a message there. */
export type LogActions = Pick<RowActions, 'message' | 'copy' | 'receive' | 'delivery'>;

export type ShownLog = {
  /** Leads the person to a message, by its `messageKey`. */
  jumpTo(key: string): void;
  /** May come after the next room's beginning. */
  close(): void;
  /** For the arrow keys, which go on from there. */
  focusLatest(): void;
};

/** The first of a burst of changes is drawn at once, the others together. */
const BURST_MS = 40;
const HALF_MINUTE_MS = 30_000;
const TARGET_MS = 2000;

/** Shows one room's conversation at a time. */
export function createLogScreen({ viewport, log, arrivals, clock, invite }: LogNeeds) {
  let endShown = () => {};
  /** Long messages that somebody opened stay open for as long as the page does. */
  const open = new Set<string>();

  return function showConversationLog({ session, transport, delivery, notes }: LogRoom, given: LogActions): ShownLog {
    const { participant, participants, onChange, chat } = session;
    endShown();
    let isAnswered = false;
    let content: LogContent = { rows: [], notes: [], delivery: new Map(), hints: new Map(), nowMs: clock.nowMs() };
    /** Also those who have left since the room was opened. */
    const agents = new Map<string, CalledAgent>();
    let stretch = { from: 0, to: 0, middle: NEWEST };
    let hasNews = false;
    let target: string | null = null;
    let forgetTarget = () => {};

    const place = createReadingPosition(viewport, log, () => {
      const isUpToDate = hasNews && place.isAtLatest;
      if (isUpToDate) hasNews = false;
      if (isUpToDate || stretchNow().middle !== stretch.middle) paint();
    });
    const older = loadOlderOnDemand({ viewport, conversation: chat, clock });
    const ears = createArrivals(arrivals, clock);
    const elementOf = (key: string) => [...log.children].find((row) => row.getAttribute('data-key') === key);
    const actions = {
      ...{ ...given, invite },
      toggle(key: string) {
        const isOpen = open.delete(key);
        if (!isOpen) open.add(key);
        place.unfold(drawRows);
        // whoever has read to its end would be left far below it
        if (isOpen) elementOf(key)?.scrollIntoView({ block: 'nearest' });
      },
      jumpTo(key: string) {
        forgetTarget();
        const sentAt = content.rows.find((row) => row.key === key)?.sentAt;
        if (sentAt === undefined) return;
        const around = moveStretch(content.rows, sentAt, stretch);
        const isFar = around.middle !== stretch.middle;
        stretch = around;
        target = key;
        place.unfold(drawRows);
        forgetTarget = clock.later(() => {
          target = null;
          paint();
        }, TARGET_MS);
        const isCalm = log.ownerDocument.defaultView?.matchMedia('(prefers-reduced-motion: reduce)').matches;
        const row = elementOf(key) as HTMLElement | undefined;
        row?.focus({ preventScroll: true });
        row?.scrollIntoView({ block: 'center', behavior: isCalm || isFar ? 'auto' : 'smooth' });
      },
      toLatest() {
        toLatest();
        // the button that was pressed goes away
        viewport.focus({ preventScroll: true });
      },
    };
    /** A stretch moves on before its end is in sight. Whoever gets there has jumped, and wants to see the newest. */
    const readingAt = () => (place.isAtLatest ? NEWEST : Number(place.line?.getAttribute('data-at') ?? stretch.middle));
    const stretchNow = () => moveStretch(content.rows, readingAt(), stretch);
    const drawRows = () => {
      const isWaiting = !isAnswered || !transport.connected;
      renderLog(log, { ...content, stretch, open, target, hasNews, isWaiting }, actions);
    };
    const paint = () => {
      stretch = stretchNow();
      place.keep(drawRows);
    };
    const toLatest = () => {
      place.toLatest();
      paint();
    };

    function draw(): void {
      const last = content.rows.at(-1);
      const nowMs = clock.nowMs();
      const messages = chat.messages();
      const here = participants();
      for (const person of here) if (person.agent) agents.set(person.participant, person);
      const everybody = everybodyIn(here, messages);
      const people = everybody.map((each) => ({ ...each, agent: agents.has(each.participant) }));
      const reader = { participant, people, label: labelPeople(people), nowMs };
      const present = new Set(here.map((person) => person.participant));
      const rows = messageRows(messages, reader);
      content = {
        ...{ rows, nowMs, notes: notes.all() },
        delivery: deliveryMarks(rows, delivery, reader),
        hints: receiptHints(messages, { ...reader, agents: [...agents.values()], present }),
      };
      const newest = rows.at(-1);
      if (last && newest && newest.key !== last.key) {
        // whoever writes wants to see it stand there
        if (newest.mine) place.toLatest();
        hasNews = !place.isAtLatest;
      }
      paint();
      ears.announce(rows);
      older.fill();
    }

    const drawSoon = atMostEvery(BURST_MS, clock, draw);
    const endings = [
      chat.onChange(drawSoon.ask),
      onChange(drawSoon.ask),
      delivery.onChange(drawSoon.ask),
      notes.onChange(drawSoon.ask),
      // times of day become dates at midnight, and agents are waited for no longer
      every(clock, HALF_MINUTE_MS, drawSoon.ask),
      transport.onConnection(drawSoon.ask),
      drawSoon.close,
      () => forgetTarget(),
      place.close,
      older.close,
      ears.close,
      () => clearLog(log),
    ];
    drawSoon.ask();
    void chat.firstAnswer.then(() => {
      isAnswered = true;
      if (endings.length > 0) drawSoon.ask();
    });

    const end = () => {
      for (const each of endings.splice(0)) each();
    };
    endShown = end;
    const focusLatest = () => {
      toLatest();
      (log.querySelector('.msg[tabindex="0"]') as HTMLElement | null)?.focus();
    };
    return { jumpTo: actions.jumpTo, focusLatest, close: end };
  };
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
