import type { SendStatus } from '../inbox/kept-copies.ts';
import type { WrittenMessage, WrittenPhase } from '../write/written-message.ts';

/** What became of an own message, in one line below it. */
export type DeliveryLine = {
  readonly text: string;
  readonly hint?: string;
  /** Mostly it is over before anybody could read it. */
  readonly isPassing?: boolean;
  readonly actions: readonly DeliveryAction[];
  /** The relays behind it, for whoever asks. */
  readonly details: string | null;
};

export type DeliveryAction = 'retry' | 'retrySync' | 'edit' | 'invite';

export const ACTION_LABELS: Readonly<Record<DeliveryAction, string>> = {
  retry: 'Retry',
  retrySync: 'Retry sync',
  edit: 'Edit',
  invite: 'Invite to Quendle',
};

type Words = Pick<DeliveryLine, 'text' | 'hint' | 'isPassing'>;

const SENDING: Words = { text: 'Sending…', isPassing: true };
const ON_THE_WAY: Readonly<Partial<Record<WrittenPhase, Words>>> = {
  checking: SENDING,
  preparing: SENDING,
  sending: SENDING,
  syncing: { text: 'Sent to their inbox relay · Syncing your copy…' },
};

const ENDS: Readonly<Record<SendStatus, Words & { readonly action?: DeliveryAction }>> = {
  sent: {
    text: 'Sent to their inbox relay',
    hint: 'Sent to their inbox relay. Delivery to their device is unconfirmed.',
  },
  'copy-unconfirmed': { text: 'Sent to their inbox relay · Your copy didn’t sync', action: 'retrySync' },
  unconfirmed: { text: 'Not confirmed by their inbox relay', action: 'retry' },
};

/**
 * Null where there is nothing to say: that all went well stands under the newest message alone. What may never have arrived says so for
 * good.
 */
export function deliveryLine(
  written: WrittenMessage | undefined,
  saved: SendStatus | undefined,
  isNewest: boolean,
): DeliveryLine | null {
  if (written?.phase === 'not-sent') {
    const { status, isUnreachable } = written;
    const actions: readonly DeliveryAction[] = isUnreachable ? ['retry', 'edit', 'invite'] : ['retry', 'edit'];
    return { text: `Not sent. ${status}`, actions, details: null };
  }
  const passing = written && ON_THE_WAY[written.phase];
  if (passing) return { ...passing, actions: [], details: null };

  const status = (written?.phase ?? saved) as SendStatus | undefined;
  const isToldLater = status === 'unconfirmed' || (written && status !== 'sent');
  if (!status || !(isNewest || isToldLater)) return null;
  const { action, ...words } = ENDS[status];
  // without what was written, nothing is left that could be sent again
  return { ...words, actions: written && action ? [action] : [], details: written ? detailsOf(written) : null };
}

function detailsOf({ relays, unconfirmed }: WrittenMessage): string | null {
  if (!relays) return null;
  const lists = [
    ['Their inbox relays', relays.theirs],
    ['Your inbox relays', relays.mine],
    ['Did not confirm', unconfirmed],
  ] as const;
  return lists.flatMap(([name, urls]) => (urls.length > 0 ? [`${name}: ${urls.join(', ')}`] : [])).join(' · ');
}
