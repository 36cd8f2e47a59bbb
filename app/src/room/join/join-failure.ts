/** What a failed join means, for the person at the door. */
export type JoinFailure = {
  readonly text: string;
  /** The pass of this device is of no use any more, and the next one is made anew. */
  readonly passRanOut?: true;
};

export function joinFailure(error: unknown): JoinFailure {
  const message = error instanceof Error ? error.message : String(error);
  if (message.includes('expired')) {
    return { text: 'This device’s pass for this room has run out. Join again to get a new one.', passRanOut: true };
  }
  if (/every relay rejected the event|no relay could be reached in time/.test(message)) {
    return { text: 'Could not reach the network. Check your connection and try again.' };
  }
  const sentence = message.replace(/[.!?]$/, '');
  return { text: `Could not join the room. ${sentence}. Check your connection or sign-in, then try again.` };
}
