import { expect, test, vi } from 'vitest';
import { TERM_SECONDS } from './permission.ts';
import { type BrowserWindow, createBrowser, ROOM } from './windows-fixture.ts';

const CHATS = [{ kinds: [1460], '#d': [ROOM] }];

test('a room goes over the relay of its person’s own, in every window, and comes back', async () => {
  const browser = createBrowser();
  const { clock, heard, openWindow, during } = browser;
  const [first, second] = [await openWindow(), await openWindow()];
  const got: string[] = [];
  second.connection.subscribe([{ kinds: [20461], '#d': [ROOM] }], ({ content }) => got.push(content));
  await during(first.say('in public'));
  expect(heard).toMatchObject([{ window: 2 }, { window: 1, what: 'in public' }]);

  await during(first.activate());
  expect([browser.phase, first.connection.ownRelay]).toEqual(['active', 'wss://home.example/events']);
  const third = await openWindow();
  const inPublic = heard.length;
  await clock.pass(2_000);
  expect(await during(first.say('at home'))).toBe(true);
  expect(await during(third.say('so is this'))).toBe(true);
  await clock.pass(1_000);
  expect(got).toEqual(['at home', 'so is this']);

  await clock.pass((TERM_SECONDS + 1) * 1000);
  expect([await during(first.say('too late')), first.connection.health()[0]?.lastError]).toEqual([
    false,
    'This room’s Yarnel permission has expired.',
  ]);
  await during(first.renew());
  expect(await during(second.say('renewed'))).toBe(true);
  expect(heard).toHaveLength(inPublic);

  await during(first.withdraw());
  await during(second.say('in public again'));
  expect([browser.phase, heard.at(-1)?.what]).toEqual(['retired', 'in public again']);
});

test('a window that hangs keeps a room from going elsewhere, and all other windows from speaking there', async () => {
  const browser = createBrowser();
  const { heard, openWindow, during } = browser;
  const [first, second] = [await openWindow(), await openWindow()];
  second.freeze();
  await expect(during(first.activate())).rejects.toThrow('Another tab still has this room open.');
  expect([browser.phase, await during(first.say('held'))]).toEqual(['installing', false]);
  second.thaw();
  await during(first.activate());
  expect([browser.phase, heard]).toEqual(['active', []]);
});

test('a person who has lost their relay gets the room back when its grants have ended', async () => {
  const browser = createBrowser();
  const { clock, openWindow, during, loseHome } = browser;
  const window = await openWindow();
  await during(window.activate());
  loseHome();
  await expect(during(window.withdraw())).rejects.toThrow('is unavailable. Public routing remains held.');
  expect(await during(window.say('held'))).toBe(false);
  await clock.pass(31 * 24 * 60 * 60 * 1000);
  await during(window.withdraw());
  expect([browser.phase, await during(window.say('public'))]).toEqual(['retired', true]);
});

test.each(['reachable', 'lost'])(
  'a room that is over is public at once, with the relay of its own %s',
  async (home) => {
    const browser = createBrowser();
    const { openWindow, during, loseHome } = browser;
    const window = await openWindow();
    await during(window.activate());
    if (home === 'lost') {
      vi.spyOn(console, 'warn').mockReturnValue();
      loseHome();
    }
    browser.endRoom();
    await during(window.release());
    expect([browser.phase, await during(window.say('delete this'))]).toEqual(['retired', true]);
    await browser.clock.pass(10_000);
    expect(browser.revoked).toBe(home === 'lost' ? 0 : 4);
  },
);

test('a permission whose term is over keeps nothing any more once its room has ended', async () => {
  const browser = createBrowser();
  const window = await browser.openWindow();
  await browser.during(window.activate());
  browser.endRoom();
  expect(window.routes.selected(ROOM)?.phase).toBe('active');
  await browser.clock.pass((TERM_SECONDS + 1) * 1000);
  expect([window.routes.permissions(), await browser.during(window.say('delete this'))]).toEqual([[], true]);
});

/** Numbers that are the same in each run. */
function numbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
    return (state >>> 8) % below;
  };
}

test.each(Array.from({ length: 12 }, (_, seed) => seed + 1))('history %i tells public relays nothing', async (seed) => {
  const next = numbers(seed);
  const browser = createBrowser();
  const { clock, heard, openWindow, during } = browser;
  const windows: BrowserWindow[] = [await openWindow(), await openWindow()];
  const told: string[] = [];
  for (let at = 0; at < 40; at++) {
    const index = next(2);
    const window = windows[index] as BrowserWindow;
    const isPublic = browser.phase === null || browser.phase === 'retired';
    const before = heard.length;
    const deeds: readonly [string, () => unknown][] = [
      ['speak', () => Promise.all(windows.map((each) => each.say(`word ${at}`)))],
      ['subscribe', () => window.connection.subscribe(CHATS, () => {})],
      ['activate', () => window.activate()],
      ['renew', () => window.renew()],
      ['withdraw', () => window.withdraw()],
      ['freeze', () => window.freeze()],
      ['thaw', () => window.thaw(`on waking ${at}`)],
      [
        'reload',
        async () => {
          window.close();
          windows[index] = await openWindow();
        },
      ],
    ];
    if (next(20) === 0) await clock.pass(16 * 24 * 60 * 60 * 1000);
    const [name, deed] = deeds[next(deeds.length)] as (typeof deeds)[number];
    if (window.isFrozen && name !== 'thaw' && name !== 'reload') continue;
    told.push(`${name} ${index}`);
    const failure = await during(Promise.resolve().then(deed)).then(
      () => null,
      (error: Error) => error,
    );
    if (name === 'activate' && !failure) expect(browser.phase, told.join()).toBe('active');
    // a change that is under way may still let out what was said before it
    if (!isPublic && name !== 'withdraw' && browser.phase === 'active') {
      expect(heard.slice(before), told.join()).toEqual([]);
    }
  }
});
