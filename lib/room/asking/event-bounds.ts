import type { NostrEvent } from '../../nostr/event.ts';

const MOST_TAGS = 8;
const MOST_TAG_PARTS = 4;
const LONGEST_TAG_PART = 256;

/** Whether an answer is small enough to be read. */
export const isWithinBounds = ({ content, tags }: NostrEvent, longestContent: number): boolean =>
  content.length <= longestContent &&
  tags.length <= MOST_TAGS &&
  tags.every((tag) => tag.length <= MOST_TAG_PARTS && tag.every((part) => part.length <= LONGEST_TAG_PART));
