/*
 * Runs persistent admission requests against an in-memory relay and a fake clock, to show how
 * several stored copies of one invitation are combined or refused. Each createGroup call makes its
 * own relay, clock, invitation and room secret, so tests share no events. Unless a test passes its
 * own transport, a request opens a new connection to the relay that the copies were published on.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { randomBytes } from '../../crypto/bytes.ts';
import { signEvent } from '../../nostr/event.ts';
import { KINDS } from '../kinds.ts';
import { generateRoomSecret } from '../room-keys.ts';
import { InvitationNotFoundError, requestPersistentRoomAdmission } from './group-admission.ts';
import { encodePersistentInvitation } from './group-invitation.ts';
import { createRoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';

const start = 1_767_225_600;

function createGroup() {
  const relay = createMemoryRelay();
  const transport = relay.connect();
  // The fake clock takes milliseconds, while event times are in seconds.
  const clock = createFakeClock(start * 1000);
  const { invitation, inviterSk } = createRoomInvitation(true);
  const room = { invitation, inviterSk, secret: generateRoomSecret() };
  return {
    room,
    clock,
    // The settings are spread last, so a test can replace even the room secret and still sign with
    // the same inviter key.
    publish: (settings: object, now = start) =>
      transport.publish(encodePersistentInvitation({ ...room, now, ...settings })),
    retire(notice: object) {
      const tags = [['d', deriveInvitationId(invitation)]];
      const content = JSON.stringify({ v: 1, ...notice });
      const event = { kind: KINDS.INVITATION_RETIREMENT, created_at: start, tags, content };
      return transport.publish(signEvent(event, inviterSk));
    },
    request: (from = relay.connect()) => requestPersistentRoomAdmission(invitation, { transport: from, clock }),
    publishEvent: transport.publish,
  };
}

test('the newest settings of all copies count, but never a later end', async () => {
  const { room, publish, request } = createGroup();
  // The end stays at start + 5000 from the oldest copy, although a newer one says start + 9000.
  // Relays come from the copy at start + 10, and storage with its time from the copy at start, the
  // only one that names any. The bare copy at start + 20 clears nothing.
  const [early, late] = [{ endsAt: start + 5000, destruct: true }, { endsAt: start + 9000 }];
  await publish({ ...early, relays: ['wss://old.example/'], storage: ['https://old.example'] });
  await publish({ ...late, relays: ['wss://new.example/'] }, start + 10);
  await publish({}, start + 20);
  expect(await request()).toEqual({
    secret: room.secret,
    ...early,
    relays: ['wss://new.example/'],
    storage: ['https://old.example'],
    storageAt: start,
  });
});

test('a damaged copy does not hide a valid one', async () => {
  const { room, publish, publishEvent, request } = createGroup();
  const good = encodePersistentInvitation({ ...room, now: start + 5 });
  // The damaged copy is dated 5 seconds after the valid one, so choosing the newest before
  // checking it would lose the room.
  await publishEvent({ ...good, id: '0'.repeat(64), content: good.content.replace(/^.{9}/, 'A'.repeat(9)) });
  await publish({});
  expect((await request()).secret).toEqual(room.secret);
});

test('a retired invitation opens nothing, though its copies are still there', async () => {
  for (const [notice, message] of [
    [{ ended: true }, 'this room was ended by the person who started it'],
    [{}, 'this room invitation has been retired'],
  ] as const) {
    const { publish, retire, request } = createGroup();
    await retire(notice);
    // This copy is dated 10 seconds after the retirement, which must still win.
    await publish({}, start + 10);
    await expect(request()).rejects.toThrow(message);
  }
});

test('an invitation to two rooms opens neither', async () => {
  const { publish, request } = createGroup();
  await publish({});
  await publish({ secret: randomBytes(32) });
  await expect(request()).rejects.toThrow('the group invitation names conflicting rooms');
});

test('says when the relays do not have the invitation, and when they do not answer', async () => {
  const { clock, request } = createGroup();
  await expect(request()).rejects.toThrow('the group invitation is not available on its relays');

  let open = 0;
  // Accepts subscriptions but never calls back, and counts those still open.
  const silent = {
    publish: async () => {},
    subscribe() {
      open++;
      return () => void open--;
    },
    close() {},
  };
  const waiting = request(silent);
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const failure = expect(waiting).rejects.toThrow(
    new InvitationNotFoundError('the group invitation could not be loaded from its relays'),
  );
  expect(open).toBe(1);
  await clock.pass(15_000);
  await failure;
  // Giving up must also close the subscription, or it would stay open after the failure.
  expect(open).toBe(0);
});
