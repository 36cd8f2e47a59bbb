import { messageOf } from '../../message-of.ts';
import { signerTrouble } from '../upkeep/signer-trouble.ts';
import type { CreationPhase } from '../view.ts';

/** How far a new board came: no relay has it, or none has what is on it. */
export class ShareError extends Error {
  override readonly name = 'ShareError';
}

type ShareProblem = 'invite' | 'relay' | 'seed';

export const shareError = (problem: ShareProblem) => new ShareError(problem);

const OFFLINE = 'You’re offline. Sharing needs a connection. Nothing is lost; try again once you’re back.';
const SIGNER = 'Your sign-in changed or expired. Sign in again, then share.';
const NOT_SAVED = 'Your board list couldn’t be saved. The file server or the relays didn’t answer.';
const NOT_SHARED = 'The board couldn’t be shared yet. It is saved on this device.';

const TEXTS = new Map<string, string>([
  ['invite', 'The new invite link appears here once a relay has it.'],
  [
    'seed',
    'The board’s first contents haven’t reached a relay yet. It is saved on this device. Try again when a relay answers.',
  ],
  ['relay', 'No relay took the board yet. It is saved on this device. Try again when a relay answers.'],
]);

export const SIGNER_SILENT =
  'Your signer didn’t answer. Open your signer app, approve any waiting request, then try again.';

/** Whether the board can be shared once the person has chosen another relay. */
export const isRelayTooSmall = (failure: unknown): boolean =>
  (failure as Partial<Error> | null)?.name === 'RelaySizeAdmissionError';

/** What the person reads when a board could not be shared. `phase` is how far it was before. */
export function shareFailureText(
  failure: unknown,
  { phase, isOnline }: { readonly phase: CreationPhase | undefined; readonly isOnline: boolean },
): string {
  if (!isOnline) return OFFLINE;
  const text = messageOf(failure);
  const trouble = signerTrouble(failure);
  if (trouble === 'away') return SIGNER;
  if (trouble === 'silent') return SIGNER_SILENT;
  if (isRelayTooSmall(failure)) return text;
  const known = (failure as Partial<Error> | null)?.name === 'ShareError' ? TEXTS.get(text) : undefined;
  return known ?? (phase === 'stash-pending' ? NOT_SAVED : NOT_SHARED);
}
