/** Where something went wrong, or was found to be in order. */
export type CheckStage = 'account' | 'access' | 'room' | 'accepted' | 'relays' | 'device';

/** What a person learns from a check, and what they can do then. */
export type CheckResult = {
  readonly stage: CheckStage;
  readonly outcome: 'ok' | 'problem' | 'unknown';
  readonly code: string;
  readonly happened: string;
  /** Empty when nothing is to be done. */
  readonly next: string;
};

export const checkResult = (
  stage: CheckStage,
  outcome: CheckResult['outcome'],
  code: string,
  happened: string,
  next: string,
): CheckResult => ({ stage, outcome, code, happened, next });

export const SIGNER_UNAVAILABLE = checkResult(
  'account',
  'problem',
  'SIGNER_UNAVAILABLE',
  'Your signer didn’t provide access for this action.',
  'Open your signer, reconnect the same account and approve the request there.',
);

export const DEVICE_ACCESS_PENDING = checkResult(
  'access',
  'problem',
  'DEVICE_ACCESS_PENDING',
  'This device is waiting for someone with room access.',
  'Ask the room owner to open the room, look for your device’s request and approve it. Then check again.',
);

export const MESSAGE_QUEUE_FAILED = checkResult(
  'accepted',
  'problem',
  'MESSAGE_QUEUE_FAILED',
  'The message couldn’t be saved to the outbox.',
  'Check this device’s storage and retry the draft.',
);

export const MESSAGE_PREPARATION_FAILED = checkResult(
  'accepted',
  'problem',
  'MESSAGE_PREPARATION_FAILED',
  'Quendle couldn’t prepare this message.',
  'Your draft is still here. Return to the conversation and try Send again.',
);
