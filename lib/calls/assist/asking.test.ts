/*
 * Tests how a device asks others to forward for it, and how it answers when asked. Ann's device is
 * the one under test, and the other four exist just as entries in a list of people. Signals that
 * it sends are written down as short strings, answers are fed in by hand, and a fake clock drives
 * repeats and timeouts. No connection is ever opened, so both functions for that throw.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { Participant } from '../../session/people-view.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import { createAssisting } from './assisting.ts';
import { rankAssistCandidates } from './offer.ts';

const h = (digit: string) => digit.repeat(64);
const [ANN, BEN, CEM, DAN, EVE] = [h('a'), h('b'), h('c'), h('d'), h('e')] as const;
const offer = {
  reachability: 'public',
  capacity: { uplinkBps: 10_000_000, peers: 1, perPeerBps: 1_000_000 },
  relaying: 0,
  maxRelayed: 3,
};

/**
 * The returned sets `on` and `near` are live: changing them changes who is in the call and whom
 * Ann reaches directly. Eve is not near, which is why Ann needs help to reach her.
 */
function sitDown() {
  const clock = createFakeClock();
  const said: string[] = [];
  const on = new Set([ANN, BEN, CEM, DAN, EVE]);
  const people = () =>
    [...on].map((device) => ({
      participant: device,
      devices: [device],
      agent: false,
      call: { devices: [{ device, assist: device === CEM || device === DAN ? offer : undefined }] },
    })) as unknown as Participant[];
  const session = { participants: people } as unknown as Parameters<typeof createAssisting>[1]['session'];
  const near = new Set<string>([BEN, CEM, DAN]);
  let isOffering = false;
  const assisting = createAssisting(
    { device: ANN, clock, random: Math.random, allowRelays() {} },
    {
      session,
      deviceSk: new Uint8Array(32).fill(1),
      // Writes a signal as receiver, type, subject and answer. A request has no answer, and `join`
      // turns undefined into nothing, so it ends in a space: "c assist e ".
      transmit: (to, { type, assist, accept }: CallSignal) =>
        void said.push([to[0], type, assist?.[0], accept].join(' ')),
      isNear: (device) => near.has(device),
      openConnection() {
        throw new Error('Nobody connects here.');
      },
    },
    { isOffering: () => isOffering, isWanted: () => isOffering, onHelp() {} },
  );
  return {
    ...assisting,
    clock,
    on,
    near,
    // Empties the list, so each call gives what was sent since the last one.
    heard: () => said.splice(0),
    offer: () => {
      isOffering = true;
    },
    reachEve() {
      let failures = 0;
      const peer = assisting.reach({
        remoteDevice: EVE,
        generation: 0,
        tracks: [],
        openConnection: () => {
          throw new Error('Nobody connects here.');
        },
        onTrack() {},
        onFailed: () => void failures++,
        announced: () => [],
        onForwarded() {},
      });
      peer.begin();
      return { ...peer, failures: () => failures };
    },
  };
}

test('a helper that declines, does not answer or leaves the call is not asked again', async () => {
  const { clock, on, heard, reachEve, handleSignal, canReach, follow } = sitDown();
  // The ranking depends on the devices' ids, so the test asks it for the order and does not assume
  // one.
  const [first = '', second = ''] = rankAssistCandidates(
    [ANN, EVE],
    [CEM, DAN].map((device) => ({ device, offer })),
  );
  const asked = (device: string) => `${device[0]} assist e `;

  const one = reachEve();
  // relays may lose the request
  await clock.pass(2000);
  expect(heard()).toEqual([asked(first), asked(first)]);
  // This helper has not been asked yet, so its refusal must not end the attempt that waits for the
  // first.
  handleSignal(second, { type: 'assist', assist: EVE, accept: false });
  expect(one.failures()).toBe(0);
  handleSignal(first, { type: 'assist', assist: EVE, accept: false });
  expect(one.failures()).toBe(1);
  one.close();

  const other = reachEve();
  expect(heard()).toEqual([asked(second)]);
  // A helper has ten seconds to answer. With both helpers used up, Eve then counts as out of
  // reach.
  await clock.pass(9999);
  expect(other.failures()).toBe(0);
  await clock.pass(1);
  expect([other.failures(), canReach(EVE)]).toEqual([1, false]);
  other.close();

  // everything begins anew for a device that comes back
  on.delete(EVE);
  // Must run while Eve is absent, so that the list without her is seen before she returns.
  follow();
  on.add(EVE);
  expect(canReach(EVE)).toBe(true);
  const last = reachEve();
  // The first helper, forgotten as a refuser, is the one being asked again, so its leaving ends
  // the attempt.
  on.delete(first);
  follow();
  expect(last.failures()).toBe(1);
});

test('a device helps only when it offers to, and only two others that it reaches itself', () => {
  const { near, heard, handleSignal, offer } = sitDown();
  const ask = (from: string, assist: string) => handleSignal(from, { type: 'assist', assist });
  // Ben and Cem are both near, so the missing offer is the sole reason to decline. The later
  // requests fail because both ends are the same device, because Eve is not near, and because Ben
  // no longer is.
  ask(BEN, CEM);
  offer();
  ask(BEN, BEN);
  ask(BEN, EVE);
  near.delete(BEN);
  ask(BEN, CEM);
  expect(heard()).toEqual(['b assist c false', 'b assist b false', 'b assist e false', 'b assist c false']);
});
