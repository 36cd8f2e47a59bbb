import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import type { RoomSession } from '../../../../lib/room/session/room-session.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { createArrivals } from './arrivals.ts';
import { type MessageRow, messageRows } from './log-model.ts';
import { loadOlderOnDemand } from './older-messages.ts';
import { labelPeople } from './person-label.ts';
import { createReadingPlace } from './reading-place.ts';
import { clearLog, renderLog } from './render-log.tsx';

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
export type ShownSession = Pick<RoomSession, 'participant' | 'participants' | 'onChange'> & {
  readonly chat: Pick<ConversationLog, 'messages' | 'onChange' | 'firstAnswer' | 'hasOlder' | 'loadOlder'>;
};

/** The first of a burst of changes is drawn at once, the others together. */
const BURST_MS = 40;
const MINUTE_MS = 60_000;

/** Shows one room's conversation at a time. Gives its end, which may come after the next room's beginning. */
export function createLogScreen({ viewport, log, arrivals, clock, invite }: LogNeeds) {
  let endShown = () => {};

  return function showConversationLog(
    { participant, participants, onChange, chat }: ShownSession,
    transport: Pick<PoolView, 'connected' | 'onConnection'>,
  ): () => void {
    endShown();
    let isAnswered = false;
    let rows: readonly MessageRow[] = [];
    let hasNews = false;

    const place = createReadingPlace(viewport, log, () => {
      if (!hasNews || !place.isAtLatest) return;
      hasNews = false;
      paint();
    });
    const older = loadOlderOnDemand({ viewport, conversation: chat, clock });
    const ears = createArrivals(arrivals, clock);
    const actions = {
      invite,
      toLatest() {
        place.toLatest();
        // the button that was pressed goes away
        viewport.focus({ preventScroll: true });
      },
    };
    const paint = () => {
      const isWaiting = !isAnswered || !transport.connected;
      place.keep(() => renderLog(log, { rows, hasNews, isWaiting }, actions));
    };

    function draw(): void {
      const last = rows.at(-1);
      rows = messageRows(chat.messages(), { participant, label: labelPeople(participants()), nowMs: clock.nowMs() });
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
      // times of day become dates at midnight
      every(clock, MINUTE_MS, drawSoon.ask),
      transport.onConnection(drawSoon.ask),
      drawSoon.close,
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
    return end;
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
