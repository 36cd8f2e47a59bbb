/*
 * Runs profile sharing and room photos together over sessions in one simulated world. The first
 * test shows that a quiet room gets no profile, neither through `shareOwnProfile` nor by a direct
 * call to the session. The second follows a photo from Ann's profile to Ben's screen, then lets a
 * photo that Ben sets himself come before it and go again. Time moves only when the test passes it
 * on the world's clock.
 */
import { expect, test, vi } from 'vitest';
import { parseLogoRecord } from '../../../../lib/chat/logo-image.ts';
import { GREY_DOT } from '../../../../lib/chat/logo-image-fixture.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import type { RosterProfile } from '../../../../lib/room/wire/roster-profile.ts';
import { createWorld, openSession } from '../../../../lib/session/session-fixture.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createParticipantPhotos } from '../../pictures/participant-photos.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { createRoomPhotos } from './room-photos.ts';
import { shareOwnProfile } from './share-own-profile.ts';

/**
 * One fixed key both for Ann's identity and for signing, so that the profile events are really
 * hers.
 */
const annSk = new Uint8Array(32).fill(2);

test('no profile goes to the relays of a quiet room', async () => {
  const profileFor = vi.fn(async () => null);
  const access = { policy: { tier: 'open', members: [], quiet: true } };
  // Access is enough of a room here: the function returns at the quiet policy before it uses the
  // session.
  shareOwnProfile({ ...createLife(), access } as unknown as OpenRoom, { profileFor, onShown: () => () => {} });
  expect(profileFor).not.toHaveBeenCalled();

  const world = createWorld();
  const identity = localIdentity(annSk);
  const policy = { tier: 'open', members: [identity.pubkey], quiet: true } as const;
  const ann = openSession(world, 'Ann', { room: { policy }, person: { identity } });
  await ann.join();
  const event = signEvent({ kind: 0, created_at: world.clock.nowMs() / 1000, tags: [], content: '{}' }, annSk);
  // The session refuses on its own account as well, so the rule does not rest on the caller alone.
  expect(() => ann.shareProfile({ event })).toThrow('Profile sharing is unavailable in this room.');
});

test('members see the photo that another one shares, also when it comes later, and rather the one that they set themselves', async () => {
  const world = createWorld();
  const device = { readImage: parseLogoRecord };
  const ann = openSession(world, 'Ann', { device, person: { identity: localIdentity(annSk) } });
  const ben = openSession(world, 'Ben', { device });
  await Promise.all([ann.join(), ben.join()]);
  const photos = createRoomPhotos(ben, createParticipantPhotos(personInMemory()));
  const seen = vi.fn();
  // Asks for the photo at the moment of each notice, so `seen` records what a redraw would have
  // shown.
  photos.onChange(() => seen(photos.of(ann.participant)));

  const content = JSON.stringify({ name: 'Ann', picture: 'https://photos.example/ann.png' });
  const event = signEvent({ kind: 0, created_at: world.clock.nowMs() / 1000, tags: [], content }, annSk);
  // Reassigned further down; `profileFor` reads the variable when it is called and so gives the
  // newer one from then on.
  let profile: RosterProfile = { event };
  const shown = createListeners();
  const profileFor = vi.fn(async () => profile);
  shareOwnProfile({ ...createLife(), session: ann } as unknown as OpenRoom, { profileFor, onShown: shown.add });
  await world.clock.pass(1000);
  expect(ben.profileOf(ann.participant)).toEqual({ event });
  // The event is the same and only the photo is new. What was shared counts as event id plus photo
  // hash, so '<id> undefined' becomes '<id> <hash>' and the profile goes out a second time.
  profile = { event, photo: GREY_DOT };
  shown.tell();
  await world.clock.pass(1000);
  expect(seen.mock.lastCall).toEqual([GREY_DOT]);
  expect(profileFor).toHaveBeenCalledWith(ann.participant);

  // Parsed from a copy, to give an object of its own: the two photos have equal content, and
  // `toBe` can still tell which of them is returned.
  const own = parseLogoRecord({ ...GREY_DOT });
  photos.set(ann.participant, own);
  expect(photos.of(ann.participant)).not.toBe(ben.profileOf(ann.participant)?.photo);
  // Null takes Ben's choice away, and the photo that Ann shares shows through again.
  photos.set(ann.participant, null);
  expect(photos.of(ann.participant)).toBe(ben.profileOf(ann.participant)?.photo);
});
