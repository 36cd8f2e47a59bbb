import { expect, test, vi } from 'vitest';
import { newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import { isInvitationDecline } from '../../../lib/room/invitations/decline.ts';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { admissionRequestTransport } from './asking/admission-request-transport.ts';
import type { GuardedTransport } from './asking/guarded-transport.ts';
import { prepareAdmissionDecline } from './letting-in/admission-decline.ts';
import { createKnocks, type Guest } from './letting-in/knocks.ts';

/** Publishes as a pool does: not a word after the permission has ended. */
function guardedRelay() {
  const sent: NostrEvent[] = [];
  const relay = { sent, fails: false };
  const transport: GuardedTransport = {
    subscribe: () => () => {},
    async publishGuarded(event, isWanted) {
      if (!isWanted()) throw new Error('Publication is no longer authorised.');
      if (relay.fails) throw new Error('no relay reached');
      sent.push(event);
    },
    close() {},
  };
  return { relay, transport };
}

const request = (kind: number = KINDS.INVITATION_REQUEST) =>
  signEvent({ kind, created_at: 1, tags: [], content: '' }, newSecretKey());

test('one request leaves, as often as it takes and only while the person asks', async () => {
  const { relay, transport } = guardedRelay();
  const steps: string[] = [];
  let isAsking = true;
  const road = admissionRequestTransport(transport, {
    current: () => isAsking,
    show: (next) => void steps.push(next),
  });
  const own = request();
  relay.fails = true;
  await expect(road.publish(own)).rejects.toThrow('no relay reached');
  relay.fails = false;
  await road.publish(own);
  expect(steps).toEqual(['sending', 'reconnecting', 'waiting']);
  await expect(road.publish(request())).rejects.toThrow('Another admission request is already active.');
  await expect(road.publish(request(KINDS.CHAT))).rejects.toThrow('no longer available');
  isAsking = false;
  await expect(road.publish(own)).rejects.toThrow('no longer available');
  expect(relay.sent).toEqual([own]);
});

test('a refusal is one event, and of no use once the guest has stopped waiting', async () => {
  const { relay, transport } = guardedRelay();
  const clock = createFakeClock();
  const now = clock.nowMs() / 1000;
  const { invitation, inviterSk } = createRoomInvitation();
  const requesterSk = newSecretKey();
  const { id } = request();
  const prepare = () =>
    prepareAdmissionDecline({
      invitation,
      transport,
      clock,
      request: id,
      responderSk: inviterSk,
      delegation: [],
      requester: publicKeyOf(requesterSk),
      expiresAt: now + 90,
      stillCurrent: () => true,
    });
  const decline = prepare();
  relay.fails = true;
  await expect(decline.send()).rejects.toThrow('no relay reached');
  relay.fails = false;
  await decline.send();
  expect(relay.sent).toEqual([decline.event]);
  expect(isInvitationDecline(decline.event, { invitation, requesterSk, request: id, now })).toBe(true);

  await clock.pass(89_000);
  const late = prepare();
  await clock.pass(2000);
  await expect(late.send()).rejects.toThrow('This admission decision is no longer current.');
  expect(prepare).toThrow('no longer current');
  expect(relay.sent).toHaveLength(1);
});

test('a guest who knocks is let in, refused or forgotten, once', async () => {
  expectWarning('A refusal could not be sent');
  const clock = createFakeClock();
  const knocks = createKnocks({ clock, onChange() {} });
  const refuse = vi.fn(async () => {});
  const guest = (id: string): Guest => ({
    id,
    name: null,
    device: 'ab'.repeat(32),
    account: null,
    proof: 'none',
    refuse,
  });
  const statusOf = (id: string) => knocks.cards.find((card) => card.guest.id === id)?.status;

  const letIn = knocks.ask(guest('let in'));
  knocks.answer('let in', 'letIn');
  knocks.answer('let in', 'decline');
  expect([await letIn, statusOf('let in')]).toEqual([true, 'Sending invitation…']);
  knocks.settle('let in', false);
  expect(statusOf('let in')).toMatch('could not be sent');
  knocks.settle('let in', true);
  expect(refuse).not.toHaveBeenCalled();

  const refused = knocks.ask(guest('refused'));
  refuse.mockRejectedValueOnce(new Error('no relay reached'));
  knocks.answer('refused', 'decline');
  expect(await refused).toBe(false);
  await clock.pass(0);
  expect(statusOf('refused')).toMatch('Refusal was not confirmed.');
  knocks.answer('refused', 'retryDecline');
  await clock.pass(0);
  expect(refuse).toHaveBeenCalledTimes(2);

  const first = knocks.ask(guest('patient'));
  const second = knocks.ask(guest('patient'));
  expect([await first, knocks.cards.length]).toEqual([false, 1]);
  await clock.pass(90_000);
  expect([await second, knocks.cards.length]).toEqual([false, 0]);

  // whoever knocks again and again does not cover the conversation
  for (let each = 0; each < 100; each++) void knocks.ask(guest(`${each}`));
  knocks.drop('1');
  expect(knocks.cards.map((card) => card.guest.id)).toEqual(['0', '2', '3']);
});
