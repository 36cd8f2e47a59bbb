/*
 * Exercises the connection to a keeper's inbox with a fake home server and a fake clock. Wraps are
 * deposited over a device's line or pushed straight into the server's events, then read back over
 * the keeper's line or compared with what the server holds. The tests settle which events a page
 * returns, when it may be called complete, and what a failed deposit does and does not tell the
 * caller.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { signEvent } from '../../nostr/event.ts';
import { readKeeperInboxPermission } from '../formats/inbox-permission.ts';
import { depositToKeeperInbox, type InboxLine, publishKeeperPermission, readKeeperInboxPage } from './inbox-line.ts';
import { createKeeperInbox } from './keeper-inbox-fixture.ts';
import {
  ann,
  box,
  id,
  kay,
  lostDevice,
  node,
  otherDevice,
  permissionWith,
  repeated,
  signerOf,
  T,
  WEEK,
} from './revocation-fixture.ts';
import { wrapRevocationRequest } from './send-request.ts';

const wrapAt = (createdAt: number) =>
  wrapRevocationRequest(
    {
      sender: ann,
      keeper: kay,
      device: lostDevice,
      sessions: [id(41)],
      boxes: [node],
      createdAt,
      expiration: createdAt + WEEK,
    },
    { signer: signerOf(1), random: () => 0, current: () => true },
  );

function setUp(letsIn: (pubkey: string) => boolean = (pubkey) => pubkey === kay || pubkey === otherDevice) {
  const inbox = createKeeperInbox(letsIn);
  const clock = createFakeClock(T * 1000);
  // The byte picks who signs in; the server, box and clock are the same for both lines.
  const lineOf = (byte: number): InboxLine => ({
    link: inbox.link,
    box,
    signer: signerOf(byte),
    clock,
    current: () => true,
  });
  return { ...inbox, clock, keeper: lineOf(3), device: lineOf(4) };
}

test('a keeper gives leave to deposit, and reads what was left', async () => {
  const { keeper, device, events } = setUp();
  await publishKeeperPermission(keeper, readKeeperInboxPermission(permissionWith(), T));
  // The page below spans T - 10 to T, so the wrap from T - 9 is inside and the one from T - 99 is
  // not.
  const [earlier, later, old] = await Promise.all([T - 9, T, T - 99].map(wrapAt));
  for (const wrap of [earlier, later, old]) if (wrap) await depositToKeeperInbox(device, wrap);
  // Pushed past the deposit step: it names the keeper and fits the span, but has a second
  // recipient, and the page must leave it out.
  events.push(
    signEvent(
      {
        kind: 1059,
        created_at: T,
        tags: [
          ['p', kay],
          ['p', ann],
        ],
        content: 'x',
      },
      repeated(9),
    ),
  );
  expect(await readKeeperInboxPage(keeper, T - 10, T)).toEqual({ events: [later, earlier], complete: true });
});

test('a page that may lack requests is not called complete', async () => {
  const { keeper, events } = setUp();
  events.push(await wrapAt(T));
  // One wrap and 63 others make 64, the limit of a page. At that number the server may be holding
  // back more, even if some of these are not requests.
  for (let number = 1; number < 64; number++) {
    events.push(signEvent({ kind: 1059, created_at: T, tags: [['p', kay]], content: '' }, repeated(number)));
  }
  expect((await readKeeperInboxPage(keeper, T - 10, T)).complete).toBe(false);
});

test('a deposit is done when the home server says so, and not before', async () => {
  const { device, events, line, clock } = setUp();
  const wrap = await wrapAt(T);
  line.isAnswerLost = true;
  // The expectation is attached before the clock moves, so the rejection is already awaited when
  // it comes.
  const deposit = expect(depositToKeeperInbox(device, wrap)).rejects.toThrow(
    'Private keeper deposit was not confirmed.',
  );
  await clock.pass(10_000);
  await deposit;
  // The wrap did arrive although the deposit failed, so that error does not prove that nothing was
  // left.
  expect(events).toEqual([wrap]);

  // Here the server refuses the sender and stores nothing, yet the message is the same as for a
  // lost answer.
  const stranger = setUp(() => false);
  await expect(depositToKeeperInbox(stranger.device, wrap)).rejects.toThrow(
    'Private keeper deposit was not confirmed.',
  );
  expect(stranger.events).toEqual([]);
});
