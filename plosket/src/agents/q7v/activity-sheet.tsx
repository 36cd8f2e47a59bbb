/*
 * Opens a sheet that polls a local feed for one card's agent activity and can save a reviewed
 * summary as a comment on that card. Connecting starts a loop that reads, stores the observation
 * and plans the next read until its controller is aborted. The review freezes a text made from the
 * latest observation, and saving checks that observation again before it writes. All this state
 * lives in variables of the open sheet, so each change has to be followed by a redraw.
 */
import { liveCard } from '../../../../lib/board/agents/board-at-work.ts';
import type { BoardSession } from '../../../../lib/board/ports.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { BoardOnScreen } from '../../boards/board-on-screen.ts';
import { Exactly } from '../audience.tsx';
import { checkQ7vFeedAddress, fetchQ7vObservation } from './feed.ts';
import {
  checkQ7vObservation,
  leaseOf,
  type Q7vAgent,
  type Q7vObservation,
  q7vMark,
  q7vObservationComment,
  q7vObservationId,
} from './observation.ts';

const ABOUT =
  'Connect only the feed for this board and card. This reads selected task text, agent identities, branches and paths from your local Q7V dashboard into this Plosket tab. No board data or credentials are sent to Q7V. The connection ends when you close this sheet.';
const REFRESHED = 'Refreshes every 10 seconds. A lease is not process liveness; reported completion is not acceptance.';
const REVIEW = 'Review this exact comment. Saving shares it with the board audience under your Plosket identity.';
/**
 * Serves both as the pause between two reads and as the time limit for a single read.
 */
const EVERY_MS = 10_000;
const LANES = {
  working: 'Working',
  blocked: 'Blocked',
  reviewing: 'Reviewing',
  done: 'Reported finished',
  inactive: 'No recent activity',
} as const;

/** Shows what coding agents on this computer do for a card, for as long as the sheet is open. */
export function openQ7vCardDialog(board: BoardOnScreen, session: BoardSession, cardId: string): void {
  const { document, person, clock, fetch } = board.boards;
  const { boardId } = session;
  // Names the board and card that an observation has to be about, both when it is fetched and when
  // it is checked again.
  const of = { boardId, cardId, fetch, nowMs: clock.nowMs };

  openSheet(document, {
    id: 'q7v-activity',
    label: 'q7v-heading',
    life: { signal: AbortSignal.any([board.signal, session.signal]) },
    view(sheet) {
      // Not null while connected. Aborting it ends the read under way and cancels the planned one.
      let feed: AbortController | null = null;
      let observation: Q7vObservation | null = null;
      // The exact comment text on show, or null when there is nothing to save.
      let reviewed: string | null = null;
      // While true, new readings are set aside and a new connection is refused, so the observation
      // under a running save stays put.
      let isSaving = false;
      let said = '';

      const say = (text: string) => {
        said = text;
        sheet.redraw();
      };
      // Asked anew on each use, since the board may start closing or the card may go while the
      // sheet is open.
      const mayWrite = () => {
        const view = session.snapshot();
        const isOpen = view.status === 'saved' && !view.holdReason && !view.closing;
        return isOpen && liveCard(view, cardId) !== null;
      };

      // Does not redraw, so callers follow it with say or a redraw of their own.
      function disconnect(): void {
        feed?.abort();
        [feed, observation, reviewed] = [null, null, null];
      }
      function connect(text: string): void {
        // Ends the earlier loop first, so two never run side by side. An address that is refused
        // therefore also leaves the sheet disconnected.
        disconnect();
        try {
          const address = checkQ7vFeedAddress(text.trim());
          feed = new AbortController();
          say('Connecting to the explicitly selected local feed…');
          void follow(address, feed.signal);
        } catch (error) {
          say(messageOf(error));
        }
      }
      async function follow(address: URL, connected: AbortSignal): Promise<void> {
        // The connection can end this read, and so can the time limit, but the limit does not end
        // the connection.
        const limit = AbortSignal.any([connected, AbortSignal.timeout(EVERY_MS)]);
        // Turns a failure into a value, so that one failed read does not break the loop.
        const read = await fetchQ7vObservation(address, of, limit).then(
          (next) => ({ next }),
          (error) => ({ problem: messageOf(error) }),
        );
        // After the wait this connection may have been replaced, and its late answer must not
        // overwrite the state of the new one.
        if (connected.aborted) return;
        // Planned only once the read is over, so reads of one connection do not overlap: one that
        // takes 3 seconds is followed by the next about 13 seconds after it began. It stands
        // before the returns below, which would otherwise end the polling.
        const stop = clock.later(() => void follow(address, connected), EVERY_MS);
        connected.addEventListener('abort', stop);
        // what is being saved was read just before
        if (isSaving) return;
        if ('problem' in read) {
          // Old activity must not pass for current. The feed stays connected, and the next read
          // may bring it back.
          [observation, reviewed] = [null, null];
          say(read.problem);
          return;
        }
        // Has to be worked out before the new observation takes the old one's place. The first
        // observation after connecting or after a failure does not count as a change.
        const hasChanged = observation !== null && q7vObservationId(observation) !== q7vObservationId(read.next);
        observation = read.next;
        // With the same id the reviewed text stays, although the observation behind it is now the
        // newer one.
        if (hasChanged && reviewed !== null) {
          reviewed = null;
          say('Activity changed. Review the new update before saving.');
        } else {
          const partial = observation.complete ? '' : 'Partial observation. ';
          say(`Observed ${new Date(observation.observedAt).toLocaleString()}. ${partial}${REFRESHED}`);
        }
      }
      /** Throws when it is too old by now. */
      function current(): Q7vObservation {
        if (!observation || !mayWrite()) throw new Error('Current writable board access is required.');
        return checkQ7vObservation(observation, of, clock.nowMs());
      }
      function review(): void {
        try {
          // The comment is built from a checked observation. If the check throws, an earlier
          // review is dropped as well.
          reviewed = q7vObservationComment(current());
          say(REVIEW);
        } catch (error) {
          reviewed = null;
          say(messageOf(error));
        }
      }
      async function save(text: string): Promise<void> {
        isSaving = true;
        sheet.redraw();
        try {
          // Checks age and write access again, because time may have passed since the review. The
          // mark then finds a comment on this card that already begins with it, so saving the same
          // update twice adds one comment.
          const mark = q7vMark(current());
          const card = liveCard(session.snapshot(), cardId);
          const isThere = card?.comments.some((comment) => comment.text.startsWith(mark));
          if (!isThere) {
            const authorPubkey = person.pubkey;
            await session.dispatch({ type: 'addComment', recordId: cardId, authorPubkey, text });
          }
          said = isThere
            ? 'This update is already saved on this card.'
            : 'Comment saved locally. Shared delivery follows normal board sync. Ticket status is unchanged.';
        } catch (error) {
          // The second sentence appears only when the error has no message of its own.
          said = messageOf(error) || 'Save unconfirmed. Refresh the card before retrying.';
        }
        // Reached after success and failure alike, since the catch above does not throw on.
        // Without it the buttons would stay disabled.
        isSaving = false;
        sheet.redraw();
      }

      // Closing the sheet ends the polling, which would otherwise go on unseen.
      sheet.onClose(disconnect);
      sheet.onClose(
        session.subscribe((view) => {
          // Only a connected sheet is told of the loss. The redraw below happens for each change
          // of the board, as the buttons depend on whether it can be written to.
          if (feed && (view.ended || view.closing || !liveCard(view, cardId))) {
            disconnect();
            said = 'Card access changed. Activity disconnected.';
          }
          sheet.redraw();
        }),
      );
      const submit = (event: SubmitEvent) => {
        event.preventDefault();
        const { value } = (event.currentTarget as HTMLFormElement).elements.namedItem('feed') as HTMLInputElement;
        // Connecting clears the observation, which a running save may still need.
        if (!isSaving) connect(value);
      };
      return () => (
        <SheetPage id="q7v-heading" title="Q7V activity" close={() => sheet.close()}>
          <form autocomplete="off" noValidate onSubmit={submit}>
            <p>{ABOUT}</p>
            <label class="field">
              Read-only Plosket feed
              <input name="feed" type="url" autocomplete="off" maxLength={2048} />
            </label>
            <button type="submit">{feed ? 'Refresh activity' : 'Connect to this card’s activity'}</button>
            {feed && (
              <button
                type="button"
                onClick={() => {
                  disconnect();
                  // Clears the status line and brings the redraw that disconnect leaves out.
                  say('');
                }}
              >
                Disconnect
              </button>
            )}
          </form>
          <p role="status">{said}</p>
          {observation && <Activity observation={observation} />}
          {observation && (
            <button type="button" disabled={isSaving || !mayWrite()} onClick={review}>
              Review update for comment
            </button>
          )}
          {reviewed !== null && <SaveComment text={reviewed} isBusy={isSaving || !mayWrite()} save={save} />}
        </SheetPage>
      );
    },
  });
}

