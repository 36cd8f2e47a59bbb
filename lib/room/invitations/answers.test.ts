import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { conversationKey, encryptNip44 } from '../../crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { deriveRoom, generateRoomSecret } from '../room-keys.ts';
import type { AskedRequest } from './answer.ts';
import { encodeInvitationDecline, isInvitationDecline } from './decline.ts';
import { canLetIn, type DelegationChain, verifyInvitationDelegation } from './delegation.ts';
import { decodeDelegatedGrant, decodeOwnerApprovedGrant, encodeInvitationGrant, type GrantParts } from './grant.ts';
import { createRoomInvitation, roomInvitation } from './invitation.ts';
import events from './invitation-events.json' with { type: 'json' };
import { decodeInvitationRequest } from './join-request.ts';

const now = 1_800_000_010;
const seq = (first: number) => Uint8Array.from({ length: 32 }, (_, index) => first + index);
const keyOf = (last: number) => new Uint8Array(32).fill(last, 31);
const request = 'ab'.repeat(32);

test('reads the answers of another implementation, and none that was changed or is late', () => {
  const invitation = roomInvitation(seq(64), publicKeyOf(keyOf(4)));
  const asked = { invitation, requesterSk: keyOf(2), request: events.joinRequest.id };
  expect(decodeInvitationRequest(events.joinRequest, invitation, now)).toMatchObject({ device: publicKeyOf(keyOf(2)) });
  const admission = decodeDelegatedGrant(events.grant, { ...asked, now });
  expect(admission).toMatchObject({ secret: seq(0), epoch: 1, delegate: { delegateSk: keyOf(2) } });
  expect(admission?.delegate.chain).toHaveLength(1);

  const readers: [NostrEvent, (event: NostrEvent, at: number) => unknown][] = [
    [events.joinRequest, (event, at) => decodeInvitationRequest(event, invitation, at)],
    [events.grant, (event, at) => decodeDelegatedGrant(event, { ...asked, now: at })],
    [events.decline, (event, at) => isInvitationDecline(event, { ...asked, now: at }) || null],
  ];
  for (const [event, read] of readers) {
    expect(read(event, now)).not.toBeNull();
    expect(read(event, now + 90)).toBeNull();
    expect(read({ ...event, content: event.content.replace('As', 'Bs') }, now)).toBeNull();
    expect(read({ ...event, tags: [['d', request], ...event.tags.slice(1)] }, now)).toBeNull();
  }
});

function createRoom(ownerApproved = false) {
  const { invitation: plain, inviterSk } = createRoomInvitation();
  const roomSecret = generateRoomSecret();
  const { roomId } = deriveRoom(roomSecret);
  const invitation = ownerApproved ? { ...plain, ownerApprovedRoom: roomId } : plain;
  const guestSk = newSecretKey();
  const grant = (parts: Partial<GrantParts> = {}) =>
    encodeInvitationGrant({
      invitation,
      responderSk: inviterSk,
      roomSecret,
      now,
      request,
      requester: publicKeyOf(guestSk),
      ...parts,
    });
  const asked: AskedRequest = { invitation, requesterSk: guestSk, request, now };
  return { invitation, inviterSk, roomSecret, guestSk, asked, grant };
}

