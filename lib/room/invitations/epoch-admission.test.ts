/*
 * Checks how a set of stored events becomes one welcome or one refusal. The helper request plays
 * the relays: it hands fixed events to requestEpochAdmission and reports which sources answered.
 * Welcomes and retirements are encoded and signed with the keys declared before the tests, so the
 * decoders under test do their full checks.
 */
import { expect, test } from 'vitest';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { StoredQuery } from '../events/stored-query.ts';
import { deriveRoom } from '../room-keys.ts';
import { requestEpochAdmission } from './epoch-admission.ts';
import { encodeEpochInvitation, epochInvitation, type WelcomeParts } from './epoch-invitation.ts';
import { encodeInvitationRetirement } from './retirement.ts';

const now = 1_800_000_000;
const authoritySk = newSecretKey();
const invitation = epochInvitation(new Uint8Array(32).fill(7), publicKeyOf(authoritySk));
const secret = new Uint8Array(32).fill(8);
const { roomId } = deriveRoom(secret);
const welcome = (parts: Partial<WelcomeParts> = {}) =>
  encodeEpochInvitation({ invitation, authoritySk, roomId, current: { epoch: 3, secret }, now, ...parts });
const retire = (ended: boolean) => encodeInvitationRetirement({ invitation, inviterSk: authoritySk, now, ended });

/**
 * By default a has finished and b is reported unavailable, so both have an outcome and the result
 * counts. The filters are ignored, and events arrive in the order given.
 */
function request(events: readonly NostrEvent[], unavailable: readonly string[] = ['b'], signal?: AbortSignal) {
  const query: StoredQuery = async (_filters, onEvent) => {
    for (const event of events) onEvent(event);
    return { queried: ['a', 'b'], eosed: ['a'], unavailable };
  };
  return requestEpochAdmission({ invitation, query, signal });
}

test('a welcome opens the room at its epoch, however many relays hold it', async () => {
  const app = { board: 'tea', at: 1 };
  // Differs from the other welcome only in key order and signing time, and neither counts as a
  // conflict.
  const again = welcome({ app: { at: 1, board: 'tea' }, now: now + 1 });
  const damaged = { ...welcome(), content: 'A' };
  expect(await request([damaged, welcome({ app }), again])).toEqual({
    roomId,
    authority: invitation.inviter,
    current: { epoch: 3, secret },
    app,
  });
});

test('a doubtful welcome admits nobody', async () => {
  // Only the last byte differs. At epoch 3 the secret is not tied to the room id, so both welcomes
  // are valid and only comparing them shows the conflict.
  const other = { epoch: 3, secret: new Uint8Array(32).fill(8).fill(9, 31) };
  // The 257 copies are one above the limit, so even identical welcomes are refused.
  const refused: [readonly NostrEvent[], string][] = [
    [[], 'epoch invitation is not available on queried relays'],
    [[welcome(), welcome({ current: other })], 'epoch invitation has conflicting valid welcomes'],
    [[welcome(), welcome({ app: {} })], 'epoch invitation has conflicting valid welcomes'],
    [[welcome(), retire(false)], 'this room invitation has been retired'],
    [[retire(true), retire(false), welcome()], 'this room was ended by the person who started it'],
    [Array(257).fill(welcome()), 'stored epoch invitation result is incomplete'],
  ];
  for (const [events, message] of refused) await expect(request(events), message).rejects.toThrow(message);
  // With nothing reported unavailable, b has no outcome.
  await expect(request([welcome()], [])).rejects.toThrow('did not report every queried source exactly once');
  await expect(request([welcome()], ['b'], AbortSignal.abort())).rejects.toThrow('epoch admission cancelled');
});
