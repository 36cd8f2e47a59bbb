/** What somebody has typed into a field, and what was stored when they began, or what they stored last. */
export type Draft = {
  readonly base: string;
  readonly typed: string;
};

/** What a field does once it is due and nothing of it is on its way. "ask": somebody else has written there meanwhile. */
export function settleDraft({ base, typed }: Draft, stored: string): 'nothing' | 'send' | 'ask' {
  if (typed === base || typed === stored) return 'nothing';
  return stored === base ? 'send' : 'ask';
}
