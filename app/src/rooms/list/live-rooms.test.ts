import { expect, test, vi } from 'vitest';
import { randomBytes } from '../../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { roomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomEnd } from '../../../../lib/room/invitations/retirement.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { authoritySk, createWorld, roomId, secret } from '../../../../lib/session/session-fixture.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import type { Person } from '../../account/person.ts';
import type { Page } from '../../open/page.ts';
import type { RoomBlocks } from '../../people/blocks.ts';
import { keepAdmission } from '../../records/kept-admissions.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { leaveSavedRoom, rememberRoom } from '../../records/saved-rooms.ts';
import { createSharedStore } from '../../records/stores.ts';
import { followLiveRooms } from './live-rooms.ts';

test('a person hears that a room which they have left destroys itself, and of nothing else there', async () => {
  const { clock, relay } = createWorld();
  const now = nowSeconds(clock);
  const storage = createMemoryStore();
  const records = createSharedStore(storage);
  const invitation = roomInvitation(randomBytes(32), publicKeyOf(authoritySk), true);
  const link = encodeRoomLink('https://rooms.example/j/', { invitation, relays: ['wss://a.example'], iceUrls: [] });
  rememberRoom(records, { roomId, link, openedAt: now });
  keepAdmission(records, invitation, { roomSecret: secret }, now);
  leaveSavedRoom(records, roomId);

  const line = relay.connect();
  const asked = vi.spyOn(line, 'subscribe');
  const stage = { shown: null, docked: null };
  const destructs = createListeners<[string, boolean]>();
  const destructed = vi.fn();
  destructs.add(destructed);
  const page = { clock, storage, stage, destructs, relays: { pool: () => line } } as unknown as Page;
  const resaved = vi.fn();
  const rooms = followLiveRooms({ ...createLife(), records, pubkey: null } as unknown as Person, page, {
    blocked: {} as RoomBlocks,
    changed() {},
    resaved,
    followReading: () => () => {},
    knocked: () => () => {},
  });
  const saved = loadSavedRoom(records, roomId);
  rooms.watch(saved ? [saved] : []);
  await clock.pass(1000);
  expect(asked.mock.calls.flatMap(([filters]) => filters.flatMap(({ kinds }) => kinds))).toEqual([
    KINDS.INVITATION_RETIREMENT,
  ]);

  const terms = { now, destruct: true, endsAt: now + 3600 };
  await relay.connect().publish(encodeRoomEnd({ roomId, authoritySk, ...terms }));
  await clock.pass(1000);
  expect(destructed).toHaveBeenCalledExactlyOnceWith(roomId, false);
  expect(loadSavedRoom(records, roomId)).toMatchObject({ destruct: true });
  expect(resaved).toHaveBeenCalledOnce();
  rooms.clear();
});
