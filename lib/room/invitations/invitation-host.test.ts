/*
 * Runs the host of an invitation against guests who ask to join, over a relay in memory and a
 * clock that moves only when a test says so. Each test starts with a fresh room, opens one or more
 * hosts, lets guests ask and then passes time. The results are read from three places: what the
 * guest's promise gives, which listeners were called, and which grants the relay holds. The order
 * matters, because a host decides at the moment a request arrives and stops answering when the
 * guest's time is over.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds, pause } from '../../flow/clock.ts';
import { type EventSigner, signEvent } from '../../nostr/event.ts';
import { localIdentity } from '../credentials/local-identity.ts';
import { WRONG_CLOCK } from '../errors.ts';
import { KINDS } from '../kinds.ts';
import { deriveRoom, generateRoomSecret } from '../room-keys.ts';
import { type AdmissionOptions, requestDelegatedAdmission, requestOwnerApprovedAdmission } from './admission-asker.ts';
import { encodeInvitationDecline } from './decline.ts';
import { createRoomInvitation } from './invitation.ts';
import { hostRoomInvitation, type InvitationHostOptions } from './invitation-host.ts';
import { encodeInvitationRequest } from './join-request.ts';
import { encodeInvitationRetirement } from './retirement.ts';

/**
 * Host and guests get connections of their own to one relay and share one clock. Options come last
 * in each spread, so a test can replace any default, including the transport and the clock.
 */
function createRoom(ownerApproved = false) {
  const relay = createMemoryRelay();
  const clock = createFakeClock();
  const roomSecret = generateRoomSecret();
  const { invitation: plain, inviterSk } = createRoomInvitation();
  const { roomId } = deriveRoom(roomSecret);
  // The owner-approved kind names the room it is for. The host compares that id with the one
  // derived from its room secret.
  const invitation = ownerApproved ? { ...plain, ownerApprovedRoom: roomId } : plain;
  // All hosts of a test share these listeners, so the counts run on when one host replaces
  // another.
  const heard = { onGrantPublished: vi.fn(), onGrantFailed: vi.fn(), onRetired: vi.fn() };
  const host = (options: Partial<InvitationHostOptions> = {}) =>
    hostRoomInvitation({
      transport: relay.connect(),
      clock,
      invitation,
      responderSk: inviterSk,
      roomSecret,
      ...heard,
      ...options,
    });
  const asking = (options: Partial<AdmissionOptions> = {}): AdmissionOptions => ({
    transport: relay.connect(),
    clock,
    invitation,
    ...options,
  });
  // Each repetition of a grant is a new event, so this counts sendings and not guests.
  const grants = () => relay.events.filter(({ kind }) => kind === KINDS.INVITATION_GRANT);
  return { relay, clock, roomSecret, invitation, inviterSk, heard, host, asking, grants };
}

test('a repeated request is decided once, and an admitted guest can admit the next one', async () => {
  const { clock, roomSecret, heard, host, asking, grants } = createRoom();
  // Does nothing until `admit` is called, and from then on settles that decision.
  let letIn = (_yes: boolean) => {};
  const admit = vi.fn(
    () =>
      new Promise<boolean>((resolve) => {
        letIn = resolve;
      }),
  );
  const home = host({ admit, epoch: () => 2 });
  const entered = requestDelegatedAdmission(asking({ name: ' Ben\u200b ' }));
  // The decision stays open for all this time. The host already keeps the id of the request, so a
  // repeated one does not call `admit` again.
  await clock.pass(8000);
  expect(admit).toHaveBeenCalledOnce();
  // The spaces and the invisible character around the name are gone when the host sees it.
  expect(admit.mock.lastCall).toMatchObject([{ name: 'Ben', participant: null, verifiedParticipant: null }]);
  letIn(true);
  const ben = await entered;
  expect(ben).toMatchObject({ secret: roomSecret, epoch: 2 });
  // Read right after the entry, because the next sending would follow 8 seconds later and add a
  // grant. `onGrantPublished` would still count one.
  expect([grants().length, heard.onGrantPublished.mock.calls.length]).toEqual([1, 1]);

  // With the first host gone, only the key that Ben received can answer the next guest.
  home.close();
  const { delegateSk, chain } = ben.delegate;
  host({ responderSk: delegateSk, delegation: chain });
  const { delegate } = await requestDelegatedAdmission(asking());
  // The chain has grown by one link, and the newest was issued by Ben's key.
  expect(delegate.chain.map((link) => link.issuer)).toEqual([expect.any(String), publicKeyOf(delegateSk)]);
});

