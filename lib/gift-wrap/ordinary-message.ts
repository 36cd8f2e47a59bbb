/** A private text between people, as any Nostr application writes it. */
export type OrdinaryMessage = {
  readonly id: string;
  readonly author: string;
  /** Whole seconds, as its sender claims. */
  readonly sentAt: number;
  readonly text: string;
  /** Who wrote it and for whom, each once, sorted. */
  readonly members: readonly string[];
  /** Whole seconds. */
  readonly expiresAt?: number;
  /** The other one, where there are two. */
  readonly peer?: string;
};
