/** The device's credential for the room has expired. A caller that can renew it does so and prepares the message again. */
export class CredentialExpiredError extends Error {
  override readonly name = 'CredentialExpiredError';
  constructor() {
    super("This device's access to the room ran out before it could be renewed, so the message was not sent.");
  }
}

export const CONVERSATION_CLOSED =
  'This conversation has closed or changed its key. Copy your message into the current conversation to send it.';

/** The message belongs to a closed conversation, or to an old key of it. Unsent messages are kept with this text. */
export class ConversationClosedError extends Error {
  override readonly name = 'ConversationClosedError';
  constructor() {
    super(CONVERSATION_CLOSED);
  }
}
