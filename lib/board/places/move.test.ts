import { expect, test, vi } from 'vitest';
import { runAttempt } from '../../flow/attempt.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { decodeEpochInvitation, parseEpochInvitationLink } from '../../session/kit.ts';
import { BOARD_SNAPSHOT_KIND } from '../encoding/kinds.ts';
import { createEpochWatch } from '../epochs/epoch-watch.ts';
import { joinBoard } from '../epochs/member-fixture.ts';
import { buildKeeperRekey, type KeeperIntent, readIntent } from '../keeper/intent.ts';
import { A, B, createKeeperDevice } from '../keeper/keeper-fixture.ts';
import { createNewcomersDuty } from '../keeper/newcomers.ts';
import { publishKeeperRekey } from '../keeper/publish.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { noteSending } from '../relays/deliveries.ts';
import { createMemberDevice } from '../session/session-fixture.ts';
import { signState } from '../snapshot/sign-state.ts';
import type { BoardRows } from '../store/rows.ts';
import { findBoardOnRelay, followRecordChange } from './find-board.ts';
import { createLookBackDuty, inspectLookBack } from './look-back.ts';
import { changeBoardRelays, type MoveNeeds, resumeBoardRelayChange } from './move.ts';
import { createNetwork } from './network-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const C = 'wss://c.example/';
const DAY_MS = 24 * 60 * 60 * 1000;
const noServers = async () => new Response(null, { status: 404 });

async function readBody(rows: BoardRows): Promise<BoardRecordBody> {
  const [records, epoch] = [await rows.get('records', 0), await rows.get('epochs', 0)];
  if (!records || !epoch) throw new Error('There is no record');
  return readCurrentRecord(records, epoch)?.body as BoardRecordBody;
}

/** Ann keeps a board on A and B. */
async function createAnn() {
  const network = createNetwork();
  const ann = await createKeeperDevice();
  const held = await ann.rows(async (rows) => (await rows.get('records', 0))?.held ?? []);
  for (const { event } of held) for (const address of [A, B]) network.relay(address).set(event.id, event);

  async function open() {
    const { session, needs, run, receive } = await ann.open();
    const relays = network.openRelays([A, B]);
    const moving: MoveNeeds = {
      ...needs,
      database: ann.database,
      epochs: createEpochWatch({ session, clock: ann.clock, relays, person: ann.member.person }),
      fetch: noServers,
      sign: async (request) => signState(request),
      openRelays: network.openRelays,
    };
    return {
      needs,
      moving,
      run,
      receive,
      move: (change: Parameters<typeof changeBoardRelays>[1]) => run(changeBoardRelays(moving, change)),
      resume: () => run(resumeBoardRelayChange(moving)),
      /** The lid is closed for so long. */
      async sleep(milliseconds: number) {
        await session.close();
        await ann.clock.pass(milliseconds);
        return open();
      },
    };
  }
  return { ...ann, ...(await open()), network };
}

/** Ben was on the board while it lay on A and B. */
async function createBen({ network, rows }: Awaited<ReturnType<typeof createAnn>>) {
  const { invite } = await rows(readBody);
  const ben = await createMemberDevice(5, 6, { relays: [A, B], invite });
  const { clock, member } = ben;
  return {
    ...ben,
    async wake(days: number) {
      await clock.pass(days * DAY_MS);
      const session = await ben.open();
      const needs = {
        session,
        person: { pubkey: member.person },
        clock,
        signal: session.signal,
        fetch: noServers,
        openRelays: network.openRelays,
      };
      return { session, needs };
    },
  };
}

test('a member who was away for ten days asks the board’s old relays, and follows it to the new ones', async () => {
  const ann = await createAnn();
  const { network } = ann;
  expect(await ann.move({ addRelays: [C], removeRelays: [A, B] })).toMatchObject({
    status: 'changed',
    missing: [],
    refused: [],
    isSeeded: true,
    retryAfterMs: null,
  });
  expect(await ann.rows(readBody)).toMatchObject({ relays: [C], grace: { relays: [A, B] } });

  // B closes down, and A cleans up. Ann's computer sees to it that the way is there
  network.silent.add(B);
  network.relay(A).clear();
  await (await ann.sleep(9 * DAY_MS)).resume();

  const ben = await createBen(ann);
  const { session, needs } = await ben.wake(10);
  const watch = createEpochWatch({ ...needs, relays: network.openRelays([A, B]), person: ben.member.person });
  await watch.catchUp(session.signal);
  expect(await session.turn(['boards', 'device', 'epochs', 'records'], (turn) => watch.hold(turn))).toEqual({
    reason: 'record-change',
  });
  expect(await followRecordChange(needs)).toMatchObject({ status: 'installed', relays: [C], dropped: [A, B] });
  expect((await ben.rows(readBody)).relays).toEqual([C]);
});

test('an older link opens the board after its relay has cleaned up, though the board lies elsewhere', async () => {
  const ann = await createAnn();
  const { network } = ann;
  await ann.move({ addRelays: [C], removeRelays: [A, B] });
  network.silent.add(B);
  network.relay(A).clear();
  const { moving, run, needs } = await ann.sleep(30 * DAY_MS);
  await run(createNewcomersDuty(moving).run(needs.session.signal));
  const { invitation } = parseEpochInvitationLink((await ann.rows(readBody)).invite);
  const there = [...network.relay(A).values()];
  expect(there.filter((event) => decodeEpochInvitation(event, invitation))).toHaveLength(1);
});