test('a guest learns that they were declined, that the link has ended, or that no member answers', async () => {
  const { relay, clock, invitation, inviterSk, heard, host, asking } = createRoom();
  const answer = { invitation, responderSk: inviterSk, inviterSk };
  host({
    // A host sends nothing when `admit` gives false, so the decline has to be published here.
    admit: async ({ device, id }) => {
      const decline = encodeInvitationDecline({ ...answer, requester: device, request: id, now: nowSeconds(clock) });
      await relay.connect().publish(decline);
      return false;
    },
  });
  // No time has to pass: a no signed with the inviter's own key is final at once, unlike that of a
  // delegated member in the next test.
  await expect(requestDelegatedAdmission(asking())).rejects.toThrow(
    'Someone in the room declined your request to join.',
  );

  const stop = new AbortController();
  // Both guests ask on empty relays of their own, where nobody hosts the room.
  const stopped = requestDelegatedAdmission(asking({ transport: createMemoryRelay().connect(), signal: stop.signal }));
  // Asks for 200 seconds, but the 90 that pass below must be enough to end the wait.
  const unheard = requestDelegatedAdmission(asking({ transport: createMemoryRelay().connect(), timeoutMs: 200_000 }));
  // The expectations are attached before the abort and the passing of time, so that no rejection
  // is left unhandled.
  const failures = Promise.all([
    expect(stopped).rejects.toMatchObject({ name: 'AbortError', message: 'invitation request cancelled' }),
    expect(unheard).rejects.toThrow('the room is not answering this invitation'),
  ]);
  stop.abort();
  await clock.pass(90_000);
  await failures;

  // A retirement of another link by another inviter must not close this host.
  const foreign = createRoomInvitation();
  await relay.connect().publish(encodeInvitationRetirement({ ...foreign, now: nowSeconds(clock) }));
  await clock.pass(0);
  expect(heard.onRetired).not.toHaveBeenCalled();
  await relay.connect().publish(encodeInvitationRetirement({ ...answer, now: nowSeconds(clock), ended: true }));
  // The host has closed by now. The guest learns of the end from the notice itself, and `ended`
  // selects this message.
  await expect(requestDelegatedAdmission(asking())).rejects.toThrow('this room was ended by the person who started it');
  expect(heard.onRetired).toHaveBeenCalledOnce();
});

test('a no from a member who did not make the link is not final: another member may still admit the guest', async () => {
  const { relay, clock, roomSecret, invitation, host, asking } = createRoom();
  const first = host();
  // Whoever is admitted receives a key and a chain of delegations, and can host the same link with
  // them.
  const { delegateSk: responderSk, chain: delegation } = (await requestDelegatedAdmission(asking())).delegate;
  first.close();
  host({
    responderSk,
    delegation,
    async admit({ device: requester, id: request }) {
      const no = { invitation, responderSk, delegation, requester, request, now: nowSeconds(clock) };
      await relay.connect().publish(encodeInvitationDecline(no));
      return false;
    },
  });
  let told = '';
  // Records the message instead of rejecting, so that the test can see that the guest is still
  // waiting.
  const turnedAway = requestDelegatedAdmission(asking()).catch(({ message }: Error) => {
    told = message;
  });
  // The no arrives early but is held back. After 59 seconds the guest has heard nothing, and after
  // 60 the wait is over and the decline becomes the reason.
  await clock.pass(59_000);
  expect(told).toBe('');
  await clock.pass(1000);
  await turnedAway;
  expect(told).toBe('Someone in the room declined your request to join.');

  // The declining member still hosts and says no first. The yes of the inviter's host, five
  // seconds later, must win.
  const home = host({ admit: () => pause(clock, 5000).then(() => true) });
  const entered = requestDelegatedAdmission(asking());
  await clock.pass(6000);
  expect(await entered).toMatchObject({ secret: roomSecret });
  home.close();
});

