import { expect, test, vi } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { runAttempt } from '../../../../lib/flow/attempt.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { createRoomInvitation, type RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { encodeInvitationRetirement } from '../../../../lib/room/invitations/retirement.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { saveRoomStorageNodes } from '../../files/group-storage/storage-node-list.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createRoomContext, type RoomAccess } from '../../open/room-context.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { keepRetiredLinks } from '../../records/retired-links.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { keepLinkWorking } from './keep-link-working.ts';
import { createLoadLink } from './load-link.ts';

const SIX_HOURS_MS = 6 * 60 * 60 * 1000;
const ANN = 'a'.repeat(64);

/** Ann's second computer, in a room that she made on the first. */
function setUp(participant = ANN) {
  const [clock, relay, records] = [createFakeClock(), createMemoryRelay(), personInMemory()];
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  const { invitation, inviterSk } = createRoomInvitation(true);
  const list = (listed: RoomInvitation) =>
    rememberRoom(records, {
      roomId,
      openedAt: 1,
      link: encodeRoomLink('https://example.org/j/', { invitation: listed, relays: [], iceUrls: [] }),
    });
  list(invitation);
  saveRoomOwnerRecord(records, roomId, ANN, { key: toHex(inviterSk), members: [], removed: [] });
  const room = createRoomContext('link', 'Choir');
  const { inviter: authority } = invitation;
  const access = {
    roomId,
    authority,
    invitation,
    inviterSk: null,
    secret,
    relays: ['wss://relay.example/'],
    policy: null,
  };
  room.load({ ...access, endsAt: null } as unknown as RoomAccess);
  const retired = vi.fn();
  const transport = relay.connect();
  const tools = { transport, session: { roomId, participant }, person: { records }, page: { clock } };
  keepLinkWorking(Object.assign(room, tools) as unknown as OpenRoom, retired);
  return {
    clock,
    relay,
    transport,
    room,
    invitation,
    list,
    retired,
    kept: (events: readonly NostrEvent[]) => keepRetiredLinks(records, roomId, events),
    link: () => loadSavedRoom(records, roomId)?.link,
    /** As when the page is loaded anew. */
    async opensAgain(link: string) {
      const load = createLoadLink({
        store: records,
        clock,
        participant: () => '',
        known: () => ({ roomSecret: secret }),
      } as never);
      await runAttempt(room, (attempt) => load(attempt, { link, show() {} }));
    },
    published: () => relay.events.filter(({ kind }) => kind === KINDS.GROUP_INVITATION),
    keepsFilesAt: (node: string) => saveRoomStorageNodes(records, roomId, { nodes: [node], version: 1 }),
    retire: () => transport.publish(encodeInvitationRetirement({ invitation, inviterSk, now: nowSeconds(clock) })),
    /** The invitations that come back to relays which have lost them, in the next six hours. */
    async renewed(): Promise<readonly unknown[]> {
      await clock.pass(0);
      for (const { id, kind } of [...relay.events]) if (kind === KINDS.GROUP_INVITATION) relay.lose(id);
      const before = relay.events.length;
      await clock.pass(SIX_HOURS_MS);
      const sent = relay.events.slice(before).filter(({ kind }) => kind === KINDS.GROUP_INVITATION);
      return sent.map((event) => tagValue(event, 'd'));
    },
  };
}

test('a group link is renewed by any device of its maker that is in the room, and by no other', async () => {
  const { invitation, renewed, room } = setUp();
  expect(await renewed()).toEqual([deriveInvitationId(invitation)]);
  await room.close();
  expect(await renewed()).toEqual([]);
  expect(await setUp('b'.repeat(64)).renewed()).toEqual([]);
});

test('relays get the same invitation back, and another one only when there is something new in it', async () => {
  const { clock, transport, published, keepsFilesAt } = setUp();
  const publish = vi.spyOn(transport, 'publish');
  await clock.pass(4 * SIX_HOURS_MS);
  const [first] = published();
  expect(published()).toEqual([first]);
  expect(publish.mock.calls).toEqual(Array(5).fill([first]));
  keepsFilesAt('https://files.example');
  await clock.pass(4 * SIX_HOURS_MS);
  expect(published()).toHaveLength(2);
});

test('relays that missed the end of a link hear of it again', async () => {
  const { relay, retire, kept, renewed } = setUp();
  await retire();
  kept(relay.events.slice(-1));
  relay.forget();
  await renewed();
  expect(relay.events.map(({ kind }) => kind)).toContain(KINDS.INVITATION_RETIREMENT);
});

test('a link that was replaced is not brought back, also when the relays have lost word of that', async () => {
  const { relay, invitation, renewed, retire, retired, list, link, opensAgain } = setUp();
  await retire();
  expect(await renewed()).toEqual([]);
  expect(retired).toHaveBeenCalledExactlyOnceWith(invitation, { ended: false, destruct: false });
  relay.forget();
  expect(await renewed()).toEqual([]);

  const old = link() ?? '';
  const next = { ...invitation, bearer: generateRoomSecret() };
  list(next);
  await opensAgain(old);
  expect(link()).not.toBe(old);
  expect(await renewed()).toEqual([deriveInvitationId(next)]);
});
