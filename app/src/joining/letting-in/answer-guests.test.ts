import { expect, test, vi } from 'vitest';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { type DelegationChain, extendDelegation } from '../../../../lib/room/invitations/delegation.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createRoomContext, type RoomAccess } from '../../open/room-context.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { answerGuests } from './answer-guests.ts';
import { createKnocks } from './knocks.ts';

test.each([
  ['may let others in', 1, 0, 1],
  ['no longer may', 1, 43_200, 0],
  ['are the last in the row', 16, 0, 0],
])('a guest who was let in comes back into the room, also when they %s', (_who, depth, secondsAgo, listening) => {
  const clock = createFakeClock();
  const { invitation, inviterSk } = createRoomInvitation();
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  let delegate: { delegateSk: Uint8Array; chain: DelegationChain } = { delegateSk: inviterSk, chain: [] };
  for (let link = 0; link < depth; link++) {
    const delegateSk = newSecretKey();
    const terms = { invitation: deriveInvitationId(invitation), room: roomId, delegate: publicKeyOf(delegateSk) };
    const chain = extendDelegation(delegate.chain, terms, delegate.delegateSk, nowSeconds(clock) - secondsAgo);
    delegate = { delegateSk, chain };
  }
  const transport = createMemoryRelay().connect();
  const subscribe = vi.spyOn(transport, 'subscribe');
  const access = {
    authority: invitation.inviter,
    invitation,
    secret,
    delegate,
    inviterSk: null,
    policy: null,
  } as unknown as RoomAccess;
  const room = createRoomContext('link', 'Choir');
  room.load(access);
  const joined = {
    transport,
    session: { roomId, participant: 'a', epoch: 0, participants: () => [], onChange: () => () => {} },
  };
  const page = { clock, stage: createRoomStage() };
  const open = Object.assign(room, joined, { page, person: { records: personInMemory() }, say() {} });
  answerGuests(open as unknown as OpenRoom, {
    knocks: createKnocks({ clock, onChange() {} }),
    approved: { epochToGrant: vi.fn() },
    metInRoom: () => null,
    retired() {},
    knocked: () => () => {},
    blocked: { has: () => false },
  });
  expect(subscribe).toHaveBeenCalledTimes(listening);
});
