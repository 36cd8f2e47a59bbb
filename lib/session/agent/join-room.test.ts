/*
 * Runs programs in rooms on a simulated relay and clock, and checks what they hear, answer, send
 * and delete. createRoom builds a room with Kim, the program that keeps it, and the members Ada
 * and Cem; createWayIn then gives a `join` for a further program on the same relay, with spies on
 * its transport. A join that waits for answers goes through inTime, which moves the clock
 * meanwhile. Messages need time too, so the tests let some pass before they look at what arrived.
 * clock.pass takes milliseconds, while nowSeconds and the statements count seconds.
 */
import { isEphemeralKind } from 'nostr-tools/kinds';
import { expect, test, vi } from 'vitest';
import { sha256 } from '../../crypto/hash.ts';
import { publicKeyOf, signDigest } from '../../crypto/nostr-keys.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { Filter, NostrEvent } from '../../nostr/event.ts';
import { matchesAny } from '../../nostr/filter.ts';
import { generateDeviceKeys, localIdentity } from '../../room/credentials/local-identity.ts';
import { requestDelegatedAdmission } from '../../room/invitations/admission-asker.ts';
import { KINDS } from '../../room/kinds.ts';
import { encodeRoomLink, parseRoomLink } from '../../room/links/room-link.ts';
import { newKeeperState } from '../keeper/keeper-state.ts';
import { createPerson } from '../person-fixture.ts';
import { createRoomAgent, type RoomAgentNeeds } from '../room-agent.ts';
import { authoritySk, createWorld, secret, type World } from '../session-fixture.ts';
import { type JoinRoomNeeds, joinRoomAgent } from './join-room.ts';

// Vitest moves these calls above the imports, so the key functions that this test imports are the
// replaced ones too.
vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const RELAY = 'wss://a.example/';
const [ADA, CEM] = [generateDeviceKeys(), generateDeviceKeys()];
const HELLO = { id: 'scribe', name: 'Scribe' };

/** Lets time pass while the work waits for answers. */
async function inTime<Result>({ clock }: World, work: Promise<Result>): Promise<Result> {
  // A refusal while the clock moves would otherwise count as an unhandled rejection, since nobody
  // awaits `work` yet. The caller still gets it from the return below.
  work.catch(() => {});
  await clock.pass(20_000);
  return work;
}

/**
 * createRoom spreads these last, so a `state` given here replaces the built one entirely, and
 * `persistent` then has no effect.
 */
type RoomChanges = Partial<RoomAgentNeeds> & { readonly world?: World; readonly persistent?: boolean };

/** Kim is a program that keeps the room. Ada and Cem are members. */
async function createRoom({ world = createWorld(), persistent = true, ...needs }: RoomChanges = {}) {
  const { clock, relay } = world;
  const fresh = newKeeperState(nowSeconds(clock), needs.ends?.at, needs.ends?.destruct ?? false);
  const kim = await inTime(
    world,
    createRoomAgent({
      state: { ...fresh, secret, inviterSk: authoritySk, persistent },
      transport: relay.connect(),
      clock,
      random: () => 0,
      name: 'Kim',
      link: { base: 'https://rooms.example/j/', relays: [RELAY] },
      ...needs,
    }),
  );
  const [ada, cem] = [
    createPerson(world, 'Ada', { person: { identity: localIdentity(ADA.secretKey) } }),
    createPerson(world, 'Cem', { person: { identity: localIdentity(CEM.secretKey) } }),
  ];
  for (const person of [ada, cem]) await person.comes();
  return { world, kim, ada, cem };
}

function createWayIn({ relay, clock }: World, link: string) {
  // The same spies serve all transports of this way in, so `closed` can be compared with the
  // number of transports opened.
  const [setRelays, closed] = [vi.fn(), vi.fn()];
  const openTransport = vi.fn((_relays: readonly string[]) => {
    const line = relay.connect();
    const close = () => {
      closed();
      line.close();
    };
    return {
      ...line,
      setRelays,
      close,
      query: async (_url: string, filters: readonly Filter[]) => {
        const events = relay.events.filter((event) => matchesAny(filters, event));
        return { events, complete: true };
      },
      // Carries out a deletion request at once, whoever signed it: each event named in an `e` tag
      // is lost. A program that named another's event would thus delete it, and the test of
      // deletions would show that.
      publishQuietly: async (_url: string, request: NostrEvent) => {
        for (const [name, id = ''] of request.tags) if (name === 'e') relay.lose(id);
      },
    };
  });
  const join = (needs: Partial<JoinRoomNeeds> = {}) =>
    joinRoomAgent({ link, openTransport, clock, random: () => 0, name: 'Scribe', ...needs });
  return { join, openTransport, setRelays, closed };
}

