/*
 * Exercises the store of a person's own signed profile: which events it accepts, how the choice of
 * photo outlasts a newer profile, and what a room is given. Profiles are really signed with fixed
 * secrets, while reading images and finding the cached photo are replaced by simple functions.
 */
import { expect, test } from 'vitest';
import { signEvent } from '../../../../lib/nostr/event.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { OwnProfileStore } from './own-profile-store.ts';

const clock = createFakeClock();
const NOW = clock.nowMs() / 1000;
const secret = new Uint8Array(32).fill(1);
const profile = (content: string, { at = NOW, kind = 0, by = secret } = {}) =>
  signEvent({ kind, created_at: at, tags: [], content }, by);
const ann = profile('{}').pubkey;
const PHOTO: StillImage = { v: 1, mime: 'image/png', width: 96, height: 96, data: '', sha256: '' };

function setUp(cachedPhoto: () => Promise<StillImage | null> = async () => PHOTO) {
  // Anything that is not empty reads as PHOTO, so even 'damaged?' below comes back as a picture.
  const readImage = (value: unknown) => (value ? PHOTO : null);
  const store = personInMemory();
  return new OwnProfileStore({ recordsOf: () => store, clock, readImage, cachedPhoto });
}

test('a device keeps the newest profile that the account signed', () => {
  const profiles = setUp();
  const newer = profile('{"name":"Ann"}');
  profiles.save(ann, { event: newer, photo: 'damaged?' });
  expect(profiles.get(ann)).toEqual({ event: newer, photo: PHOTO });
  // Asking twice gives the very same object, not just an equal one.
  expect(profiles.get(ann)).toBe(profiles.get(ann));
  expect(() => profiles.save(ann, { event: profile('{}', { at: NOW - 1 }) })).toThrow('This device has a newer signed');
  // The same event may be saved again; only an older one is refused. This record has no photo, so
  // the earlier one goes.
  profiles.save(ann, { event: newer }, { omitPhoto: true });
  expect(profiles.get(ann)).toEqual({ event: newer, omitPhoto: true });
});

test('what the person chose to show stays when they change their public profile', () => {
  const profiles = setUp();
  // A choice is kept along with a profile, so there must be one first.
  expect(() => profiles.choosePhoto(ann, 'none')).toThrow('none was found yet');
  profiles.save(ann, { event: profile('{}') });
  const newer = [1, 2, 3].map((later) => profile('{}', { at: NOW + later }));
  const choices = [PHOTO, 'none', 'public'] as const;
  const kept = choices.map((choice, index) => {
    profiles.choosePhoto(ann, choice);
    profiles.renew(ann, newer[index]);
    return profiles.get(ann);
  });
  // The photo and 'none' each survive the renewal that follows them, while 'public' leaves neither
  // field behind.
  expect(kept).toEqual([{ event: newer[0], photo: PHOTO }, { event: newer[1], omitPhoto: true }, { event: newer[2] }]);
});

/**
 * The content was changed after signing, so the id and signature no longer fit it.
 */
const [shortEvent, forged] = [profile('{}'), { ...profile('{}'), content: '{"name":"Eve"}' }];
// Each row breaks one rule. The long one has 4,100 letters of two bytes each, 8,200 bytes in
// UTF-8, and the last is a valid event that is not wrapped in a record.
test.each<[string, unknown]>([
  ['of another account', { event: profile('{}', { by: new Uint8Array(32).fill(2) }) }],
  ['that is a note', { event: profile('{}', { kind: 1 }) }],
  ['from the future', { event: profile('{}', { at: NOW + 61 }) }],
  ['that was changed', { event: forged }],
  ['that is too long', { event: profile(JSON.stringify({ about: 'ä'.repeat(4_100) })) }],
  ['that says a list', { event: profile('[]') }],
  ['without its record', shortEvent],
])('a profile %s is refused', (_, record) => {
  expect(() => setUp().save(ann, record)).toThrow('Paste a signed kind 0 from this Nostr account.');
});

test('a room gets the picture that this device holds, unless the person shares none', async () => {
  const event = profile('{"picture":"https://a.example/a.png"}');
  const profiles = setUp();
  profiles.save(ann, { event });
  expect(await profiles.forRoom(ann)).toEqual({ event, photo: PHOTO });
  profiles.save(ann, { event }, { omitPhoto: true });
  expect(await profiles.forRoom(ann)).toEqual({ event, omitPhoto: true });

  // A newer profile is saved while the photo is still being fetched. The photo belonged to the
  // older event, so the room must get the newer one without it.
  const late = setUp(async () => {
    late.save(ann, { event: newer });
    return PHOTO;
  });
  const newer = profile('{}', { at: NOW + 1 });
  late.save(ann, { event });
  expect(await late.forRoom(ann)).toEqual({ event: newer });
});
