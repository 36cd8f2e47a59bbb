import { logFailure } from '../log-failure.ts';

/** The failures of the call relay, in the words that the page shows. */
const MESSAGES = {
  ERR_NO_ACCOUNT: 'Open Quendle with an account before turning on the call relay.',
  ERR_HAND_PAIRED:
    'This account already uses a Wirrel node it was paired with, so the call relay on this computer stays off.',
  ERR_OTHER_ACCOUNT: 'The call relay on this computer belongs to another account.',
  ERR_NO_CONTROL_RELAYS:
    'None of your Nostr relays can carry call relay requests (they must be wss:// addresses on a domain name).',
  ERR_NO_NETWORK: 'This computer is not connected to a network.',
  ERR_HELPER: 'The call relay is missing from this install or does not match it.',
  ERR_DAILY_LIMIT: 'Today’s relay allowance is used up. It can start again tomorrow.',
  ERR_CRASHED_TWICE: 'The call relay stopped unexpectedly twice, so it was left off.',
  ERR_NO_KEYCHAIN: 'This computer’s keychain is not available, so the call relay’s keys cannot be kept safely.',
  ERR_IDENTITY: 'The call relay’s saved keys could not be read.',
  ERR_CONFIG: 'Invalid call relay settings.',
  ERR_ALREADY_STARTED: 'The call relay is already running.',
  ERR_START_FAILED: 'The call relay could not start.',
  ERR_START_TIMEOUT: 'The call relay did not become ready in time.',
  ERR_START_CANCELLED: 'Starting the call relay was cancelled.',
  ERR_RELAY_EXITED: 'The call relay stopped unexpectedly.',
  ERR_CANNOT_HOST: 'This network cannot host a call relay.',
  ERR_STOP_TIMEOUT: 'The call relay has not exited.',
} as const;

export type RelayErrorCode = keyof typeof MESSAGES;

/** The page and the menu tell the cases apart by their code. */
export class RelayError extends Error {
  readonly code: RelayErrorCode;

  constructor(code: RelayErrorCode) {
    super(MESSAGES[code]);
    this.name = 'RelayError';
    this.code = code;
  }
}

/** Gives an error its code. Errors of the system, such as a full disk, have one already. */
export function withCode(error: unknown): { readonly code: string; readonly message: string } {
  if (error instanceof Error && 'code' in error && typeof error.code === 'string') {
    return { code: error.code, message: error.message };
  }
  logFailure('Call relay', error);
  return new RelayError('ERR_START_FAILED');
}