test('an admitted guest can admit the next one, for no longer than their own right lasts, and 16 times in a row', () => {
  const { invitation, inviterSk, grant } = createRoom();
  let host: { readonly delegateSk: Uint8Array; readonly chain: DelegationChain } = {
    delegateSk: inviterSk,
    chain: [],
  };
  const letInNext = (at: number) => {
    const requesterSk = newSecretKey();
    const terms = {
      responderSk: host.delegateSk,
      delegation: host.chain,
      requester: publicKeyOf(requesterSk),
      now: at,
    };
    const admission = decodeDelegatedGrant(grant(terms), { invitation, requesterSk, request, now: at });
    if (!admission) throw new Error('not let in');
    return admission.delegate;
  };
  for (let depth = 1; depth <= 16; depth++) host = letInNext(now + depth * 60);
  expect(host.chain.map(({ expiresAt }) => expiresAt)).toEqual(Array(16).fill(now + 60 + 43_200));
  expect(() => letInNext(now + 960)).toThrow('invitation delegation is at maximum depth');

  const { chain } = host;
  const shorter = chain.slice(1);
  const rights = [
    canLetIn(chain, now),
    canLetIn(shorter, now),
    canLetIn(shorter, now + 60 + 43_200),
    canLetIn([], now),
  ];
  expect(rights).toEqual([false, true, false, true]);
  const responder = publicKeyOf(host.delegateSk);
  expect(verifyInvitationDelegation(invitation, chain, now + 960)).toBe(responder);
  const [first, ...rest] = chain as [DelegationChain[number], ...DelegationChain];
  const broken: [string, DelegationChain, number][] = [
    ['over', chain, now + 60 + 43_200],
    ['without its beginning', rest, now],
    ['prolonged', [{ ...first, expiresAt: first.expiresAt + 1 }, ...rest], now],
    ['for another room', [{ ...first, room: request }, ...rest], now],
  ];
  for (const [what, links, at] of broken) expect(verifyInvitationDelegation(invitation, links, at), what).toBeNull();
});

test('a stranger with the link can neither admit nor decline a guest', () => {
  const { invitation, inviterSk, roomSecret, guestSk, asked, grant } = createRoom();
  const strangerSk = newSecretKey();
  expect(() => grant({ responderSk: strangerSk })).toThrow('responder is not delegated for invitation');
  const no = { invitation, requester: publicKeyOf(guestSk), request, now };
  expect(() => encodeInvitationDecline({ ...no, responderSk: strangerSk })).toThrow('responder is not delegated');

  const says = (body: object, responderSk: Uint8Array) => {
    const content = encryptNip44(JSON.stringify(body), conversationKey(responderSk, publicKeyOf(guestSk)));
    return signEvent({ ...grant(), content }, responderSk);
  };
  const declined = { v: 3, decision: 'declined', request, delegation: [] };
  expect(isInvitationDecline(says(declined, inviterSk), asked)).toBe(true);
  expect(isInvitationDecline(says(declined, strangerSk), asked)).toBe(false);
  expect(isInvitationDecline(says({ ...declined, secret: '' }, inviterSk), asked)).toBe(false);

  // another guest's delegation, copied from a grant that the stranger got
  const theirs = decodeDelegatedGrant(grant({ requester: publicKeyOf(strangerSk) }), {
    ...asked,
    requesterSk: strangerSk,
  });
  const stolen = { v: 2, request, secret: toHex(roomSecret), delegation: theirs?.delegate.chain };
  expect(decodeDelegatedGrant(says(stolen, strangerSk), asked)).toBeNull();
});

test('an approved device gets the present key, and no right to admit others', () => {
  const { asked, roomSecret, grant } = createRoom(true);
  const approvedEpoch = { epoch: 3, secret: seq(32), rotatedAt: now - 5 };
  const event = grant({ approvedEpoch });
  expect(decodeOwnerApprovedGrant(event, asked)).toEqual({ secret: roomSecret, epoch: approvedEpoch });
  expect(decodeDelegatedGrant(event, asked)).toBeNull();

  const stale = 'owner-approved admission requires the root and a fresh epoch';
  const refused: [Partial<GrantParts>, string][] = [
    [{}, stale],
    [{ approvedEpoch, epoch: 3 }, stale],
    [{ approvedEpoch: { ...approvedEpoch, secret: roomSecret } }, stale],
    [{ approvedEpoch: { ...approvedEpoch, epoch: 0 } }, stale],
    [{ approvedEpoch: { ...approvedEpoch, rotatedAt: now + 1 } }, stale],
    [{ approvedEpoch, roomSecret: seq(0) }, 'owner-approved invitation names another room'],
  ];
  for (const [parts, message] of refused) expect(() => grant(parts)).toThrow(message);
});
