/** The device's pass for the room has ended. Whoever can renew it does so and prepares the message again. */
export class CredentialExpiredError extends Error {
  override readonly name = 'CredentialExpiredError';
  constructor() {
    super("This device's access to the room ran out before it could be renewed, so the message was not sent.");
  }
}

export const CONVERSATION_CLOSED =
  'This conversation has closed or changed its key. Copy your message into the current conversation to send it.';

/** The message belongs to a conversation, or to a key of it, that is over. Unsent messages are kept with this text. */
export class ConversationClosedError extends Error {
  override readonly name = 'ConversationClosedError';
  constructor() {
    super(CONVERSATION_CLOSED);
  }
}
