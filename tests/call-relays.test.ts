import { expect, inject, onTestFinished, test } from 'vitest';
import { type Caller, startCaller } from '../testing/caller.ts';
import { startTurn, type TurnOptions } from '../testing/turn.ts';

/** No server tells these callers their own address, so they find no direct way to each other. */
async function person(): Promise<Caller> {
  const started = await startCaller({ relay: inject('relay') });
  onTestFinished(started.close);
  return started;
}

async function turn(options?: TurnOptions) {
  const server = await startTurn(options);
  onTestFinished(server.close);
  return server;
}

async function savesRelay(
  { clicks, fills, sees }: Caller,
  { url, username, credential }: Awaited<ReturnType<typeof turn>>,
) {
  for (const name of ['Settings', 'Calls', 'Relay server']) await clicks(name);
  await fills('Addresses', url);
  await fills('Username', username);
  await fills('Password', credential);
  await clicks('Save');
  await sees('Saved. Leave and reopen a room to use it.');
}

/** How the addresses were found that this person told others. */
const toldAddresses = ({ evaluate }: Caller) =>
  evaluate<string[]>(`[...new Set(opened.flatMap(({ localDescription }) =>
    [...(localDescription?.sdp ?? '').matchAll(/a=candidate:.* typ (\\w+)/g)].map(([, type]) => type)))]`);
const isConnected = ({ evaluate }: Caller) =>
  evaluate<boolean>(`opened.some(({ connectionState }) => connectionState === 'connected')`);

test('where there is no direct way, a call goes over relays, and a caller who hides their address tells it to no one', async () => {
  const [ann, ben, relay, blocked] = await Promise.all([person(), person(), turn(), turn({ carriesNothing: true })]);
  for (const name of ['Settings', 'Calls']) await ann.clicks(name);
  await ann.sees('Direct only');
  await ann.clicksOn('#hideIp');
  await ann.sees('No relay for calls');
  await ann.clicks('Chats');
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  await ann.clicks('Start call');
  await ann.sees('This room has no usable TURN relay.');

  await savesRelay(ann, blocked);
  await ann.clicks('Test');
  await ann.sees('The relay test did not complete.');
  for (const each of [ann, ben]) await savesRelay(each, relay);
  await ann.clicks('Test');
  await ann.sees('Test data passed through your relay.');
  for (const each of [ann, ben]) {
    await each.evaluate('opened.length = 0');
    await each.clicks('Choir');
  }
  await ann.clicks('Start call');
  await ben.clicks('Join call');
  for (const each of [ann, ben]) await expect.poll(() => isConnected(each)).toBe(true);
  expect(await toldAddresses(ann)).toEqual(['relay']);
});