/**
 * isBusy also covers a board that cannot be written to at the moment, not just a running save.
 */
type SaveCommentProps = { readonly text: string; readonly isBusy: boolean; save(text: string): Promise<void> };

/**
 * The previewed text is the very string handed to save, so the person approves what is written.
 */
const SaveComment = ({ text, isBusy, save }: SaveCommentProps) => (
  <>
    <Exactly label="Exact comment preview" text={text} />
    <button class="primary" type="button" disabled={isBusy} onClick={() => void save(text)}>
      Save reviewed update as comment
    </button>
  </>
);

/**
 * Tells a partial observation from a complete one, so that an empty list is not read as proof that
 * nothing is going on.
 */
const Activity = ({ observation: { lane, complete, agents } }: { readonly observation: Q7vObservation }) => (
  <section aria-label="Current Q7V observation">
    <h3>Local execution</h3>
    <p>
      Execution lane: {LANES[lane]}. {complete ? 'Bounded observation complete.' : 'Partial observation.'}
    </p>
    {agents.map((agent) => (
      <AgentAtWork key={`${agent.checkoutId} ${agent.agentId}`} agent={agent} />
    ))}
    {agents.length === 0 && <p>No published activity is bound to this card.</p>}
  </section>
);

/**
 * The text comes from the feed, so its direction is left to the browser to judge from the content.
 * A missing branch is shown as a detached HEAD, a missing commit as unknown.
 */
const AgentAtWork = ({ agent }: { readonly agent: Q7vAgent }) => (
  <article dir="auto">
    <h4>
      {agent.label} · {agent.checkoutName}
    </h4>
    <p>
      {agent.state}; {leaseOf(agent)}.
    </p>
    <p>{agent.task}</p>
    <p>Branch: {agent.branch ?? 'detached HEAD'}</p>
    <details>
      <summary>Files & provenance</summary>
      <p>Agent ID: {agent.agentId}</p>
      <p>HEAD: {agent.head ?? 'unknown'}</p>
      <ul>
        {agent.paths.map((path) => (
          <li key={path}>{path}</li>
        ))}
      </ul>
    </details>
  </article>
);
