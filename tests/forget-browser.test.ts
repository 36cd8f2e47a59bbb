import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, inject, onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { RemoteSigner } from '../testing/remote-signer.ts';

/** The names of everything that the page keeps. */
const KEPT = `indexedDB.databases().then((databases) =>
  [...databases.map(({ name }) => name), ...Object.keys(localStorage), ...Object.keys(sessionStorage)])`;

type Person = Awaited<ReturnType<typeof startPerson>>;

/** The page may be on its way. */
const begins = ({ evaluate }: Person, look: string) =>
  expect.poll(() => evaluate<boolean>(look).catch(() => false)).toBe(true);

const beginsAnew = (person: Person) => begins(person, `document.body.innerText.includes('Welcome to Quendle')`);

async function forgets({ clicks, clicksOn }: Person): Promise<void> {
  await clicks('Settings');
  await clicksOn('[data-opens=account]');
  for (const name of ['Forget this browser', 'Forget this browser']) await clicks(name);
}

test('a browser that is told to forget keeps nothing, also while the signer is away', async () => {
  const relay = await startPublicRelay();
  const signer = await new RemoteSigner({ relays: [relay.url], personKey: '1'.repeat(64) }).start();
  const ada = await startPerson({ relay: inject('relay') });
  // the second copy begins anew with each page
  const kept = async () => (await ada.evaluate<string[]>(KEPT)).filter((name) => !name.startsWith('quendle-copy.'));
  await ada.sees('Welcome to Quendle');
  const fresh = await kept();
  for (const name of ['Sign in', 'Paste bunker URI']) await ada.clicks(name);
  await ada.fills('Bunker URI', signer.link);
  await ada.clicks('Connect');
  await ada.sees('Signed in.');
  await ada.startsRoom('Ada', 'Saturday workshop');
  await ada.write('Who brings the tea?');
  await ada.sees('Who brings the tea?');
  await signer.close();
  await relay.close();
  await ada.evaluate('void setTimeout(() => location.reload())');
  await begins(ada, `document.querySelector('.account-button').ariaLabel.includes('not connected')`);
  await ada.sees('Who brings the tea?');

  // another window, which hangs
  await ada.evaluate(`{
    const { locks } = navigator;
    locks.request('quendle.page.v1', { mode: 'shared' }, () => new Promise((resolve) => { window.closeIt = resolve; }));
    null;
  }`);
  const lasting = (names: readonly string[]) =>
    names.filter((name) => !/^quendle\.(pending|admission)/.test(name)).toSorted();
  const before = await kept();
  await forgets(ada);
  await ada.sees('Another window of Quendle does not close.');
  expect(lasting(await kept())).toEqual(expect.arrayContaining(lasting(before)));

  await ada.evaluate('closeIt()');
  await forgets(ada);
  await beginsAnew(ada);
  expect((await kept()).toSorted()).toEqual(fresh.toSorted());
  await expect.poll(ada.screen).toContain('Sign in');

  // the program may have ended in the middle
  await ada.startsRoom('Ada', 'Choir');
  await ada.sees('Nothing has been said here yet');
  await ada.evaluate(`localStorage.setItem('quendle.forgetting', '1'); void setTimeout(() => location.reload())`);
  await beginsAnew(ada);
  expect((await kept()).toSorted()).toEqual(fresh.toSorted());
  await ada.close();
});

test('an engine that is killed while the browser forgets, or just after, brings nothing back', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  const start = () => startPerson({ relay: inject('relay'), profile });
  const isKilled = async ({ shell, ended }: Person) => {
    process.kill((await shell.engine()) as number, 'SIGKILL');
    await ended;
  };
  const rooms = `Object.keys(localStorage).filter((name) => /[0-9a-f]{64}/.test(name))`;

  for (const hasOtherWindow of [true, false]) {
    const before = await start();
    await before.startsRoom('Ada', 'Boats');
    await before.sees('Nothing has been said here yet');
    await before.close();

    const ada = await start();
    await ada.sees('Boats');
    if (hasOtherWindow) {
      await ada.evaluate(
        `void navigator.locks.request('quendle.page.v1', { mode: 'shared' }, () => new Promise(() => {}))`,
      );
    }
    await forgets(ada);
    if (hasOtherWindow) await expect.poll(() => ada.evaluate(`localStorage['quendle.forgetting']`)).toBe('1');
    else await beginsAnew(ada);
    await isKilled(ada);

    const again = await start();
    await beginsAnew(again);
    expect(await again.evaluate(rooms)).toEqual([]);
    await again.close();
  }
});