test('a newcomer finds the whole board on an added relay alone', async () => {
  const ann = await createAnn();
  await ann.move({ addRelays: [C], removeRelays: [A, B] });
  const there = [...ann.network.relay(C).values()];
  const { invitation } = parseEpochInvitationLink((await ann.rows(readBody)).invite);
  expect(there.filter((event) => decodeEpochInvitation(event, invitation))).toHaveLength(1);
  expect(there.some(({ kind }) => kind === BOARD_SNAPSHOT_KIND)).toBe(true);
  const { held = [] } = (await ann.rows((rows) => rows.get('records', 0))) ?? {};
  expect(held).toHaveLength(2);
  for (const { event } of held) expect(there).toContainEqual(event);
});

test('a move that reaches no relay waits, and goes on where it stopped', async () => {
  const ann = await createAnn();
  for (const address of [A, B, C]) ann.network.silent.add(address);
  expect(await ann.move({ addRelays: [C] })).toMatchObject({ status: 'publishing', isRefused: false });
  expect(await ann.rows(readBody)).toMatchObject({ relays: [A, B] });
  expect(await ann.move({ removeRelays: [A] })).toEqual({ status: 'refused', reason: 'change-in-flight' });

  ann.network.silent.delete(B);
  await ann.clock.pass(60_000);
  expect(await ann.resume()).toMatchObject({ status: 'changed', missing: [A, C], isSeeded: false });
  expect(await ann.rows(readBody)).toMatchObject({ relays: [A, B, C] });
});

/** Ann's key for the next epoch is on its way while she moves the board to C. Gives what brings the rest out. */
async function moveDuringRekey({ network, rows, needs, moving, run, move }: Awaited<ReturnType<typeof createAnn>>) {
  const publishing = { ...needs, ...moving, relays: network.openRelays([A, B, C]) };
  await run(runAttempt(moving.person, (attempt) => buildKeeperRekey(attempt, publishing, { kind: 'replace-link' })));
  await rows(async (all) => {
    const intent = (await readIntent(all, 1)) as KeeperIntent;
    await all.put('keeperRekeys', { ...intent, phase: 'publishing', sent: noteSending(intent.sent, 'rekey', A) });
  });
  expect(await move({ addRelays: [C], removeRelays: [A, B] })).toMatchObject({ status: 'changed', missing: [] });
  return async () => expect(await run(publishKeeperRekey(publishing))).toEqual({ status: 'adopted', epoch: 1 });
}

test('a change of key that is out already takes the move along', async () => {
  const ann = await createAnn();
  const { clock, moving } = ann;
  await (await moveDuringRekey(ann))();
  const change = await followRecordChange({ ...moving, clock, signal: moving.session.signal });
  expect(change).toMatchObject({ status: 'installed', epoch: 1, relays: [C, A, B] });
});

test('a member who gets the next key before the move in it looks on the board’s old relays', async () => {
  const ann = await createAnn();
  const { network } = ann;
  const carl = await joinBoard({ ...ann, ports: network.openRelays([A, B, C]) }, 21);
  const needs = { ...carl.needs, signal: carl.session.signal, openRelays: network.openRelays };
  await ann.receive(await carl.write('name', 'Tea'));
  const publish = await moveDuringRekey(ann);
  await carl.needs.epochs.catchUp(needs.signal);
  expect(await followRecordChange(needs)).toMatchObject({ status: 'installed', epoch: 0, relays: [C, A, B] });

  await publish();
  const { bridges = [] } = (await ann.rows((rows) => rows.get('keeperRekeys', 1))) as KeeperIntent;
  const bridge = bridges[0]?.outer as NostrEvent;
  for (const address of [A, B, C]) expect(network.relay(address).delete(bridge.id)).toBe(true);
  await carl.follow();
  expect(await carl.adopt()).toMatchObject({ status: 'entered', epoch: 1 });

  const found = vi.fn();
  const duty = createLookBackDuty({ ...needs, found });
  await duty.run(needs.signal);
  expect(found).not.toHaveBeenCalled();
  network.relay(C).set(bridge.id, bridge);
  await duty.run(needs.signal);
  expect(found).toHaveBeenCalledOnce();
  expect(await followRecordChange(needs)).toMatchObject({ status: 'installed', epoch: 1, relays: [C, A, B] });
  expect(await inspectLookBack(needs)).toBeNull();
});

test.each<[string, Parameters<typeof changeBoardRelays>[1], Partial<MoveNeeds>, object]>([
  ['without a connection', { addRelays: [C] }, { isOnline: () => false }, { reason: 'offline' }],
  [
    'to a relay that takes small messages only',
    { addRelays: [C] },
    { fetch: async () => Response.json({ limitation: { max_message_length: 1000 } }) },
    { reason: 'admission', places: [C] },
  ],
  ['to nowhere', { removeRelays: [A, B] }, {}, { reason: 'last-relay' }],
])('a board does not move %s', async (_what, change, needs, refusal) => {
  const ann = await createAnn();
  expect(await changeBoardRelays({ ...ann.moving, ...needs }, change)).toEqual({ status: 'refused', ...refusal });
  expect(await ann.resume()).toBeNull();
});

test('a member can name another relay when all known ones have closed down', async () => {
  const ann = await createAnn();
  await ann.move({ addRelays: [C], removeRelays: [A, B] });
  for (const address of [A, B]) ann.network.silent.add(address);
  const ben = await createBen(ann);
  const { needs } = await ben.wake(10);
  expect(await findBoardOnRelay(needs, 'https://c.example')).toEqual({ status: 'invalid-address' });
  expect(await findBoardOnRelay(needs, A)).toEqual({ status: 'unreachable' });
  expect(await findBoardOnRelay(needs, 'wss://nowhere.example')).toMatchObject({
    count: 0,
    change: { status: 'none' },
  });
  expect(await findBoardOnRelay(needs, 'WSS://C.example')).toMatchObject({
    status: 'searched',
    count: 1,
    change: { status: 'installed', relays: [C] },
  });
});
