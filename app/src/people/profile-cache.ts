/*
 * Holds the newest profile event of each person in memory and copies it to the records of the
 * device. Loading fills the map, reading answers from it at once, and keeping changes it and marks
 * the key as unsaved. Marked keys are saved together a moment later. A marked key that is no
 * longer in the map is written as null, which removes its record.
 */
import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import { utf8 } from '../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import { isNewer, type NostrEvent, readEvent } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { PROFILE_KIND } from '../../../lib/room/wire/roster-profile.ts';
import type { LargeRecords } from '../../../lib/storage/large-records.ts';
import type { CachedProfile } from '../account/profile/profile-lookups.ts';

/** The public profiles of people whom an account deals with, so that names stand there before relays answer. */
export interface ProfileCache {
  /** There is nothing before. */
  readonly opened: Promise<void>;
  /**
   * People without a kept profile are left out, so the answer can be shorter than the question.
   * After a day a profile is still given, but no longer as fresh.
   */
  read(pubkeys: readonly string[]): readonly CachedProfile[];
  /**
   * Ignores an event that is too long or not newer than the kept one. The same event again renews
   * checkedAt.
   */
  keep(event: NostrEvent): void;
  clear(): Promise<void>;
}

/** `checkedAt`: when a relay gave it last. */
type Kept = { readonly event: NostrEvent; readonly checkedAt: Seconds };

const MOST = 2000;
/**
 * Counted in UTF-8 over the whole event as JSON, not only its content.
 */
const LONGEST_BYTES = 80_000;
const FRESH_SECONDS = 86_400;
const KEPT_SECONDS = 30 * 86_400;
/** Many come at once. */
const TOGETHER_MS = 100;
/** Clocks differ by as much. */
const AHEAD_SECONDS = 60;

export function createProfileCache(records: LargeRecords, clock: Clock): ProfileCache {
  const kept = new Map<string, Kept>();
  const unsaved = new Set<string>();
  let isWaiting = false;
  const now = () => nowSeconds(clock);

  // Null for whatever cannot be used: damaged text, another kind of event, a time of checking in
  // the future or one 30 days old or more.
  function readKept(text: string): Kept | null {
    const value = parseJson(text);
    const event = isRecord(value) ? readEvent(value.event) : null;
    if (!isRecord(value) || !isWholeNumber(value.checkedAt) || event?.kind !== PROFILE_KIND) return null;
    const { checkedAt } = value;
    const isTimely =
      checkedAt <= now() && checkedAt > now() - KEPT_SECONDS && event.created_at <= now() + AHEAD_SECONDS;
    return isTimely ? { event, checkedAt } : null;
  }

  async function load(): Promise<void> {
    for (const [pubkey, text] of await records.all()) {
      // Unusable records are only marked here; the next save removes them.
      const found = readKept(text);
      if (found) kept.set(pubkey, found);
      else unsaved.add(pubkey);
    }
  }

  /** Those that were heard of least lately go first. */
  function makeRoom(): void {
    if (kept.size <= MOST) return;
    // With 2003 profiles, the three with the smallest checkedAt go.
    const oldest = [...kept].sort(([, a], [, b]) => a.checkedAt - b.checkedAt).slice(0, kept.size - MOST);
    for (const [pubkey] of oldest) {
      kept.delete(pubkey);
      unsaved.add(pubkey);
    }
  }

  async function save(): Promise<void> {
    // Reset before writing, so that a profile which arrives meanwhile starts a wait of its own.
    isWaiting = false;
    // Must come before the changes are gathered, since it marks the keys whose records have to go.
    makeRoom();
    const changes = Array.from(unsaved, (pubkey): [string, string | null] => {
      const found = kept.get(pubkey);
      return [pubkey, found ? JSON.stringify(found) : null];
    });
    // Emptied before the wait for the store; emptying it afterwards would lose keys marked in the
    // meantime.
    unsaved.clear();
    await records.write(new Map(changes));
  }

  // A failure is only logged, so opened resolves anyway and the cache starts empty.
  const opened = load().catch((error) => console.warn('Kept profiles cannot be read:', error));
  return {
    opened,
    read: (pubkeys) =>
      pubkeys.flatMap((pubkey) => {
        const found = kept.get(pubkey);
        return found ? { event: found.event, fresh: found.checkedAt > now() - FRESH_SECONDS } : [];
      }),
    keep(event) {
      const before = kept.get(event.pubkey)?.event;
      if (before && before.id !== event.id && !isNewer(event, before)) return;
      if (utf8(JSON.stringify(event)).length > LONGEST_BYTES) return;
      kept.set(event.pubkey, { event, checkedAt: now() });
      unsaved.add(event.pubkey);
      // The save that is already waiting takes this one along.
      if (isWaiting) return;
      isWaiting = true;
      // relays tell them again
      clock.later(() => save().catch((error) => console.warn('Profiles could not be kept:', error)), TOGETHER_MS);
    },
    async clear() {
      // Otherwise loading could put profiles back after they were cleared.
      await opened;
      // Marked while the map still knows the keys; save then finds none of them and writes null
      // for each.
      for (const pubkey of kept.keys()) unsaved.add(pubkey);
      kept.clear();
      await save();
    },
  };
}