/** Ada's signed statement, valid for an hour. */
function ownedByAda(agent: string, issuedAt: number) {
  const term = { agent, principal: ADA.pubkey, issuedAt, expiresAt: issuedAt + 3600 };
  // The signed text repeats the fields in a fixed order, so a change to `term` needs the same
  // change here, or the proof no longer holds. For issuedAt 1000 it contains 1000:4600. The
  // agent's key is part of it, which ties the statement to one program.
  const words = ['quendle/v1/agent-owner', agent, ADA.pubkey, issuedAt, term.expiresAt, ''].join(':');
  return { ...term, sig: signDigest(sha256(words), ADA.secretKey) };
}

test('members see whose agent has come, and only its owner and the room’s admins can answer it', async () => {
  const { world, kim, ada, cem } = await createRoom();
  const { clock } = world;
  const self = generateDeviceKeys();
  const identity = localIdentity(self.secretKey);
  const { join } = createWayIn(world, kim.url);
  const owner = ownedByAda(self.pubkey, nowSeconds(clock));
  const scribe = await inTime(world, join({ identity, agent: { owner, requestReceipts: true } }));
  const seen = () =>
    cem
      .here()
      .participants()
      .find(({ participant }) => participant === self.pubkey);
  expect(seen()).toMatchObject({
    agent: true,
    requestReceipts: true,
    owner: { principal: ADA.pubkey, strength: 'proof' },
  });

  await scribe.session.chat.send('At your service');
  await clock.pass(1000);
  expect(cem.here().chat.messages().at(-1)?.owner?.principal).toBe(ADA.pubkey);

  const ask = async (id: string) => {
    const answer = vi.fn();
    void scribe.requestApproval({ id, text: 'May I?' }).then(answer);
    await clock.pass(1000);
    return answer;
  };
  const says = async (who: typeof ada, id: string) => {
    const text = JSON.stringify({ op: 'approval', id, verdict: 'approve' });
    await who.here().channel('control').send(text);
    await clock.pass(1000);
  };
  const first = await ask('q1');
  // Cem is a member, but neither an admin nor the owner. The answer is ignored and the question
  // stays open, so Ada can still settle it.
  await says(cem, 'q1');
  expect(first).not.toHaveBeenCalled();
  await says(ada, 'q1');
  expect(first).toHaveBeenCalledWith(expect.objectContaining({ by: ADA.pubkey, expired: false }));

  kim.trust([CEM.pubkey]);
  await clock.pass(1000);
  expect(scribe.keeper.admins).toEqual([CEM.pubkey]);
  const second = await ask('q2');
  await says(cem, 'q2');
  expect(second).toHaveBeenCalledWith(expect.objectContaining({ by: CEM.pubkey }));

  // the proof of its owner has expired
  await clock.pass(3_600_000);
  // Joining and the steps above have already used more than 20 seconds of the proof's hour, so a
  // further 3600 end it. The owner is still shown, but only as a claim.
  expect(seen()?.owner?.strength).toBe('claim');
  const third = await ask('q3');
  await says(ada, 'q3');
  // An expired question would also have called the spy, so its silence means that the answer was
  // refused and q3 is still open.
  expect(third).not.toHaveBeenCalled();
});

