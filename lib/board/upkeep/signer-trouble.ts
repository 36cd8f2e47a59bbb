import { messageOf } from '../../message-of.ts';

/** Why a signer has not done what it was asked for. "silent": it may have slept, or shows the question still. */
export type SignerTrouble = 'away' | 'silent' | 'declined';

const AWAY =
  /signer unavailable|signer is away|signer changed|signer session|session changed|session unavailable|expired/i;
/** The codes with which the way to a signer gives up waiting. */
const SILENT = /^nip(07|46)-\S+-timeout/;
const DECLINED = /denied|declin|user rejected|rejected by the user|cancelled by|user cancel|user abort/i;

/** Null when the failure has another reason, or a signer says it in words of its own. */
export function signerTrouble(failure: unknown): SignerTrouble | null {
  const message = messageOf(failure);
  const text = `${(failure as Partial<Error> | null)?.name ?? ''} ${message}`;
  if (AWAY.test(text)) return 'away';
  if (SILENT.test(message)) return 'silent';
  return DECLINED.test(text) ? 'declined' : null;
}
