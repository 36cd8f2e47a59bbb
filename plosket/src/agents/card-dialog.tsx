/*
 * Opens the sheet in which a card is handed to an agent, and keeps the state its parts share. A
 * room comes either from the board's host or from a link the person enters; both go through the
 * same connecting step, which sets up the desk, the drafts and the subscriptions. The parts below
 * get that state as props and send their work back through one request function, which runs one
 * piece at a time and then reads the kept work again. The variables are plain ones, so a change
 * shows only after a redraw.
 */
import type { AgentRoom } from '../../../lib/board/agents/agent-room.ts';
import type { BoardSession } from '../../../lib/board/ports.ts';
import { every } from '../../../lib/flow/clock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { BoardOnScreen } from '../boards/board-on-screen.ts';
import { SharingDetails } from './audience.tsx';
import { AgentWork } from './decisions.tsx';
import type { AgentDesk, Audience } from './desk.ts';
import { type KeptWork, readKeptWork } from './kept-work.ts';
import { OfferForm } from './offer-form.tsx';
import { RoomChoice } from './room-choice.tsx';
import { type AgentSheetProps, type CardWords, createCardWords } from './sheet-parts.ts';

export type AgentCardNeeds = {
  readonly board: BoardOnScreen;
  readonly session: BoardSession;
  readonly cardId: string;
  /** Gives the room to which the board belongs. Null where the person has to choose one. */
  readonly agentRoom: (() => Promise<AgentRoom>) | null;
};

const HELPS = 'Assign this card to an agent. Progress and results appear here.';
const SENDING = 'Saving your reviewed request…';
const SENT = 'Saved. The room assignment and the board remain separate.';
const FAILED = 'The request did not complete. Its saved identity is retained for retry.';
const ROOM_CLOSED = 'The room closed. Reconnect before further decisions.';

/**
 * Stands in until the kept work has been read for the first time, so the lists can be drawn
 * without null checks.
 */
const NO_WORK: KeptWork = { offers: [], actions: [], receipts: [] };

/** Hands one card to an agent, and follows what comes back. */
export function openAgentCardDialog({ board, session, cardId, agentRoom }: AgentCardNeeds): void {
  const { document, database, person, clock, drafts } = board.boards;

  // Either signal ends the sheet's life: the board's or the session's, whichever aborts first.
  openSheet(document, {
    id: 'agent-card',
    label: 'agent-card-heading',
    life: { signal: AbortSignal.any([board.signal, session.signal]) },
    closedBy: 'closerequest',
    view(sheet) {
      let desk: AgentDesk | null = null;
      let written: CardWords | null = null;
      let kept = NO_WORK;
      let audience: Audience = null;
      let isBusy = false;
      // With a hosted room the help text shows while connecting. Without one the status starts
      // empty, and the person is asked for a room.
      let said = agentRoom ? HELPS : '';

      function say(text: string): void {
        said = text;
        sheet.redraw();
      }
      async function connect(room: AgentRoom): Promise<void> {
        // Closing the room is tied to the sheet before anything else, ahead of the early return
        // below.
        sheet.onClose(room.close);
        // Connecting takes time, and the sheet may have been closed meanwhile. Without this check
        // a desk and its listeners would be set up for a sheet that is gone.
        if (!sheet.current()) return;
        desk = { room, session, clock, person: person.pubkey, cardId };
        const own = createCardWords(drafts, desk);
        written = own;
        // when another window has taken the board, they are shown here to be copied
        sheet.onClose(() => session.current() && own.forgetAll());
        // a person who chose the room by its link has to see who is there
        if (!agentRoom) audience = room.people();
        // the members greet a newcomer one by one, each after a moment
        sheet.onClose(room.onChange(agentRoom ? sheet.redraw : seeAgain));
        sheet.onClose(room.log.onChange(sheet.redraw));
        // The listener goes with the sheet's own signal, so a room that closes later does not
        // write into a closed sheet.
        room.signal.addEventListener('abort', () => say(ROOM_CLOSED), { signal: sheet.signal });
        // The interval is given in seconds and the clock is passed milliseconds: 30 would become
        // 30000. The call below makes the first request without leaving it to the timer.
        sheet.onClose(every(clock, room.askAgainSeconds * 1000, ask));
        ask();
        await readAgain();
      }
      function ask(): void {
        // Failures end up in the status line, since neither the timer nor the refresh button waits
        // for the result.
        desk?.room.askForActions().catch((error) => say(messageOf(error)));
      }
      function see(seen: Audience): void {
        audience = seen;
        sheet.redraw();
      }
      function seeAgain(): void {
        // Null stays null, so a folded list is not unfolded by someone arriving. An empty list is
        // not null and is filled anew.
        see(audience && (desk?.room.people() ?? null));
      }
      function refresh(): void {
        ask();
        seeAgain();
      }
      async function readAgain(): Promise<void> {
        if (desk) kept = await readKeptWork(database, desk);
        sheet.redraw();
      }
      // Tells whether the work succeeded, so a caller can keep the person's text after a failure.
      // A second call while one is running returns false at once and does not start its work.
      async function request(work: () => Promise<unknown>): Promise<boolean> {
        if (isBusy) return false;
        isBusy = true;
        say(SENDING);
        try {
          await sheet.stayOpenFor(work());
          // Set without a redraw, because the reading below draws the sheet anyway.
          said = SENT;
          return true;
        } catch (error) {
          said = messageOf(error) || FAILED;
          return false;
        } finally {
          // Released before reading again, so that the redraw shows the buttons enabled. If that
          // reading fails, its message replaces the one set above, but the returned outcome stays
          // the same.
          isBusy = false;
          await readAgain().catch((error) => say(messageOf(error)));
        }
      }

      /** The link is not kept. */
      const choose = (link: string) =>
        request(async () => {
          const { connectAgentRoom } = await import('./own-room.ts');
          await connect(await connectAgentRoom(board.boards, link, sheet.signal));
        });

      // Without a host's room the whole chain is skipped, the handlers included, and connecting
      // waits for a link.
      agentRoom?.()
        .then(connect)
        .catch((error) => say(messageOf(error)));
      sheet.onClose(session.subscribe(({ ended, closing }) => (ended || closing ? sheet.close() : sheet.redraw())));
      // Takes the desk and the drafts as arguments, because both are null until a room is
      // connected; the drawing below checks them first.
      const propsFor = (now: AgentDesk, { words }: CardWords): AgentSheetProps => ({
        desk: now,
        isHosted: agentRoom !== null,
        kept,
        audience,
        see,
        isBusy,
        words,
        say,
        request,
      });
      return () => (
        <SheetPage
          id="agent-card-heading"
          title={agentRoom ? 'Assign to agent' : 'Ask an agent'}
          close={() => sheet.close()}
        >
          <p role="status">{said}</p>
          {!agentRoom && !desk && <RoomChoice isBusy={isBusy} choose={(link) => void choose(link)} />}
          {desk && written && (
            <>
              {agentRoom && <p>Shares this card with {desk.room.label ?? 'its linked chat'}.</p>}
              <SharingDetails desk={desk} seen={audience} see={see} />
              <OfferForm {...propsFor(desk, written)} />
              <button class="link-button" type="button" disabled={isBusy} onClick={refresh}>
                Refresh room audience and installations
              </button>
              <AgentWork {...propsFor(desk, written)} />
            </>
          )}
        </SheetPage>
      );
    },
  });
}
