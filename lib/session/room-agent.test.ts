import { expect, test, vi } from 'vitest';
import { createLateLine } from '../../testing/late-line.ts';
import { type ControlOperation, encodeControlMessage, parseControlMessage } from '../chat/control-message.ts';
import { isSignedBy } from '../chat/signed-statements.ts';
import { nowSeconds } from '../flow/clock.ts';
import { createIntruder } from './intruder-fixture.ts';
import { type KeeperState, newKeeperState } from './keeper/keeper-state.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { createRoomAgent, type RoomAgentNeeds } from './room-agent.ts';
import { authority, authoritySk, createWorld, roomId, secret, type World } from './session-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const HOUR_MS = 3_600_000;

async function startAgent({ clock, relay }: World, needs: Partial<RoomAgentNeeds> = {}) {
  const state = { ...newKeeperState(nowSeconds(clock), undefined, false), secret, inviterSk: authoritySk };
  const starting = createRoomAgent({
    state,
    transport: relay.connect(),
    clock,
    random: () => 0,
    name: 'Agent',
    link: { base: 'https://rooms.example/j/', relays: ['wss://a.example'] },
    ...needs,
  });
  starting.catch(() => {});
  await clock.pass(20_000);
  return starting;
}

async function createRoom(names: readonly string[]) {
  const world = createWorld();
  const people = names.map((name) => createPerson(world, name));
  for (const person of people) await person.comes();
  return { world, people: people as [Person, Person, Person] };
}

const tells = (person: Person, operation: ControlOperation) =>
  person.here().channel('control').send(encodeControlMessage(operation));
const heardBy = (person: Person) =>
  person
    .here()
    .channel('control')
    .messages()
    .flatMap(({ text }) => parseControlMessage(text) ?? []);

test('admins decide for the keeper, others do not, and every member can check its lists', async () => {
  const { world, people } = await createRoom(['Ada', 'Ben', 'Cem']);
  const [ada, ben, cem] = people;
  const agent = await startAgent(world, { admins: [ada.pubkey] });
  await tells(cem, { op: 'remove', participant: ben.pubkey });
  await tells(cem, { op: 'channel', name: 'secret', open: true });
  await tells(ada, { op: 'channel', name: 'design', open: true });
  await world.clock.pass(5000);
  expect([agent.session.epoch, agent.state.channels]).toEqual([0, ['design']]);

  // both at once, because the key changes once at a time
  await tells(ada, { op: 'remove', participant: cem.pubkey });
  await tells(ada, { op: 'remove', participant: ben.pubkey });
  await world.clock.pass(20_000);
  for (const person of [ben, cem]) expect(person.told.removed).toHaveBeenCalledOnce();
  expect([ada.epoch, agent.state.kept?.epoch]).toEqual([2, 2]);
  const lists = heardBy(ada).flatMap((said) => (said.op === 'admins' || said.op === 'channels' ? said : []));
  const newest = lists.filter(({ epoch }) => epoch === 2);
  expect(newest).toContainEqual(expect.objectContaining({ op: 'admins', admins: [ada.pubkey] }));
  expect(newest).toContainEqual(expect.objectContaining({ op: 'channels', channels: ['design'] }));
  for (const list of lists) expect(isSignedBy(authority, list, roomId) && list.host).toBe(agent.session.participant);

  await tells(ada, { op: 'close' });
  await world.clock.pass(5000);
  expect(ada.told.closed).toHaveBeenCalledOnce();
  expect(agent.state.closed).toBe(true);
});

test('only admins can answer the keeper’s questions, in time and with one of the options', async () => {
  const { world, people } = await createRoom(['Ada', 'Ben']);
  const [ada, ben] = people;
  const approvalIgnored = vi.fn();
  const agent = await startAgent(world, { admins: [ada.pubkey], on: { approvalIgnored } });
  const approval = agent.requestApproval({ id: 'q1', text: 'May I?' });
  await expect(agent.requestApproval({ id: 'q1', text: 'May I?' })).rejects.toThrow('already open');
  await tells(ben, { op: 'approval', id: 'q1', verdict: 'approve' });
  await tells(ada, { op: 'approval', id: 'q1', verdict: 'perhaps' });
  await tells(ada, { op: 'approval', id: 'q2', verdict: 'approve' });
  await world.clock.pass(1000);
  await tells(ada, { op: 'approval', id: 'q1', verdict: 'approve', note: 'Gladly' });
  await world.clock.pass(1000);
  expect(await approval).toMatchObject({ verdict: 'approve', by: ada.pubkey, note: 'Gladly', expired: false });
  const reasons = approvalIgnored.mock.calls.map(([{ reason }]) => reason).sort();
  expect(reasons).toEqual(['not an approver', 'not an option', 'unknown request']);

  const late = agent.requestApproval({ text: 'Still there?', ttlSeconds: 60 });
  await world.clock.pass(61_000);
  expect(await late).toMatchObject({ verdict: 'expired', expired: true });
  const open = agent.requestApproval({ text: 'Anybody?' });
  await world.clock.pass(1000);
  await agent.leave();
  expect(await open).toMatchObject({ expired: true });
});

