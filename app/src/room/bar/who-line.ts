/** The line under a room's title: which conversation is open, and how many have taken part in it. */
export const whoLine = (conversation: string, people: number): string =>
  people > 1 ? `${conversation} · ${people} people` : conversation;
