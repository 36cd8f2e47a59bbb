import { render } from 'preact';
import type { MessageRow } from './log-model.ts';
import { Message } from './message-row.tsx';

export type LogPicture = {
  readonly rows: readonly MessageRow[];
  /** Somebody wrote below what is being read. */
  readonly hasNews: boolean;
  /** Nobody knows yet whether something has been said. */
  readonly isWaiting: boolean;
};

export type LogActions = { invite(): void; toLatest(): void };

export function renderLog(log: HTMLElement, { rows, hasNews, isWaiting }: LogPicture, actions: LogActions): void {
  render(
    rows.length === 0 ? (
      isWaiting ? (
        <Waiting />
      ) : (
        <EmptyRoom invite={actions.invite} />
      )
    ) : (
      <>
        {rows.map((row) => (
          <Message key={row.key} row={row} />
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