test('a guest gets a place once false requests have ended, though relays pass their request on only once', async () => {
  const { relay, clock, roomSecret, invitation, host, asking } = createRoom();
  // A refused request keeps its place until its time is over, so strangers can fill the host
  // without being admitted.
  host({ admit: async ({ name }) => name === 'Carl' });
  const line = relay.connect();
  // Ten requests every 3 seconds make 300 in 90 seconds. The host has 256 places, so 44 are left
  // waiting, and Carl's request comes in behind them.
  for (let each = 0; each < 300; each++) {
    const now = nowSeconds(clock);
    await line.publish(encodeInvitationRequest({ invitation, requesterSk: newSecretKey(), now }));
    if (each % 10 === 9) await clock.pass(3000);
  }
  const entered = requestDelegatedAdmission(asking({ name: 'Carl', timeoutMs: 90_000 }));
  // The host keeps Carl's request and looks for free places every 8 seconds. His turn comes when
  // the earliest requests have run out.
  await clock.pass(90_000);
  expect(await entered).toMatchObject({ secret: roomSecret });
});

test('a member who comes online in the last seconds of the wait still admits the guest', async () => {
  const { relay, clock, roomSecret, host, asking } = createRoom();
  // public relays pass on no request that is older than a minute
  relay.refuse = ({ kind, created_at }) =>
    kind === KINDS.INVITATION_REQUEST && created_at < nowSeconds(clock) - 60 ? { error: new Error('expired') } : null;
  const entered = requestDelegatedAdmission(asking({ timeoutMs: 90_000 }));
  await clock.pass(75_000);
  relay.forget();
  // Only 15 of the guest's 90 seconds are left. A request dated at the start would be 75 seconds
  // old and refused by the relay, so the guest must have made a newer one.
  host();
  await clock.pass(15_000);
  expect(await entered).toMatchObject({ secret: roomSecret });
});

test.each([-85, 85])('a guest whose clock is wrong by %i seconds is admitted at once', async (seconds) => {
  const { clock, roomSecret, host, asking } = createRoom();
  host();
  // Only the date is wrong. The steady clock and the timers stay right, so the guest waits for as
  // long as others do.
  const wrong = { ...clock, nowMs: () => clock.nowMs() + seconds * 1000 };
  const entered = requestDelegatedAdmission(asking({ clock: wrong }));
  await clock.pass(3000);
  // Without an admission the race gives 'nothing', so the test fails here instead of waiting for
  // the guest.
  expect(await Promise.race([entered, 'nothing'])).toMatchObject({ secret: roomSecret });
});

test('when the key changes during an approval, only that guest loses their answer', async () => {
  const { clock, roomSecret, heard, host, asking } = createRoom(true);
  const epoch = { epoch: 1, secret: generateRoomSecret(), rotatedAt: nowSeconds(clock) };
  const moved = new Error('The host’s room key changed while sending this approval.');
  // Only the first call throws, as if the key had changed during that approval. Later calls return
  // the epoch.
  const approvedEpoch = vi
    .fn(() => epoch)
    .mockImplementationOnce(() => {
      throw moved;
    });
  host({ admit: async () => true, approvedEpoch });
  const first = requestOwnerApprovedAdmission(asking()).catch((error: Error) => error.message);
  // The failed approval ends the decision about this guest. The host does not decide the same
  // request again, so the guest waits in vain.
  await clock.pass(60_000);
  expect(await first).toBe('the room is not answering this invitation');
  expect(heard.onGrantFailed.mock.calls).toEqual([[expect.anything(), moved]]);
  // The host has survived the error and admits the next guest, who gets the room secret together
  // with the approved key.
  expect(await requestOwnerApprovedAdmission(asking())).toEqual({ secret: roomSecret, epoch });
  // a later key is not for a guest who was admitted before it
  await clock.pass(60_000);
  // One call for each guest. The second guest's grant is sent again during this minute, but with
  // the keys that were read at the decision.
  expect(approvedEpoch).toHaveBeenCalledTimes(2);
});

