/** The text that a person has typed into a field, and the text that was stored when they began, or that they stored last. */
export type Draft = {
  readonly base: string;
  readonly typed: string;
};

/** Decides what a field does once it is due and none of its text is on its way. "ask": another member has written there meanwhile. */
export function settleDraft({ base, typed }: Draft, stored: string): 'nothing' | 'send' | 'ask' {
  if (typed === base || typed === stored) return 'nothing';
  return stored === base ? 'send' : 'ask';
}
