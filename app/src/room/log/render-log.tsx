import { render } from 'preact';
import type { DeliveryMarks } from './delivery-marks.ts';
import type { MessageRow } from './log-model.ts';
import { Message, type RowActions } from './message-row.tsx';

export type LogPicture = {
  readonly rows: readonly MessageRow[];
  readonly delivery: DeliveryMarks;
  /** Long messages that are shown whole. */
  readonly open: ReadonlySet<string>;
  /** The message to which somebody was just led. */
  readonly target: string | null;
  /** Somebody wrote below what is being read. */
  readonly hasNews: boolean;
  /** Nobody knows yet whether something has been said. */
  readonly isWaiting: boolean;
};

export type LogActions = RowActions & { invite(): void; toLatest(): void };

export function renderLog(log: HTMLElement, picture: LogPicture, actions: LogActions): void {
  const { rows, delivery, open, target, hasNews, isWaiting } = picture;
  render(
    rows.length === 0 ? (
      isWaiting ? (
        <Waiting />
      ) : (
        <EmptyRoom invite={actions.invite} />
      )
    ) : (
      <>
        {rows.map((row, index) => (
          <Message
            key={row.key}
            row={row}
            look={{
              isOpen: open.has(row.key),
              isTarget: target === row.key,
              isEntrance: index === rows.length - 1,
              delivery: delivery.get(row.key) ?? null,
            }}
            actions={actions}
          />
        ))}
        {hasNews && (
          <button class="new-messages" type="button" onClick={actions.toLatest}>
            New messages
          </button>
        )}
      </>
    ),
    log,
  );
}

export const clearLog = (log: HTMLElement) => render(null, log);

const Waiting = () => (
  <div class="empty-room waiting">
    <p>What has been said here appears as soon as a relay answers. You can write already.</p>
  </div>
);

const EmptyRoom = ({ invite }: Pick<LogActions, 'invite'>) => (
  <div class="empty-room">
    <h2>Nothing has been said here yet</h2>
    <p>Write the first message, or bring somebody in. Anyone with the link can join.</p>
    <button type="button" onClick={invite}>
      Invite people
    </button>
  </div>
);