test('a guest who goes offline during the admission enters when they are back, as long as they wait', async () => {
  const { relay, clock, roomSecret, invitation, inviterSk, heard, host, asking, grants } = createRoom();
  // public relays pass no event on twice, nor a grant that is older than a minute
  relay.refuse = ({ kind, created_at }) =>
    kind === KINDS.INVITATION_GRANT && created_at < nowSeconds(clock) - 60 ? { error: new Error('expired') } : null;
  host({ admit: async () => true });
  const line = relay.connect();
  let isDown = true;
  // Only the receiving side is cut off. The request still goes out, so the host answers a guest
  // who hears nothing and gives no sign of it.
  const transport: typeof line = {
    ...line,
    subscribe: (filters, onEvent) => line.subscribe(filters, (event) => isDown || onEvent(event)),
  };
  const entered = requestDelegatedAdmission(asking({ transport, timeoutMs: 90_000 }));
  // The grants of the first seconds are now older than a minute. The guest depends on one of the
  // later repetitions, which come every 8 seconds.
  await clock.pass(70_000);
  isDown = false;
  await clock.pass(10_000);
  expect(await entered).toMatchObject({ secret: roomSecret });
  // Many grants have gone out by now, but the listener hears only of the first.
  expect(heard.onGrantPublished).toHaveBeenCalledOnce();
  // Now 70 + 10 + 10 = 90 seconds have passed, which is all the time a guest has. The host must
  // send nothing in the 30 seconds after that.
  await clock.pass(10_000);
  const sent = grants().length;
  await clock.pass(30_000);
  expect(grants().length).toBe(sent);

  // Nobody waits for this guest. The empty handler keeps a rejection from failing the run.
  requestDelegatedAdmission(asking()).catch(() => {});
  await clock.pass(1000);
  expect(grants().length).toBe(sent + 1);
  // The retirement closes the host in the middle of its repetitions, which would otherwise go on
  // for the guest's 90 seconds.
  await relay.connect().publish(encodeInvitationRetirement({ invitation, inviterSk, now: nowSeconds(clock) }));
  await clock.pass(60_000);
  expect(grants().length).toBe(sent + 1);
});

test('a stranger who asks again and again does not make this device answer each time', async () => {
  const { relay, clock, invitation, host, grants } = createRoom();
  host();
  const line = relay.connect();
  const now = nowSeconds(clock);
  for (let each = 0; each < 80; each++) {
    await line.publish(encodeInvitationRequest({ invitation, requesterSk: newSecretKey(), now }));
  }
  await clock.pass(100_000);
  // With 80 guests the pause grows to 8 × ceil(80 / 16) = 40 seconds, so each guest gets three or
  // four grants. A constant pause of 8 seconds would make 12 for each, 960 in all.
  expect(grants().length).toBeLessThan(400);
});

test('a guest with a wrong clock has as much time as others, and their request cannot be replayed', async () => {
  const { relay, clock, invitation, host, grants } = createRoom();
  // The decision takes 40 seconds. If the 90 seconds ran from the request's date, a guest who is
  // 80 seconds behind would have only 10 left and get no grant.
  const admit = vi.fn(() => pause(clock, 40_000).then(() => true));
  host({ admit });
  for (const secondsOff of [-80, 80]) {
    const now = nowSeconds(clock) + secondsOff;
    const request = encodeInvitationRequest({ invitation, requesterSk: newSecretKey(), now });
    admit.mockClear();
    const before = grants().length;
    await relay.connect().publish(request);
    await clock.pass(50_000);
    expect(grants().length).toBeGreaterThan(before);
    await clock.pass(50_000);
    relay.lose(request.id);
    // After 100 seconds, the request dated 80 seconds ahead is only 20 seconds old by its own
    // date. The host must therefore remember it for 80 + 90 = 170 seconds and not decide it a
    // second time.
    await relay.connect().publish(request);
    await clock.pass(0);
    expect(admit).toHaveBeenCalledOnce();
  }
});

test('an answer counts as sent only when it has left', async () => {
  const { relay, clock, heard, host, asking } = createRoom();
  const open = relay.connect();
  let isHeld = true;
  // While `isHeld` is true, the transport reports the event as held back and does not pass it on.
  // The host must treat that as a failure, though nothing is thrown here.
  const publish = async (event: Parameters<typeof open.publish>[0]) => (isHeld ? { held: true } : open.publish(event));
  host({ transport: { ...open, publish } });
  const entered = requestDelegatedAdmission(asking());
  await clock.pass(6000);
  expect([heard.onGrantFailed.mock.calls.length, heard.onGrantPublished.mock.calls.length]).toEqual([1, 0]);
  isHeld = false;
  await clock.pass(10_000);
  await entered;
  // A later repetition gets through. The failure stays reported once, and the success still
  // follows it.
  expect([heard.onGrantFailed.mock.calls.length, heard.onGrantPublished.mock.calls.length]).toEqual([1, 1]);
});

