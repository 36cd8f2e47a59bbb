import type { JoinStep } from '../../open/join-request.ts';

export const STEP_TEXTS: Readonly<Record<JoinStep, string>> = {
  preview: 'Check your name and devices. Nothing is sent to the room until you request to join.',
  preparing: 'Preparing your request…',
  signing: 'Waiting for your account to sign the request. You can cancel while your signer is open.',
  sending: 'Sending your request…',
  waiting: 'Your request reached a relay. Waiting for a member who can admit guests.',
  reconnecting: 'Checking the connection and retrying the same request. This does not create another request.',
};

/** The words that remind a guest of whose link it is, because its owner could lead them into a room of their own. */
export const LEADS = {
  member: 'A room member with permission can let you in.',
  owner:
    'Ask to join if this invitation came from the host you trust. The host approves each device. Your access is kept here until you forget the room.',
  newOwner:
    'This link replaces the key of a room that you are in. Ask to join only if its host has told you so themselves: whoever made the link will read what you write there, and the room will open here by no other link.',
} as const;

/** Takes the place of the lead once the person has asked. */
export const FOLLOW_UP =
  'If you need to follow up, ask the person who shared the link to tell the room you’re waiting.';

export const DEVICE_FAILURES = {
  camera: 'Camera preview could not start. Check camera permission; you can still request to join.',
  microphone: 'Microphone test could not start. Check microphone permission; you can still request to join.',
} as const;

export class AdmissionCancelledError extends Error {
  override readonly name = 'AbortError';
  /** Whether the room may have heard of the request already. */
  readonly requested: boolean;

  constructor(requested: boolean) {
    super('Admission cancelled');
    this.requested = requested;
  }
}
