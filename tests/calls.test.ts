import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { leaveAndClose } from '../testing/caller.ts';
import { startPerson } from '../testing/person.ts';
import { startStun } from '../testing/stun.ts';

const stun = await startStun();
afterAll(stun.close);

type Person = Awaited<ReturnType<typeof startPerson>>;

async function person(profile?: string): Promise<Person> {
  const started = await startPerson({ relay: inject('relay'), stun: stun.url, ...(profile && { profile }) });
  onTestFinished(async () => {
    if (!profile) await leaveAndClose(started);
  });
  return started;
}

/** The others whose camera is seen here. */
const picturesOf = ({ evaluate }: Person) =>
  evaluate<number>(`[...document.querySelectorAll('.media[data-own="false"] video')]
    .filter(({ videoWidth, srcObject }) => videoWidth > 0 && !srcObject.getTracks()[0].muted).length`);
const hasLoadedCalls = ({ evaluate }: Person) =>
  evaluate<boolean>(`performance.getEntriesByType('resource').some(({ name }) => name.match(/call-(mesh|screen)/))`);

test('a call rings, connects at the first press, and waits in the dock while the caller looks at another room', async () => {
  const [ann, ben] = await Promise.all([person(), person()]);
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  await ann.clicks('Start call');
  await ann.sees('On the call. Just you.');
  await ben.sees('Ann is calling');
  expect([await hasLoadedCalls(ann), await hasLoadedCalls(ben)]).toEqual([true, false]);

  await ben.clicks('Join call');
  await ben.sees('On the call with Ann.');
  await ann.sees('On the call with Ben.');
  for (const each of [ann, ben]) await each.clicks('Camera');
  for (const each of [ann, ben]) await expect.poll(() => picturesOf(each)).toBe(1);

  // settings, people and boards stand in front of the room, as another one does
  for (const place of ['Settings', 'People', 'Boards']) {
    await ann.clicks(place);
    await ann.sees('On a call in Choir');
    await ann.clicks('Return');
    await ann.sees('On the call with Ben.');
  }
  await ann.clicks('Close this room');
  await ann.sees('On a call in Choir');
  await ben.write('Can you still hear me?');
  expect(await picturesOf(ben)).toBe(1);
  await ann.clicks('Return');
  await ann.sees('Can you still hear me?');
  await expect.poll(() => picturesOf(ann)).toBe(1);

  await ben.clicks('Leave call');
  await ann.sees('On the call. Just you.');
  await ben.sees('Call on · Ann');
});

test('a member who is called while they look at the settings answers there, and is heard at once', async () => {
  const [ann, ben] = await Promise.all([person(), person()]);
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  for (const name of ['Settings', 'Calls']) await ben.clicks(name);
  await ben.sees('Turn my microphone on when I join');
  await ben.clicksOn('#micOnJoin');
  await ann.clicks('Start call');
  await ben.sees('Ann is calling');
  await ben.clicks('Join call');
  await ben.sees('On the call with Ann.');
  await expect.poll(() => ben.evaluate(`document.querySelector('#toggleMic').dataset.on`)).toBe('true');
});

test('callers choose how they see each other, with the chat beside them or without', async () => {
  const [ann, ben, cid] = await Promise.all([person(), person(), person()]);
  await ann.startsRoom('Ann', 'Choir');
  const link = await ann.invites();
  for (const [each, name] of [
    [ben, 'Ben'],
    [cid, 'Cid'],
  ] as const)
    await each.joins(link, name);
  await ann.sees('3 here');
  await ann.clicks('Start call');
  for (const each of [ben, cid]) await each.clicks('Join call');
  for (const each of [ben, cid]) await each.clicks('Camera');
  await expect.poll(() => picturesOf(ann)).toBe(2);

  const widthOf = (name: string) =>
    ann.evaluate<number>(`[...document.querySelectorAll('#room > .participant')]
      .find(({ innerText }) => innerText.includes('${name}'))?.offsetWidth ?? 0`);
  expect(await widthOf('Ben')).toBe(await widthOf('You'));
  await ann.clicks('Pin Cid');
  await expect.poll(async () => (await widthOf('Cid')) / (await widthOf('Ben'))).toBeGreaterThan(2);
  const before = await widthOf('Cid');
  await ann.clicks('Chat');
  await expect.poll(() => widthOf('Cid')).toBeGreaterThan(before);
  await ben.write('Who has the notes?');
  await ann.clicks('Open chat, 1 unread');
  await ann.sees('Who has the notes?');
  await ann.evaluate(
    `document.querySelector('#chatInput').dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))`,
  );
  expect(await ann.evaluate('document.activeElement.id')).toBe('callChatToggle');

  await ann.clicks('Full screen');
  await ann.clicks('Exit');
  await ann.sees('Full screen');
  await ann.clicks('View options');
  await ann.clicks('Hide people without video');
  await expect.poll(() => widthOf('You')).toBe(0);

  // a caller who switches their camera off does not stay on screen as a still picture
  await cid.clicks('Camera');
  await expect.poll(() => picturesOf(ann)).toBe(1);
});