test('an agent gets only recent requests, and obeys only the room’s authority', async () => {
  const { world, kim, ada } = await createRoom();
  const { clock } = world;
  const { join, setRelays } = createWayIn(world, kim.url);
  const self = generateDeviceKeys();
  const host = self.pubkey;
  const says = async (operation: object) => {
    await ada.here().channel('control').send(JSON.stringify(operation));
    await clock.pass(1000);
  };
  // This request is 61 seconds old when the program starts to join. createAgentTalk skips what was
  // sent more than LATEST_SECONDS before its start, so the wait has to be longer than that.
  await says({ op: 'invite', host, agent: HELLO.id });
  await clock.pass(60_000);
  const on = { request: vi.fn(), invited: vi.fn() };
  const scribe = await inTime(world, join({ identity: localIdentity(self.secretKey), on }));
  await says({ op: 'dismiss', host, agent: HELLO.id });
  expect(on.request.mock.calls.map(([request, said]) => [request.op, said.participant])).toEqual([
    ['dismiss', ADA.pubkey],
  ]);
  const invite = { to: host, room: 'dd'.repeat(32), link: 'https://rooms.example/j/#x' };
  await ada.here().chat.send('Come over', { invite });
  await ada.here().chat.send('And you', { invite: { ...invite, to: CEM.pubkey } });
  await clock.pass(1000);
  expect(on.invited.mock.calls).toEqual([[invite, expect.objectContaining({ participant: ADA.pubkey })]]);

  const { sign } = kim.session;
  const meeting = sign({ op: 'meeting', on: true, speakers: [ADA.pubkey], version: 2 });
  const relays = sign({ op: 'relays', relays: ['wss://b.example/'], version: 2 });
  // The signature still covers version 2 with the old fields, so these altered copies fail
  // although 3 is newer. Were one accepted, the genuine version 2 below would come too late.
  await says({ ...meeting, speakers: [CEM.pubkey], version: 3 });
  await says({ ...relays, relays: ['wss://evil.example/'], version: 3 });
  expect([scribe.mayHear(CEM.pubkey), setRelays.mock.calls]).toEqual([true, []]);
  await says(meeting);
  await says(relays);
  // Rightly signed, but 1 is not above the version 2 already taken, so an old statement sent again
  // changes nothing.
  await says(sign({ op: 'meeting', on: false, speakers: [], version: 1 }));
  await says(sign({ op: 'relays', relays: ['wss://old.example/'], version: 1 }));
  expect([ADA, CEM].map(({ pubkey }) => scribe.mayHear(pubkey))).toEqual([true, false]);
  expect(setRelays.mock.calls).toEqual([[[RELAY, 'wss://b.example/']]]);
});

test('a link that an agent cannot use is refused before anything is sent', async () => {
  const { world, kim } = await createRoom();
  const { join, openTransport } = createWayIn(world, '');
  const { invitation } = parseRoomLink(kim.url);
  const link = (more: object) =>
    encodeRoomLink('https://rooms.example/j/', { invitation, relays: [], iceUrls: [], ...more });
  await expect(join({ link: link({ pairingCode: new Uint8Array(32) }) })).rejects.toThrow('this is a pairing link');
  await expect(
    join({ link: link({ policy: { tier: 'open', quiet: true, members: [ADA.pubkey, CEM.pubkey] } }) }),
  ).rejects.toThrow('this is a quiet room, which this program cannot enter');
  expect(openTransport).not.toHaveBeenCalled();

  const policy = { tier: 'open', agents: 'owned-by-members' };
  // The text is that of NO_OWNER in agent-self.ts: the policy asks for a member as owner, and this
  // join hands over no statement.
  await expect(inTime(world, join({ link: link({ policy }) }))).rejects.toThrow('no ownership proof');
});

test('in a quiet room a program sends only wraps, and its questions wait as long as answers take there', async () => {
  const world = createWorld();
  const { clock, relay } = world;
  const [keeper, guest] = [generateDeviceKeys(), generateDeviceKeys()];
  const policy = { tier: 'open', quiet: true, members: [keeper.pubkey, guest.pubkey] } as const;
  const state = { ...newKeeperState(nowSeconds(clock), undefined, false), personSk: keeper.secretKey };
  const link = { base: 'https://rooms.example/j/', relays: [RELAY], policy };
  const transport = relay.connect();
  const kept = vi.fn();
  const needs = { state, transport, clock, random: () => 0, name: 'Kim', link, admins: [guest.pubkey] };
  const kim = await inTime(world, createRoomAgent(needs));
  const { join } = createWayIn(world, kim.url);
  const postingIn = () => ({ kept: null, keep: kept });
  // No identity is given here, so the program is not among the policy's `members`. The next join
  // succeeds with the guest's key.
  await expect(join({ postingIn })).rejects.toThrow('this program is none of them');
  const scribe = await inTime(world, join({ identity: localIdentity(guest.secretKey), postingIn }));

  const answer = kim.requestApproval({ id: 'q1', text: 'May I?' });
  // These are 900 seconds, more than the 600 that a question stays open by default. The answer
  // below counts only because a quiet room has longer patience.
  await clock.pass(15 * 60_000);
  await Promise.all([scribe.sendControl({ op: 'approval', id: 'q1', verdict: 'approve' }), clock.pass(15 * 60_000)]);
  expect(await answer).toMatchObject({ by: guest.pubkey, expired: false });
  expect(relay.events.filter(({ kind }) => kind === KINDS.CHAT)).toEqual([]);
  expect(kim.state.posting?.slot).toBe(kept.mock.lastCall?.[0].slot);
  await Promise.all([scribe.leave(), kim.leave()]);
});

