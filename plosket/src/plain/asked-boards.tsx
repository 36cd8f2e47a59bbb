/*
 * Renders the person's requests to join boards as a list, one row for each request that was not
 * cancelled, worded from two tables by its status. It holds no state: the rows come from the
 * props, and a press only calls back with the request or its id. The status also decides the
 * buttons: a waiting request can be taken back, a declined one asked again or forgotten, an ended
 * one forgotten, and an approved one offers none.
 */
import type { PendingApproval } from '../../../lib/board/approval/pending.ts';
import { formatDayOfYear } from '../../../lib/ui/dates.ts';
import { Icon } from '../../../lib/ui/icons.tsx';

export type AskedBoardsProps = {
  readonly asked: readonly PendingApproval[];
  askAgain(request: PendingApproval): void;
  takeBack(id: string): void;
  forget(id: string): void;
};

/**
 * Both tables below are keyed by this type, so a status added to PendingApproval does not compile
 * until it has a title and a text.
 */
type Shown = Exclude<PendingApproval['status'], 'cancelled'>;

/** Nobody learns what a board is called before they are let in. */
const TITLES: Readonly<Record<Shown, string>> = {
  waiting: 'Asked on',
  approved: 'Let in on',
  declined: 'Declined on',
  ended: 'Link ended on',
};

const TEXTS: Readonly<Record<Shown, string>> = {
  waiting: 'Whoever keeps the board has to let you in. You can go on with other things.',
  approved: 'The board comes as soon as its relays have all of it.',
  declined: 'Whoever keeps the board did not let you in.',
  ended: 'Ask whoever sent it for a new one.',
};

/** Boards onto which the person has asked to come. */
export function AskedBoards({ asked, askAgain, takeBack, forget }: AskedBoardsProps) {
  // Drops and narrows in one step: past the test, status has the type Shown, so the lookups in
  // TITLES and TEXTS need no cast.
  const shown = asked.flatMap((request) => {
    const { status } = request;
    return status === 'cancelled' ? [] : [{ status, request }];
  });
  // Counted after the filter, so that a person with nothing but cancelled requests sees no bare
  // heading.
  if (shown.length === 0) return null;
  return (
    <section aria-labelledby="asked-boards">
      <h2 id="asked-boards">Your requests</h2>
      <ul class="rows" aria-live="polite">
        {shown.map(({ status, request, request: { id, changedAt } }) => (
          <li key={id} class="row">
            <span class="row-icon">
              <Icon name="board" />
            </span>
            <span class="row-title">
              {TITLES[status]} {formatDayOfYear(changedAt)}
            </span>
            <span class="row-line">{TEXTS[status]}</span>
            <span class="row-end board-choices">
              {status === 'waiting' && (
                <button type="button" onClick={() => takeBack(id)}>
                  Take back
                </button>
              )}
              {status === 'declined' && (
                <button type="button" onClick={() => askAgain(request)}>
                  Ask again
                </button>
              )}
              {(status === 'declined' || status === 'ended') && (
                <button
                  class="icon-button"
                  type="button"
                  aria-label="Forget this request"
                  title="Forget this request"
                  onClick={() => forget(id)}
                >
                  <Icon name="close" />
                </button>
              )}
            </span>
          </li>
        ))}
      </ul>
    </section>
  );
}
