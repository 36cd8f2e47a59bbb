/*
 * Drives the ledger with made-up times and no network, so each case is just a row of calls at
 * chosen distances from T. The ledger hands its state on only through a snapshot, and cases about
 * a restart send that through JSON into a new ledger, as storage would.
 */
import { expect, test } from 'vitest';
import { DAY, descriptorOf, grantFor, key, pubkey, T } from '../../../lib/home-node/home-node-fixture.ts';
import { createNodeLedger } from './ledger.ts';

const node = descriptorOf();
const [BEN, EVE] = [pubkey(3), pubkey(4)];
const device = (byte: number) => pubkey(20 + byte);
const open = (kept: unknown = null) => createNodeLedger(node, key(1), kept);

test('a person has five devices at a time, and one whose time is over makes room', () => {
  const ledger = open();
  const grants = [1, 2, 3, 4, 5].map((each) => ledger.admit(BEN, device(each), T));
  expect(() => ledger.admit(BEN, device(6), T)).toThrow('five devices');
  expect(() => ledger.admit(EVE, device(1), T)).toThrow('somebody else');
  // Day 25 is close enough to the end for admit to sign anew under the same grant id. That keeps
  // device 1 alive on day 31, while the other four have run out and leave room for device 6.
  const longer = ledger.admit(BEN, device(1), T + 25 * DAY);
  expect(longer).toMatchObject({ grantId: grants[0]?.grantId, createdAt: T + 25 * DAY });
  expect(ledger.admit(BEN, device(6), T + 31 * DAY).device).toBe(device(6));
});

test('only what still holds is taken back, also after a restart', () => {
  const ledger = open();
  ledger.admit(BEN, device(1), T);
  ledger.admit(BEN, device(2), T + 20 * DAY);
  const again = open(JSON.parse(JSON.stringify(ledger.snapshot(T + 20 * DAY))));
  // Device 1 ran out before day 31 and is just forgotten, so only device 2, admitted on day 20,
  // needs a revocation.
  expect(again.remove([BEN], T + 31 * DAY).map((grant) => [grant.device, grant.status])).toEqual([
    [device(2), 'revoked'],
  ]);
  expect([again.members, again.renew(T + 45 * DAY)]).toEqual([[], []]);
});

test('a device that carries a person’s pass makes them no member', () => {
  const ledger = open();
  expect(ledger.take(grantFor(device(1)), EVE, T)).toBe(true);
  expect(ledger.take(grantFor(device(2), {}, 8), EVE, T)).toBe(false);
  // The grant is filed under Eve although she is no member, so removing her still finds it.
  expect([ledger.members, ledger.remove([EVE], T + 1)]).toEqual([[], [expect.objectContaining({ status: 'revoked' })]]);
});

test.each([15, 25, 60, 2000])(
  'after a clock was %i days ahead for a while, removed members are out and all others still in',
  (days) => {
    const [before, ahead, after] = [T - 18 * DAY, T + days * DAY, T + 60];
    const ledger = open();
    const { grantId } = ledger.admit(BEN, device(1), before);
    ledger.admit(EVE, device(2), T);
    ledger.renew(ahead);
    ledger.remove([BEN], ahead);
    const again = open(JSON.parse(JSON.stringify(ledger.snapshot(ahead))));
    // Ben's revocation is dated ahead, so it is replaced: a grant dated after, then a revocation
    // one second later, under the same grant id.
    const [end, ...others] = again.remove([BEN], after);
    expect([end, others]).toMatchObject([{ grantId, device: device(1), status: 'revoked' }, []]);
    // nodes take nothing that is dated later
    expect(end?.createdAt).toBeLessThanOrEqual(after + 30);
    again.renew(after);
    expect(again.renew(T + 21 * DAY)).toMatchObject([{ device: device(2), createdAt: T + 21 * DAY }]);
  },
);
