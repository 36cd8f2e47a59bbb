import type { EpochLabel } from '../../../lib/board/upkeep/duties.ts';

/** How a board stands between this device and the others. */
export type SyncStatus = EpochLabel | 'waiting' | 'sending' | 'idle' | 'offline' | 'too-large' | 'unreachable';

type Text = string | ((board: string) => string);

const KEPT = 'Changes are saved on this device';
const NEXT_KEY = (board: string) => `${KEPT} but can’t be sent until ${board}’s key next changes.`;

const TEXTS: Readonly<Record<SyncStatus, Text>> = {
  waiting: 'Connecting…',
  sending: 'Syncing…',
  idle: 'Up to date',
  offline: `Offline. ${KEPT}.`,
  'too-large': 'One change on this device is too big to send, so changes after it are waiting.',
  'change-held': `${KEPT} but aren’t being sent. Open People to see why.`,
  following: `Switching to the board’s new key. ${KEPT}.`,
  switching: `Moving to the board’s newest key. ${KEPT}.`,
  'needs-signer': `Approve the request in your signer to switch to the board’s new key. ${KEPT}.`,
  'waiting-keeper': (board) =>
    `${KEPT} but can’t be sent yet: the board’s new details haven’t reached it. If this lasts, ask whoever looks after ${board} to open the board.`,
  'relays-changing': `Switching to the board’s new relays. ${KEPT}.`,
  'record-unsupported': 'This board was changed in a way this version can’t follow. Update Plosket.',
  fork: `This device can’t tell which change to the board’s key is the right one, so it isn’t sending. ${KEPT}.`,
  'deep-loss': `Someone else who holds the board’s key changed an earlier key, and this device can’t follow. ${KEPT} but aren’t sent.`,
  'stale-chain': `A change to the board’s key can’t be opened on this device. ${KEPT} but aren’t sent.`,
  'key-needed': (board) => `${NEXT_KEY(board)} Ask whoever looks after ${board} to use Replace link.`,
  'key-needed-keeper': (board) => `${NEXT_KEY(board)} Use Replace link in People to change it.`,
  'key-needed-held': NEXT_KEY,
  unreachable: (board) =>
    `None of this board’s relays has answered for a day. ${KEPT}. Ask whoever looks after ${board} which relays the board uses now.`,
};

export function syncStatusText(status: SyncStatus, boardName: string): string {
  const text = TEXTS[status];
  return typeof text === 'string' ? text : text(boardName.trim() || 'this board');
}
