/*
 * Runs live admissions over a memory relay with a fake clock, while the fixture writes the owner's
 * answers. createRoom gives each test its own room, link and asker. The tests cover answers that
 * are almost right, the end by retirement, a clock that is set back, and the descriptor text.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { toBase64url, utf8 } from '../../crypto/bytes.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { KINDS } from '../kinds.ts';
import { deriveRoom, generateRoomSecret } from '../room-keys.ts';
import { createRoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';
import { createLiveAdmissions } from './live-admission.ts';
import { readLiveDescriptor } from './live-admission-wire.ts';
import { answerLive, type LiveAnswer } from './live-owner-fixture.ts';
import { encodeInvitationRetirement } from './retirement.ts';

function createRoom() {
  const relay = createMemoryRelay();
  const clock = createFakeClock();
  const { invitation, inviterSk } = createRoomInvitation(true);
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  const owner = relay.connect();

  const answer = (request: NostrEvent, how?: LiveAnswer) =>
    answerLive(request, { invitation, inviterSk, secret, now: nowSeconds(clock) }, how);

  // One asker for the whole test, so its calls share the set of open questions.
  const request = createLiveAdmissions(clock);
  // The default device is the same in each call, so a second call repeats the first question.
  const ask = (ownerDevice = 'a'.repeat(64)) =>
    request({ transport: relay.connect(), invitation, roomId, ownerDevice });
  return { relay, clock, invitation, inviterSk, secret, roomId, owner, answer, ask };
}

test('the owner’s answer is valid only in its exact form', async () => {
  const { clock, secret, owner, answer, ask } = createRoom();
  // Each entry breaks the form in one way: a life of 31 seconds where 30 is the most, an extra
  // field, a negative epoch, another room, or JSON with line breaks.
  const wrong: LiveAnswer[] = [
    { lasts: 31 },
    { body: { more: 1 } },
    { body: { epoch: -1 } },
    { body: { room: 'b'.repeat(64) } },
    { write: (body) => JSON.stringify(body, null, 1) },
  ];
  owner.subscribe([{ kinds: [KINDS.INVITATION_REQUEST] }], async (request) => {
    // These go out before the right answer and have epoch 3 unless the entry sets its own. The
    // epochHint of 4 below thus shows that none of them was taken.
    for (const each of wrong) await owner.publish(answer(request, { ...each, body: { epoch: 3, ...each.body } }));
    await owner.publish(answer(request));
  });
  const admission = await ask();
  // The grant's 30 seconds end before the request's 90, so they decide the expiry.
  expect(admission).toMatchObject({ admission: { secret }, epochHint: 4, expiresAt: nowSeconds(clock) + 30 });
});

test('ends with the invitation, and asks an owner one question at a time', async () => {
  const { clock, invitation, inviterSk, owner, ask } = createRoom();
  // The expectation is attached before the retirement is published, so the rejection has a handler
  // when it comes.
  const first = expect(ask()).rejects.toThrow('this room invitation has been retired');
  // The first question is still open, so the same device and room are refused without a new
  // request.
  await expect(ask()).rejects.toThrow('live admission owner unavailable');
  await owner.publish(encodeInvitationRetirement({ invitation, inviterSk, now: nowSeconds(clock) }));
  await first;
});

test('a clock that goes back ends the wait', async () => {
  const { clock, ask } = createRoom();
  const failure = expect(ask()).rejects.toThrow('live admission expired or clock moved backwards');
  const start = clock.nowMs();
  // Five seconds back is below the latest time seen, so the next periodic check fails the wait,
  // although no event has arrived.
  clock.nowMs = () => start - 5000;
  await clock.pass(1000);
  await failure;
});

test('a descriptor names only the room of its own link', () => {
  const { invitation, roomId } = createRoom();
  const { inviter } = invitation;
  const fields = { v: 1, room: roomId, invitation: deriveInvitationId(invitation), inviter };
  const write = (text: string) => toBase64url(utf8(text));
  expect(readLiveDescriptor(write(JSON.stringify(fields)), invitation)).toBe(roomId);
  // The other link has its own id and inviter, so the rewritten text does not match.
  expect(readLiveDescriptor(write(JSON.stringify(fields)), createRoomInvitation(true).invitation)).toBeNull();
  expect(readLiveDescriptor(write(JSON.stringify(fields, null, 1)), invitation)).toBeNull();
  expect(readLiveDescriptor(write(JSON.stringify({ ...fields, more: 1 })), invitation)).toBeNull();
  // A failure to decode or parse gives null and does not reach the caller as an error.
  expect(readLiveDescriptor('not text', invitation)).toBeNull();
});
