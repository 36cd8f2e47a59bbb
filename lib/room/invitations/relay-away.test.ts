import { expect, test } from 'vitest';
import { A, B, C, scriptedPool } from '../../../testing/scripted-pool.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { generateRoomSecret } from '../room-keys.ts';
import { requestPersistentRoomAdmission } from './group-admission.ts';
import { encodePersistentInvitation } from './group-invitation.ts';
import { createRoomInvitation } from './invitation.ts';
import { findPublishedInvitation } from './published-invitation.ts';
import { encodeInvitationRetirement } from './retirement.ts';

const RETIRED = 'this room invitation has been retired';

/** A group link, and relays that answer when the test says so. */
function createLink(relays: readonly string[]) {
  const { clock, pool: transport, latest } = scriptedPool(relays);
  const { invitation, inviterSk } = createRoomInvitation(true);
  const secret = generateRoomSecret();
  const parts = { invitation, inviterSk, now: nowSeconds(clock) };
  return {
    clock,
    secret,
    copy: encodePersistentInvitation({ ...parts, secret }),
    retirement: encodeInvitationRetirement(parts),
    /** What a guest hears at the door. */
    enters: () => requestPersistentRoomAdmission(invitation, { transport, clock }).catch(({ message }) => message),
    /** What the room's keeper hears, who would publish the invitation again. */
    looks: () => findPublishedInvitation(invitation, { transport, clock }),
    answers(url: string, ...events: readonly NostrEvent[]) {
      const socket = latest(url);
      socket.open();
      const { request } = socket;
      for (const event of events) socket.say('EVENT', request, event);
      socket.say('EOSE', request);
    },
  };
}

test('a guest does not wait for the one relay of three that is away', async () => {
  const { clock, secret, copy, enters, answers } = createLink([A, B, C]);
  const entered = enters();
  for (const url of [A, B]) answers(url, copy);
  await clock.pass(2_000);
  expect(await entered).toMatchObject({ secret });
});

test('a relay that hides the end of a link lets no guest in while an honest one is slow', async () => {
  for (const relays of [
    [A, B],
    [A, B, C],
  ]) {
    const { clock, copy, retirement, enters, answers } = createLink(relays);
    const entered = enters();
    answers(A, copy);
    await clock.pass(6_000);
    answers(B, copy, retirement);
    expect(await entered).toBe(RETIRED);
  }
});

test('a guest whose link two relays have lost gets it from the slow third one', async () => {
  const { clock, secret, copy, enters, answers } = createLink([A, B, C]);
  const entered = enters();
  for (const url of [A, B]) answers(url);
  await clock.pass(6_000);
  answers(C, copy);
  expect(await entered).toMatchObject({ secret });
});

test('the keeper of a room hears of a link’s end from the last relay, and brings no ended link back', async () => {
  const { clock, copy, retirement, looks, answers } = createLink([A, B, C]);
  const found = looks();
  for (const url of [A, B]) answers(url, copy);
  await clock.pass(6_000);
  answers(C, retirement);
  expect(await found).toMatchObject({ retirement: { ended: false }, newest: null });
});
