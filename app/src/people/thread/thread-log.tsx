/*
 * Draws the lines of a thread as day headings and message bubbles, with the delivery outcome below
 * an own message. What to show is already decided in the lines; clicks go back out through the
 * actions object with the message's id. The only state held here is whether a long text and the
 * delivery details are unfolded. Since messages are keyed by id, that state survives redraws in
 * which lines are added around them.
 */
import { useState } from 'preact/hooks';
import { formatClock, formatFullTime } from '../../../../lib/ui/dates.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MessageBody } from '../../conversation/log/message-body.tsx';
import { DayLine } from '../../conversation/log/render-log.tsx';
import { ACTION_LABELS, type DeliveryAction, type DeliveryLine } from './delivery-line.ts';
import type { ThreadLine, ThreadRow } from './thread-model.ts';

type ThreadLogActions = {
  copy(text: string): void;
  /** Does something about an own message. */
  act(action: DeliveryAction, id: string, anchor: HTMLElement): void;
  /**
   * False where the person cannot be invited. The invite button is then left out, even if the
   * delivery line offers it.
   */
  readonly canInvite: boolean;
};

type LogProps = { readonly lines: readonly ThreadLine[]; readonly actions: ThreadLogActions };

/** What two people wrote to each other. Their sides say who speaks. */
export const ThreadLog = ({ lines, actions }: LogProps) =>
  lines.map((line) =>
    line.is === 'day' ? (
      <DayLine key={`day ${line.before}`} text={line.text} />
    ) : (
      <Message key={line.row.id} row={line.row} actions={actions} />
    ),
  );

function Message({ row, actions }: { readonly row: ThreadRow; readonly actions: ThreadLogActions }) {
  // Unfolds the text of this message alone. The details below it have a switch of their own in
  // Delivery.
  const [isOpen, setOpen] = useState(false);
  const { id, isMine, text, sentAt, continues, goesOn, delivery } = row;
  // Neighbours can be styled as one block. Of three messages that belong together, the first gets
  // goes-on, the middle one both classes, and the last continuation.
  const group = `${continues ? ' continuation' : ''}${goesOn ? ' goes-on' : ''}`;
  return (
    <article class={`msg ${isMine ? 'mine' : 'theirs'}${group}`} data-at={sentAt}>
      <div class="bubble">
        <div class="said" dir="auto">
          <MessageBody
            row={{ text, mentions: [], ownNames: null }}
            isOpen={isOpen}
            toggle={() => setOpen(!isOpen)}
            copy={() => actions.copy(text)}
          />
          <p class="meta">
            <time dateTime={new Date(sentAt * 1000).toISOString()} title={formatFullTime(sentAt)}>
              {formatClock(sentAt)}
            </time>
          </p>
        </div>
      </div>
      {delivery && <Delivery id={id} line={delivery} actions={actions} />}
    </article>
  );
}

type DeliveryProps = { readonly id: string; readonly line: DeliveryLine; readonly actions: ThreadLogActions };

/**
 * The clicked button is handed to act as the anchor, so that a menu can open beside it.
 */
function Delivery({ id, line, actions: { act, canInvite } }: DeliveryProps) {
  const [isOpen, setOpen] = useState(false);
  const { text, hint, details, isPassing } = line;
  // For somebody who cannot be invited, retry, edit and invite become retry and edit.
  const actions = line.actions.filter((action) => action !== 'invite' || canInvite);
  // Passing wins over problem. A line counts as a problem when a button remains after the filter,
  // so a plain "Sent to their inbox relay" gets neither class.
  return (
    <div class={`thread-delivery ${isPassing ? 'passing' : actions.length > 0 ? 'problem' : ''}`}>
      <p class="thread-outcome" title={hint}>
        {text}
      </p>
      {actions.map((action) => (
        <button
          key={action}
          class="link-button"
          type="button"
          aria-haspopup={action === 'invite' ? 'menu' : undefined}
          onClick={({ currentTarget }) => act(action, id, currentTarget)}
        >
          {ACTION_LABELS[action]}
        </button>
      ))}
      {details && (
        <button
          class="icon-button"
          type="button"
          aria-label="Delivery details"
          title="Delivery details"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          <Icon name="chevron" />
        </button>
      )}
      {details && isOpen && <p class="thread-details">{details}</p>}
    </div>
  );
}
