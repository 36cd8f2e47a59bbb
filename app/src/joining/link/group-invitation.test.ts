import { beforeEach, expect, test, vi } from 'vitest';
import { runAttempt } from '../../../../lib/flow/attempt.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { fetchGroupInvitation } from './group-invitation.ts';
import { publishGroupInvitation } from './publish-group-invitation.ts';

const FIRST = 'wss://first.example/';
const FURTHER = 'wss://further.example/';
const silent: Transport = { publish: () => new Promise(() => {}), subscribe: () => () => {}, close() {} };

/** A group link that names one relay, in a program that knows another. */
function createLink() {
  const clock = createFakeClock();
  const relays = { first: createMemoryRelay(), further: createMemoryRelay() };
  const room = { ...createRoomInvitation(true), secret: generateRoomSecret() };
  const further = relays.further.connect();
  const [openPool, close, say] = [vi.fn(() => further), vi.spyOn(further, 'close'), vi.fn()];
  const shown = new AbortController();
  const owner = { current: () => !shown.signal.aborted, signal: shown.signal };
  return {
    clock,
    openPool,
    close,
    say,
    secret: room.secret,
    overtake: () => shown.abort(),
    publish: (relay: 'first' | 'further') =>
      publishGroupInvitation(room, { transport: relays[relay].connect(), clock }),
    publishOn: (transport: Transport) => publishGroupInvitation(room, { transport, clock }),
    fetch(others = [FURTHER], transport = relays.first.connect()) {
      const link = { invitation: room.invitation, relays: [FIRST], transport };
      const needs = { openPool, lookup: { after: () => others }, clock, say };
      return runAttempt(owner, (attempt) => fetchGroupInvitation(attempt, link, needs));
    },
  };
}

beforeEach(() => void vi.spyOn(console, 'info').mockImplementation(() => {}));

test('a guest with the link finds the room while no member is there', async () => {
  const { publish, fetch, secret, openPool } = createLink();
  await publish('first');
  expect(await fetch()).toMatchObject({ admission: { secret }, furtherRelays: [] });
  expect(openPool).not.toHaveBeenCalled();
});

test('looks further when the relays of the link have lost the invitation, or do not answer', async () => {
  for (const answers of [true, false]) {
    const { publish, fetch, secret, openPool, close, say, clock } = createLink();
    await publish('further');
    const found = fetch(undefined, answers ? undefined : silent);
    await clock.pass(answers ? 0 : 15_000);
    expect(await found).toMatchObject({ admission: { secret }, furtherRelays: ['wss://memory.example/'] });
    expect(openPool).toHaveBeenCalledExactlyOnceWith([FURTHER]);
    expect(say).toHaveBeenCalledExactlyOnceWith('Looking further for this room’s invitation…');
    expect(close).toHaveBeenCalledOnce();
  }
});

test('says that no relay has the invitation, and asks no other relay once the person went elsewhere', async () => {
  const lost = 'the group invitation is not available on its relays';
  const { fetch, openPool, overtake } = createLink();
  await expect(fetch([])).rejects.toThrow(lost);
  expect(openPool).not.toHaveBeenCalled();
  await expect(fetch()).rejects.toThrow(lost);
  expect(openPool).toHaveBeenCalledOnce();

  const overtaken = fetch();
  overtake();
  expect(await overtaken).toBeUndefined();
  expect(openPool).toHaveBeenCalledOnce();
});

test('a group link that no relay saved is a failure', async () => {
  const { publishOn, clock } = createLink();
  const publishing = expect(publishOn(silent)).rejects.toThrow('the relays did not save the group invitation');
  await clock.pass(15_000);
  await publishing;
  const refusal = new Error('every relay rejected the event');
  await expect(publishOn({ ...silent, publish: () => Promise.reject(refusal) })).rejects.toThrow(refusal);
});
