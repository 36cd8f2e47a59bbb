import type { Seconds } from '../flow/clock.ts';

/** A private text between people, in the form that every Nostr application writes. */
export type OrdinaryMessage = {
  readonly id: string;
  readonly author: string;
  /** The time that its sender claims. */
  readonly sentAt: Seconds;
  readonly text: string;
  /** The author and the recipients, without repeats and sorted. */
  readonly members: readonly string[];
  readonly expiresAt?: Seconds;
  /** The other person, when there are exactly two. */
  readonly peer?: string;
};
