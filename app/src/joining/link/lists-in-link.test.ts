import { expect, test } from 'vitest';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { readRoomStorageNodes, saveRoomStorageNodes } from '../../files/group-storage/storage-node-list.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createRoomContext, type RoomAccess } from '../../open/room-context.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { openWindow } from '../ways-in-fixture.ts';
import { keepLinkWorking } from './keep-link-working.ts';

test('a renewed link tells newcomers where files go, but not members who have heard it from the room’s authority', async () => {
  const [clock, relay] = [createFakeClock(), createMemoryRelay()];
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  const { invitation, inviterSk } = createRoomInvitation(true);
  const relays = ['wss://memory.example/'];
  const link = encodeRoomLink('https://rooms.example/j/', { invitation, relays, iceUrls: [] });
  const records = personInMemory();
  rememberRoom(records, { roomId, link, openedAt: 1 });
  const signed = { nodes: ['https://new.example'], version: 5, sig: 'ef'.repeat(64) };
  saveRoomStorageNodes(records, roomId, signed);
  const room = createRoomContext(link, 'Choir');
  room.load({
    authority: invitation.inviter,
    invitation,
    inviterSk,
    secret,
    relays,
    policy: null,
    endsAt: null,
  } as unknown as RoomAccess);
  const tools = {
    transport: relay.connect(),
    session: { roomId, participant: '' },
    person: { records },
    page: { clock },
  };
  keepLinkWorking(Object.assign(room, tools) as unknown as OpenRoom, () => {});
  await clock.pass(1000);

  const [newcomer, member] = [openWindow({ clock, relay }), openWindow({ clock, relay })];
  const newer = { ...signed, nodes: ['https://newer.example'], version: 6 };
  saveRoomStorageNodes(member.records, roomId, newer);
  for (const { ways } of [newcomer, member]) ways.open(link);
  await clock.pass(1000);
  expect(readRoomStorageNodes(newcomer.records, roomId)).toMatchObject({
    nodes: signed.nodes,
    version: clock.nowMs() / 1000 - 2,
  });
  expect(readRoomStorageNodes(member.records, roomId)).toEqual(newer);
});
