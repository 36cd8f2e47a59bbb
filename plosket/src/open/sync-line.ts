import type { BoardStanding } from '../../../lib/board/standing.ts';
import type { SignerTrouble } from '../../../lib/board/upkeep/signer-trouble.ts';
import { syncStatusText } from '../words/sync-status.ts';

/** What this device knows of a board on which others write as well. */
export type SyncFacts = {
  readonly board: string;
  readonly standing: Omit<BoardStanding, 'unsent' | 'unrestored' | 'isTooLarge'>;
  readonly isOnline: boolean;
  /** Whether a relay is being heard that has handed over all it has. */
  readonly isHeard: boolean;
  /** For how long no relay has been heard. */
  readonly silence: 'a moment' | 'a while' | 'a day';
  /** Whether changes have been waiting for a while. Most are sent at once. */
  readonly isLate: boolean;
  /** Whether the signer has been asked for a while. Many answer by themselves. */
  readonly isSignerLate: boolean;
};

const NEEDS_APPROVAL = 'This device needs approval from your signer.';
const APPROVAL_TROUBLE: Readonly<Record<SignerTrouble, string>> = {
  away: 'Your signer is away, and this device needs its approval. Open or unlock your signer, or sign in again.',
  silent: 'Your signer didn’t answer, and this device needs its approval. Open your signer app, then try now.',
  declined: 'Your signer declined, and this device needs its approval.',
};
const LATE_NEWS =
  'Some changes by others are dated ahead of this device’s clock, and appear once it gets there. If the clock is wrong, set the date and time to automatic.';
const OTHER_RELAY = 'You can name another relay under People › Relays.';
const LONGEST_REASON = 100;

const REPAIRS: Readonly<Record<NonNullable<BoardStanding['repair']>, (board: string) => string>> = {
  repairing: () => 'Checking this board. Changes are saved on this device and are not sent yet.',
  'waiting-snapshot': () =>
    'Waiting for a checked copy of this board. Changes are saved on this device and are not sent yet.',
  'out-of-step': (board) =>
    `Waiting for whoever looks after ${board} to open it. Some changes are only on their device.`,
};

/** The line below a board's name: what has not left this device, why, and what happens next. The first rule that applies holds. */
export function syncLine(facts: SyncFacts): string {
  const { board, standing, isOnline, isHeard, isSignerLate, isLate } = facts;
  const { repair, needsApproval, signerTrouble, epoch, undelivered, hasLateNews } = standing;
  if (repair) return REPAIRS[repair](board.trim() || 'this board');
  if (needsApproval) return signerTrouble ? APPROVAL_TROUBLE[signerTrouble] : NEEDS_APPROVAL;
  if (epoch) return syncStatusText(epoch === 'needs-signer' && !isSignerLate ? 'following' : epoch, board);
  if (!isOnline) return syncStatusText('offline', board);
  if (!isHeard) return silenceText(facts);
  if (undelivered > 0) return isLate ? waitingText(standing) : syncStatusText('sending', board);
  return hasLateNews ? LATE_NEWS : syncStatusText('idle', board);
}

/** Whether changes wait for the person's signer, so that asking it anew can help. */
export const waitsForSigner = ({ standing: { repair, needsApproval, epoch }, isSignerLate }: SyncFacts): boolean =>
  !repair && (needsApproval || (epoch === 'needs-signer' && isSignerLate));

function silenceText({ board, silence, standing: { undelivered } }: SyncFacts): string {
  if (silence === 'a moment') return syncStatusText('waiting', board);
  if (silence === 'a day') return `${syncStatusText('unreachable', board)} ${OTHER_RELAY}`;
  return undelivered > 0
    ? `No relay of this board answers. ${onThisDevice(undelivered)} until one does.`
    : 'No relay of this board answers, so changes by others don’t arrive. Quendle keeps trying.';
}

function waitingText({ hold, undelivered }: SyncFacts['standing']): string {
  const waiting = onThisDevice(undelivered);
  switch (hold?.why) {
    case 'clock':
      return `Sync is paused: this device’s clock looks wrong. Set the date and time to automatic. ${waiting} until then.`;
    case 'refused':
      return `Sync is paused. The board’s relays ${refusalText(hold.said)}. ${waiting} until a relay accepts.`;
    case 'silent':
      return `A relay of this board doesn’t answer. ${waiting}. After two minutes, sync goes on without that relay.`;
    case 'too-large':
      return syncStatusText('too-large', '');
    case 'other':
      return `Sync is paused. ${waiting}. Quendle keeps trying.`;
    case undefined:
      return `${waiting} for a relay’s answer. Quendle keeps trying.`;
  }
}

/** A relay can write anything into its reason. */
function refusalText(said = ''): string {
  const words = said.replace(/\p{C}/gu, '').trim().slice(0, LONGEST_REASON);
  return words ? `refuse changes: “${words}”` : 'don’t keep changes';
}

const onThisDevice = (count: number) =>
  count === 1 ? '1 change waits on this device' : `${count} changes wait on this device`;
