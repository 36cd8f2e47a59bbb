import type { Clock, Seconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import type { OpenConversation } from '../open-conversation.ts';
import { type OutboxAction, outboxRows } from './outbox-model.ts';
import { drawOutbox } from './outbox-view.tsx';

export type ShowUnsentNeeds = {
  readonly element: HTMLElement;
  readonly clock: Clock;
  readonly open: Pick<OpenConversation, 'conversation' | 'outbox' | 'editPending' | 'say'>;
  /** When its room destroys itself. */
  readonly destructsAt?: Seconds | undefined;
  /** Opens the checks of what may not work. */
  diagnose(): void;
};

const TOO_LATE = 'Another window was quicker. That message may have been sent.';

/** Shows the unsent messages of a conversation until it leaves the screen. What runs out meanwhile counts down by itself. */
export function showUnsent({ element, clock, open, destructsAt, diagnose }: ShowUnsentNeeds, shown: Life): void {
  const { conversation, outbox, editPending, say } = open;
  let stopCountdown = () => {};

  async function giveUp(id: string): Promise<void> {
    if (!(await outbox.discard(id))) say({ kind: 'problem', text: TOO_LATE });
  }

  const actions: Readonly<Record<OutboxAction, (id: string) => Promise<unknown>>> = {
    undo: editPending,
    edit: editPending,
    retry: outbox.retry,
    delete: giveUp,
    diagnose: async () => diagnose(),
  };

  function act(action: OutboxAction, id: string): void {
    actions[action](id).catch((error) => say({ kind: 'problem', text: error.message }));
  }

  function draw(): void {
    const records = outbox.messages(conversation.name);
    const { secondsUntil } = conversation.connection;
    drawOutbox(element, outboxRows(records, clock.nowMs(), destructsAt, secondsUntil), act);
    stopCountdown();
    const isCounting = (destructsAt !== undefined || secondsUntil !== undefined) && records.length > 0;
    if (isCounting || records.some(({ state }) => state === 'holding')) stopCountdown = clock.later(draw, 1000);
  }

  shown.onClose(outbox.onChange(draw));
  shown.onClose(() => {
    stopCountdown();
    drawOutbox(element, [], act);
  });
  draw();
}