test('a room with a list of members admits nobody else, and does not ask its members about others', async () => {
  const { clock, host, asking, grants } = createRoom();
  const [ben, cem] = [newSecretKey(), newSecretKey()];
  // Listed in capital letters to show that the comparison with the proven key ignores case.
  const members = [publicKeyOf(ben).toUpperCase()];
  const admit = vi.fn(async () => true);
  host({ policy: { tier: 'open', members }, admit });
  // In turn: a person with a proof who is not on the list, one who names Ben's key without proving
  // it, and one who says nothing about who they are.
  const turnedAway = [{ identity: localIdentity(cem) }, { participant: publicKeyOf(ben) }, {}].map((who) =>
    expect(requestDelegatedAdmission(asking(who))).rejects.toThrow('the room is not answering'),
  );
  await clock.pass(60_000);
  await Promise.all(turnedAway);
  // The list is checked before `admit`, so the members are not bothered with requests that cannot
  // succeed.
  expect([grants().length, admit.mock.calls.length]).toEqual([0, 0]);

  // remote signers set the date of their events themselves
  const restamping: EventSigner = {
    pubkey: publicKeyOf(ben),
    // The signed date is 30 seconds earlier than the one asked for, and the proof must be accepted
    // all the same.
    signEvent: async (event) => signEvent({ ...event, created_at: event.created_at - 30 }, ben),
  };
  await requestDelegatedAdmission(asking({ identity: restamping }));
  expect(admit).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ verifiedParticipant: publicKeyOf(ben) }));
});

test('says that the signer did not finish, or returned something else', async () => {
  const { clock, asking, relay } = createRoom();
  const sk = newSecretKey();
  const pubkey = publicKeyOf(sk);
  // The signer never settles, so only the asker's own time limit can end this.
  const silent = requestDelegatedAdmission(asking({ identity: { pubkey, signEvent: () => new Promise(() => {}) } }));
  const failure = expect(silent).rejects.toThrow('the account did not finish signing the invitation request');
  await clock.pass(60_000);
  await failure;
  // The signature is valid, but for an event with other content. The asker has to compare what
  // comes back with what it gave to the signer.
  const changing: EventSigner = { pubkey, signEvent: async (event) => signEvent({ ...event, content: '' }, sk) };
  await expect(requestDelegatedAdmission(asking({ identity: changing }))).rejects.toThrow(
    'invalid invitation account proof',
  );
  // Neither guest has sent anything, because the request waits for a good proof.
  expect(relay.events).toEqual([]);
});

test('refuses to host an invitation without the right to do so', () => {
  const { host } = createRoom();
  const approved = createRoom(true);
  const approvedEpoch = () => ({ epoch: 1, secret: generateRoomSecret(), rotatedAt: 1 });
  const admit = async () => true;
  // Wrapped in functions because the host throws at once instead of returning a promise. The third
  // case lacks `admit`. The fourth has everything, but its secret belongs to another room than the
  // invitation names.
  const cases: [() => unknown, string][] = [
    [() => host({ responderSk: newSecretKey() }), 'responder is not delegated for invitation'],
    [() => host({ approvedEpoch }), 'a fresh epoch requires an owner-approved invitation'],
    [() => approved.host({ approvedEpoch }), 'serving a rotated room key requires the owner and explicit approval'],
    [() => approved.host({ approvedEpoch, admit, roomSecret: generateRoomSecret() }), 'names another room'],
  ];
  for (const [begin, message] of cases) expect(begin).toThrow(message);
});

// The cases lie on both sides of the tolerated difference: 80 seconds pass and 100 do not.
test.each([
  ['80 seconds ahead is let in', 80, null],
  ['100 seconds ahead reads that it is the clock', 100, WRONG_CLOCK],
  ['an hour ahead reads that it is the clock', 3600, WRONG_CLOCK],
])('a guest whose clock is %s', async (_what, ahead, problem) => {
  const { clock, roomSecret, host, asking } = createRoom();
  const admit = vi.fn(async () => true);
  const home = host({ admit });
  const guestClock = { ...clock, nowMs: () => clock.nowMs() + ahead * 1000 };
  // Turns success and failure into one value, the secret or the message, so that a single
  // expectation covers all cases.
  const outcome = requestDelegatedAdmission(asking({ clock: guestClock })).then(
    ({ secret }) => secret,
    ({ message }: Error) => message,
  );
  await clock.pass(60_000);
  expect(await outcome).toEqual(problem ?? roomSecret);
  // A guest too far ahead gets a decline from the host itself, and `admit` is not asked.
  expect(admit).toHaveBeenCalledTimes(problem ? 0 : 1);
  home.close();
});
