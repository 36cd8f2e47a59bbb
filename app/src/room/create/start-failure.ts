const NOT_PUBLISHED =
  /every relay rejected the event|no relay could be reached in time|the relays did not save the group invitation/;

/** What the person reads when their room could not be started. */
export const roomStartFailureText = (error: unknown): string =>
  error instanceof Error && NOT_PUBLISHED.test(error.message)
    ? 'Could not reach the network. Check your connection and try again.'
    : 'Something went wrong. Try again.';
