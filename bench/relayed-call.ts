import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Caller, startCaller } from '../testing/caller.ts';
import { buildWirrelNode, hostingWith } from '../testing/hosting.ts';
import type { PersonOptions } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { startStun } from '../testing/stun.ts';
import { startTurn } from '../testing/turn.ts';
import { RELAY_NAME } from '../testing/wirrel-node-program.ts';
import { joinCall, leaveCall } from './call.ts';

/** Milliseconds from the press of "Join call" to the first picture, over a friend's computer and over a relay server of one's own. */
export type RelayedCallTime = { readonly hosted: number; readonly own: number };

const HOST_KEY = '11'.repeat(32);

/** Two pairs of people who hide their addresses. In each, one is on a call with their camera on, and the other one joins again and again. */
export async function timeRelayedCalls(runs: number): Promise<readonly RelayedCallTime[]> {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-bench-'));
  const servers = await Promise.all([startPublicRelay(), startStun(), startTurn()]);
  const [relay, stun, turn] = servers;
  const start = (options: Partial<PersonOptions> = {}) =>
    startCaller({ relay: relay.url.replace('127.0.0.1', RELAY_NAME), stun: stun.url, ...options });
  const hosting = await hostingWith(buildWirrelNode(folder), folder);
  if (!hosting) throw new Error('This computer can host no relay');
  const people = await Promise.all([start({ hosting }), start(), start(), start(), start()]);
  const [host, ann, ben, cem, dan] = people;
  try {
    for (const person of [ann, ben, cem, dan]) await hideAddress(person);
    for (const person of [cem, dan]) await useServer(person, turn);

    const link = await hostRelay(host);
    await ann.joins(link, 'Ann');
    await ben.joins(link, 'Ben');
    await ben.sees('3 here');
    await ann.clicks('Start call');
    await ann.clicks('Use relay');
    await ann.clicks('Camera');
    // whoever has agreed once is not asked again
    await Promise.all([visitCall(ben), ben.clicks('Use relay')]);

    await cem.startsRoom('Cem', 'Chess');
    await dan.joins(await cem.invites(), 'Dan');
    await cem.clicks('Start call');
    await cem.clicks('Camera');
    await visitCall(dan);

    const times: RelayedCallTime[] = [];
    for (let run = 0; run < runs; run++) times.push({ hosted: await visitCall(ben), own: await visitCall(dan) });
    return times;
  } finally {
    await Promise.all(people.map((person) => person.close()));
    await Promise.all(servers.map((server) => server.close()));
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function visitCall(person: Caller): Promise<number> {
  await person.sees('Join call');
  const milliseconds = await joinCall(person);
  await leaveCall(person);
  return milliseconds;
}

/** Gives the link of a room whose calls go over this person's computer. */
async function hostRelay({ signsIn, startsRoom, invites, clicks, sees }: Caller): Promise<string> {
  await signsIn(HOST_KEY);
  await startsRoom('Eve', 'Choir');
  const link = await invites();
  for (const name of ['Settings', 'Calls', 'Call relay on this computer', 'Turn on…', 'Turn on']) await clicks(name);
  await sees('Running on this computer');
  return link;
}

async function hideAddress({ clicks, evaluate, sees }: Caller): Promise<void> {
  for (const name of ['Settings', 'Calls']) await clicks(name);
  await sees('Hide my IP address on calls');
  await evaluate(`document.querySelector('#hideIp').click()`);
  await clicks('Chats');
}

type TurnServer = Awaited<ReturnType<typeof startTurn>>;

async function useServer({ clicks, fills, sees }: Caller, { url, username, credential }: TurnServer): Promise<void> {
  for (const name of ['Settings', 'Calls', 'Relay server']) await clicks(name);
  await fills('Addresses', url);
  await fills('Username', username);
  await fills('Password', credential);
  await clicks('Save');
  await sees('Saved. Leave and reopen a room to use it.');
  await clicks('Chats');
}