test('admins are asked about a new person once in ten minutes, who enters when one says yes', async () => {
  const { world, people } = await createRoom(['Ada', 'Ben']);
  const [ada, ben] = people;
  const agent = await startAgent(world, { admins: [ada.pubkey] });
  await agent.remove(ben.pubkey);
  const stranger = await createIntruder(world);
  const questions = () => heardBy(ada).flatMap((said) => (said.op === 'approval-request' ? said.id : []));
  const asks = async () => {
    const answer = stranger.asks();
    await world.clock.pass(35_000);
    return answer;
  };
  expect(questions()).toEqual([]); // from then on she gets the questions
  const id = `let-in-${stranger.pubkey.slice(0, 16)}`;
  expect([await asks(), questions()]).toEqual([false, [id]]);
  await tells(ada, { op: 'approval', id, verdict: 'decline' });
  for (let minute = 0; minute < 9; minute++) expect(await asks()).toBe(false);
  expect(questions()).toEqual([id]);
  await world.clock.pass(600_000);
  expect([await asks(), questions()]).toEqual([false, [id, id]]);
  await tells(ada, { op: 'approval', id, verdict: 'let in' });
  await world.clock.pass(1000);
  expect(await asks()).toBe(true);
  expect(agent.state.kept?.members).toContain(stranger.pubkey);
});

test('a room that was closed offline is closed for everybody by the next run', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { world, people } = await createRoom(['Ada']);
  const [ada] = people;
  const line = createLateLine(world.relay.connect());
  let state: KeeperState | undefined;
  const onState = (next: KeeperState) => {
    state = next;
  };
  const agent = await startAgent(world, { transport: line, onState });
  line.publish = async () => Promise.reject(new Error('offline'));
  const closing = expect(agent.closeRoom()).rejects.toThrow('offline');
  await world.clock.pass(20_000);
  await closing;
  await agent.leave();
  expect([state?.closed, ada.told.closed.mock.calls]).toEqual([true, []]);

  const offline = { ...world.relay.connect(), publish: line.publish };
  await expect(startAgent(world, { state, transport: offline })).rejects.toThrow('offline');
  for (const _ of ['ends it', 'finds it over']) {
    await expect(startAgent(world, { state })).rejects.toThrow('this room was closed');
    expect(ada.told.closed).toHaveBeenCalledOnce();
  }
});

test('a keeper that stops before it has stored the room’s new key finds it by itself', async () => {
  const { world, people } = await createRoom(['Ada', 'Ben']);
  const [ada, ben] = people;
  const agent = await startAgent(world);
  const { state } = agent;
  await agent.remove(ben.pubkey);
  await ada.goes();
  await agent.leave();
  const next = await startAgent(world, { state });
  expect([next.session.epoch, next.session.isRemoved(ben.pubkey)]).toEqual([1, true]);
  await next.remove('dd'.repeat(32));
  await ada.comes();
  expect(ada.epoch).toBe(2);
});

test('the key changes on schedule, if there were messages under the previous one', async () => {
  const { world, people } = await createRoom(['Ada']);
  const [ada] = people;
  const agent = await startAgent(world, { rekeyEverySeconds: 24 * 3600 });
  await agent.session.chat.send('Anybody here?');
  await world.clock.sleep(48 * HOUR_MS);
  await world.clock.pass(5000);
  expect(agent.session.epoch).toBe(0);
  await ada.says('I am');
  await world.clock.pass(HOUR_MS);
  expect([agent.session.epoch, ada.epoch]).toEqual([1, 1]);
  await world.clock.sleep(48 * HOUR_MS);
  await world.clock.pass(5000);
  expect(agent.session.epoch).toBe(1);
});