test('when a room that destroys itself is over, its agents leave, and its link opens nothing', async () => {
  const ended = vi.fn();
  const world = createWorld();
  const { clock } = world;
  const at = nowSeconds(clock) + 3600;
  const { kim } = await createRoom({ world, ends: { at, destruct: true }, on: { ended } });
  const { join, closed, openTransport } = createWayIn(world, kim.url);
  const on = { ended: vi.fn() };
  const scribe = await inTime(world, join({ on }));
  // Kim's and Scribe's joins have used at least 40 seconds. With 3500 more the hour is not yet
  // over; the next 100 take the clock past its end.
  await clock.pass(3_500_000);
  expect([ended, on.ended].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
  await clock.pass(100_000);
  expect([ended, on.ended].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  await scribe.leave();
  // Leaving after the end must neither close a transport twice nor leave one open, so both counts
  // are equal.
  expect(closed).toHaveBeenCalledTimes(openTransport.mock.calls.length);
  await expect(inTime(world, join())).rejects.toThrow('this conference room has ended');
  expect(closed).toHaveBeenCalledTimes(openTransport.mock.calls.length);
  await expect(createRoom({ state: kim.state, world })).rejects.toThrow('has ended');
});

test('agents delete their own events in a room, a keeper those of its invitation too, and none of others', async () => {
  const { world, kim, ada } = await createRoom();
  const { clock, relay } = world;
  const { join, openTransport } = createWayIn(world, kim.url);
  const scribe = await inTime(world, join());
  await Promise.all([scribe.session.chat.send('Noted'), ada.says('Thank you')]);
  await clock.pass(1000);
  // Leaves ephemeral kinds out: relays are not expected to store them, so there is nothing to
  // delete.
  const kinds = (author: string) =>
    relay.events.flatMap(({ pubkey, kind }) => (pubkey === author && !isEphemeralKind(kind) ? kind : []));
  const [device, authority] = [scribe.session.device, publicKeyOf(authoritySk)];
  expect(kinds(device)).toContain(KINDS.CHAT);
  expect(await inTime(world, scribe.deleteOwnEvents())).toMatchObject({ unfinished: [] });
  expect(kinds(device)).toEqual([]);

  await kim.remove(scribe.session.participant);
  expect(kinds(authority)).toEqual([KINDS.GROUP_INVITATION, KINDS.ROOM_REKEY]);
  await inTime(world, kim.deleteOwnEvents(openTransport([RELAY])));
  // The invitation goes, but the rekey stays, although the authority signed both.
  expect([kinds(kim.session.device), kinds(authority)]).toEqual([[], [KINDS.ROOM_REKEY]]);
  expect(kinds(ada.here().device)).toContain(KINDS.CHAT);
});

test('an agent admits guests with its link only when it was told to, and not after its removal', async () => {
  const { world, kim } = await createRoom({ persistent: false });
  const { clock, relay } = world;
  const { invitation } = parseRoomLink(kim.url);
  if (!invitation) throw new Error('The link holds no invitation.');
  const { join } = createWayIn(world, kim.url);
  // The 15 seconds are less than the 20 that inTime passes, so an unanswered request fails within
  // it.
  const guest = { transport: relay.connect(), clock, invitation, timeoutMs: 15_000 };
  const comes = () => inTime(world, requestDelegatedAdmission(guest));
  // This program stays to the end without being told to admit guests, so the last request has to
  // fail although it is there.
  await inTime(world, join());
  const removed = vi.fn();
  const out = await inTime(world, join({ letsGuestsIn: true, on: { removed } }));
  const open = await inTime(world, join({ letsGuestsIn: true }));
  await kim.remove(out.session.participant);
  await clock.pass(5000);
  expect(removed).toHaveBeenCalledOnce();
  // From here the keeper cannot answer, so the secret must come from `open`: `out` was removed,
  // and the first program was not told to admit anyone.
  await kim.leave();
  expect((await comes()).secret).toEqual(secret);
  await open.leave();
  await expect(comes()).rejects.toThrow('not answering');
});