test('with text of any size, a small window shows the call and the room’s name, and a box to write in beside it or at one press', async () => {
  const ann = await person();
  await ann.startsRoom('Ann', 'Choir of Winter Street');
  await ann.clicks('Start call');
  await ann.clicks('Camera');
  await expect.poll(() => ann.evaluate('document.documentElement.dataset.callPane')).toBe('live');
  await ann.shell.page().send('Emulation.setDeviceMetricsOverride', {
    width: 900,
    height: 640,
    deviceScaleFactor: 1,
    mobile: false,
  });
  // each in letters of its own size, and how far the window can be scrolled sideways
  const measure = (text: number) =>
    ann.evaluate<{ title: number; box: number; isBeside: boolean; aside: number }>(`(async () => {
      const root = document.documentElement;
      root.style.fontSize = '${text}%';
      const drawn = async () => {
        for (let frame = 0; frame < 10; frame++) await new Promise(requestAnimationFrame);
      };
      const widthOf = (id) =>
        document.getElementById(id).clientWidth / Number.parseFloat(getComputedStyle(root).fontSize);
      await drawn();
      const title = widthOf('roomTitle');
      const isBeside = widthOf('chatInput') > 0;
      if (!isBeside) document.querySelector('#callChatToggle').click();
      await drawn();
      const box = widthOf('chatInput');
      if (!isBeside) document.querySelector('#callChatBarReturn').click();
      return { title, box, isBeside, aside: root.scrollWidth - root.clientWidth };
    })()`);
  for (const [text, beside] of [
    [100, true],
    [125, false],
    [150, false],
  ] as const) {
    const { title, box, isBeside, aside } = await measure(text);
    expect([title > 8, box > 8, isBeside, aside], `text at ${text}%`).toEqual([true, true, beside, 0]);
  }
});

test('a caller who writes goes on writing when the pictures of another one come', async () => {
  const [ann, ben] = await Promise.all([person(), person()]);
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.clicks('Start call');
  await ben.clicks('Join call');
  await ben.sees('On the call with Ann.');
  // a small window with large text has no room for both
  const size = { width: 900, height: 640, deviceScaleFactor: 1, mobile: false };
  await ann.shell.page().send('Emulation.setDeviceMetricsOverride', size);
  await ann.evaluate(`void (document.documentElement.style.fontSize = '150%')`);
  await ann.fills('Message', 'Who has ');
  await ben.clicks('Camera');
  await expect.poll(() => ann.evaluate('document.documentElement.dataset.callPane')).toBe('live');
  await ann.types('the notes?');
  await ann.clicks('Send');
  await ben.sees('Who has the notes?');
  await ann.clicks('Return');
  await expect.poll(() => picturesOf(ann)).toBe(1);
});

test('a caller whose program was killed is on the call again at one press', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-call-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  const [ann, ben] = await Promise.all([person(), person(profile)]);
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.clicks('Start call');
  await ann.sees('On the call. Just you.');
  await ann.clicks('Camera');
  await ben.clicks('Join call');
  await expect.poll(() => picturesOf(ben)).toBe(1);
  process.kill((await ben.shell.engine()) as number, 'SIGKILL');
  await ben.ended;

  const again = await person(profile);
  await again.clicks('Choir');
  await again.clicks('Join call');
  await expect.poll(() => picturesOf(again)).toBe(1);
  await again.clicks('Camera');
  await expect.poll(() => picturesOf(ann)).toBe(1);
  await leaveAndClose(again);
});

test('a member who is removed from the room drops out of its call, and the others go on', async () => {
  const [ann, ben, eve] = await Promise.all([person(), person(), person()]);
  await ann.startsRoom('Ann', 'Choir');
  const link = await ann.invites();
  await ben.joins(link, 'Ben');
  await eve.joins(link, 'Eve');
  await ann.sees('3 here');
  await ann.clicks('Start call');
  for (const each of [ben, eve]) await each.clicks('Join call');
  for (const each of [ann, ben, eve]) await each.clicks('Camera');
  for (const each of [ann, ben, eve]) await expect.poll(() => picturesOf(each)).toBe(2);

  await ann.clicks('Room info');
  await ann.clicks('Remove Eve');
  await ann.clicks('Remove from room');
  for (const each of [ann, ben]) await expect.poll(() => picturesOf(each)).toBe(1);
  await expect.poll(() => picturesOf(eve)).toBe(0);
  await ann.clicks('Close');
  await ann.sees('On the call with Ben.');
});
