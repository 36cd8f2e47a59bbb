import { isPositiveInteger } from '../../check.ts';
import { type Clock, nowSeconds, type Seconds } from '../../flow/clock.ts';

type Tags = readonly (readonly string[])[];

/** When an event expires, or a function that returns that time when the event is made. */
export type Expiry = Seconds | (() => Seconds | undefined);

export const LONGEST_ROOM_SECONDS = 30 * 24 * 60 * 60;

/** For rooms that were made on a home node: it stores nothing for longer than 30 days, and refuses events without an expiration. */
export const expiryOnNode =
  (clock: Clock, endsAt = Number.POSITIVE_INFINITY): Expiry =>
  () =>
    Math.min(nowSeconds(clock) + LONGEST_ROOM_SECONDS, endsAt);

/**
 * No event may outlive its room. The tags get a single `expiration`: the earliest of `expiresAt` and those that they have
 * already. Without `expiresAt` the tags stay the same.
 */
export function capExpirationTag(tags: Tags, expiresAt?: Expiry): Tags {
  const end = typeof expiresAt === 'function' ? expiresAt() : expiresAt;
  if (end === undefined) return tags;
  if (!isPositiveInteger(end)) throw new Error('an expiration must be a positive whole number of seconds');

  const isExpiration = ([name]: readonly string[]) => name === 'expiration';
  const standing = tags
    .filter(isExpiration)
    .map((tag) => Number(tag[1]))
    .filter(isPositiveInteger);
  const capped = ['expiration', String(Math.min(end, ...standing))];
  const first = tags.findIndex(isExpiration);
  if (first < 0) return [...tags, capped];
  return tags.flatMap((tag, index) => (index === first ? [capped] : isExpiration(tag) ? [] : [tag]));
}

/** Throws the sentence for the person when a room may not end at this time. */
export function checkRoomEnd(endsAt: Seconds, now: Seconds): void {
  if (!isPositiveInteger(endsAt)) throw new Error('a room end must be a positive whole number of seconds');
  if (endsAt <= now) throw new Error('a room cannot end in the past');
  if (endsAt > now + LONGEST_ROOM_SECONDS) throw new Error('a room cannot end more than 30 days from now');
}
