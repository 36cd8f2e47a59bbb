import { SIGNER_SILENT } from '../../../lib/board/create/share-failure.ts';
import type { KeeperRefusal } from '../../../lib/board/keeper/refusal.ts';
import { type SignerTrouble, signerTrouble } from '../../../lib/board/upkeep/signer-trouble.ts';
import type { Removed } from './change-words.ts';
import { atStart, boardName } from './naming.ts';

/** Why a change of key was not begun. */
export type ChangeRefusal = KeeperRefusal | 'signer' | 'other';

export type RefusalText = {
  readonly text: string;
  /** Whether the same change may be possible later. */
  readonly mayRetry: boolean;
};

const SIGN_IN = 'Your sign-in changed or expired. Sign in again, then try again.';

export function keeperRefusalReason(error: unknown): ChangeRefusal {
  const { name, reason } = (error ?? {}) as { readonly name?: string; readonly reason?: KeeperRefusal };
  if (name === 'KeeperRekeyRefusal' && reason) return reason;
  return signerTrouble(error) === 'away' ? 'signer' : 'other';
}

export function keeperRefusalText(reason: ChangeRefusal, name: string, removed: Removed): RefusalText {
  const board = boardName(name);
  const Board = atStart(board);
  const later = (text: string) => ({ text, mayRetry: true });
  const never = (text: string) => ({ text, mayRetry: false });
  switch (reason) {
    case 'offline':
      return later(
        removed === null ? 'Replacing the link needs a connection.' : 'Removing someone needs a connection.',
      );
    case 'rekey-in-flight':
      return never('Another change to this board is still going. Wait for it to finish.');
    case 'not-a-member':
    case 'nothing-to-remove':
      return never(`${removed} isn’t in ${board} any more.`);
    case 'cut-too-large':
      return never(`${Board} has too many people or devices to change its key in one go. Nothing was sent.`);
    case 'clock':
      return later('This device’s clock looks wrong. Set the date and time to automatic, then try again.');
    case 'inbox-pending':
      return later(`This device is still catching up with ${board}. Try again in a minute.`);
    case 'competing-epoch':
    case 'lower-candidate':
      return never(`Someone else who holds ${board}’s key has changed it. Nothing was sent.`);
    case 'incomplete-query':
      return later(`Not every relay ${board} uses answered, so the change wasn’t prepared. Nothing was sent.`);
    case 'signer':
      return never(SIGN_IN);
    default:
      return later(
        `The change couldn’t be prepared. Nothing was sent, and ${removed === null ? 'the link hasn’t changed' : `${removed} is still in`}.`,
      );
  }
}

/** Why the person's own list of boards lacks a new key. */
export type ListFailure = SignerTrouble | 'no-server' | 'failed';

export const listFailureOf = (error: unknown): ListFailure => signerTrouble(error) ?? 'failed';

export const LIST_FAILURES: Readonly<Record<ListFailure, string>> = {
  declined: 'Your signer declined. Your board list wasn’t changed.',
  'no-server': 'Your board list needs a file server, and none is set on this device.',
  away: SIGN_IN,
  silent: SIGNER_SILENT,
  failed: 'Your board list couldn’t be updated. The file server or the relays didn’t answer. Try again.',
};
