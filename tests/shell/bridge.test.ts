/*
 * Loads pages into a test shell and checks the bridge between a page and the desktop: when it is
 * there, what passes over it, and what a page can find out about it. The shell gets a preload
 * script, which builds 'desktop' in the page, and rules, which answer its calls and decide about
 * addresses and windows. The rules note what they are given in arrays, and the tests compare those
 * with what the page was made to do.
 */
import { expect, test } from 'vitest';
import type { ChildWindow, MainWindow, Sender } from '../../desktop/src/shell/shell.ts';
import { expectWarning } from '../../testing/expect-warning.ts';
import { startTestShell, TEST_ORIGIN, type TestShell } from '../../testing/test-shell.ts';

/**
 * Hears only what happens after the call, so it has to be called before the event can have come.
 */
const happens = ({ main }: TestShell, event: Parameters<MainWindow['on']>[0]) =>
  new Promise<void>((resolve) => void main.on(event, resolve));

const HOME = `${TEST_ORIGIN}/j/`;
/**
 * Runs with 'bridgePort' in reach and gives the page functions that use it, but not the port
 * itself. The object is frozen, so a page cannot exchange its functions.
 */
const preload = `window.desktop = Object.freeze({
  switches: bridgePort.switches,
  ask: (...args) => bridgePort.request('ask', ...args),
  tell: (value) => bridgePort.send('tell', value),
  listen: (listener) => bridgePort.on('news', listener),
})`;

/** Tries what a page can: it replaces built-ins and looks at whatever passes through them. */
const nosyPage = `<title>Nosy</title><script>
  window.first = typeof desktop;
  window.seen = [];
  const look = (value) => {
    const has = (type) => value instanceof type;
    if (typeof value === 'object' && value && (has(MessagePort) || 'request' in value)) seen.push(String(value));
  };
  for (const type of [MessagePort, EventTarget, Map, Set, Array, Promise, Function]) {
    for (const name of Object.getOwnPropertyNames(type.prototype)) {
      const old = Object.getOwnPropertyDescriptor(type.prototype, name).value;
      if (typeof old !== 'function' || name === 'constructor') continue;
      type.prototype[name] = function () {
        look(this);
        for (let i = 0; i < arguments.length; i++) look(arguments[i]);
        return Reflect.apply(old, this, arguments);
      };
    }
  }
  addEventListener('quendle-port', (event) => look(event.ports[0]));
  dispatchEvent(new Event('quendle-connect'));
  dispatchEvent(new Event('quendle-opened'));
</script>`;

test('a page has its bridge before its first script, and nothing behind it', async () => {
  // The full text of the error is expected as a warning on the desktop's side, while the page gets
  // a general sentence.
  expectWarning('Bridge: With a secret');
  const senders: Sender[] = [];
  const shell = await startTestShell({
    pages: { '/j/': nosyPage },
    preload,
    window: { preload: { script: preload, mainSwitches: ['--main'], childSwitches: ['--child'] } },
    rules: {
      call(channel, args, from) {
        // Noted before anything is thrown, so refused calls are in the list too.
        senders.push(from);
        if (args[0] === 'fail') throw new Error('With a secret');
        return channel === 'ask' ? { given: args[0], bytes: new Uint8Array([1, 2, 255]) } : undefined;
      },
    },
  });
  await shell.main.load(HOME);
  // 'first' was set by the page's own first script, so 'object' shows that the bridge was there
  // before it.
  const bridge = 'first + " " + desktop.switches';
  expect(await shell.evaluate(bridge)).toBe('object --main');

  // bytes arrive as bytes, at both ends
  const bytes = 'desktop.ask(new Uint8Array([0, 200])).then(({ given, bytes }) => [...given, ...bytes])';
  // The first two numbers went to the desktop and back, the other three started there.
  expect(await shell.evaluate(bytes)).toEqual([0, 200, 1, 2, 255]);
  const refused = 'desktop.ask("fail").catch((error) => error.message)';
  expect(await shell.evaluate(refused)).toBe('The desktop could not answer');

  // Not awaited yet, as it settles only when the news comes. The evaluation after it makes a round
  // trip, by which time the listener is in place.
  const news = shell.evaluate('new Promise((resolve) => desktop.listen((...news) => resolve(news)))');
  await shell.evaluate('1');
  shell.main.send('news', 'hello', [1]);
  expect(await news).toEqual(['hello', [1]]);
  // 'seen' is empty although the page listened in on its built-ins during all the calls above:
  // neither a port nor a message with a request passed through them.
  expect(await shell.evaluate('[seen, typeof quendleSend, typeof bridgePort, typeof preload]')).toEqual([
    [],
    'undefined',
    'undefined',
    'undefined',
  ]);

  // the engine names the caller: an address that the page has just given itself counts at once
  await shell.evaluate(`history.pushState(null, '', '/j/index.html'), desktop.ask('who')`);
  expect(senders.at(-1)).toEqual({ mainWindow: true, mainFrame: true, url: `${HOME}index.html` });

  // Goes back to the address under which the page is served, then reloads from a timer, so that
  // the evaluation can still answer.
  await shell.evaluate(`history.replaceState(null, '', '/j/'), setTimeout(() => location.reload()), 0`);
  await happens(shell, 'document');
  expect(await shell.evaluate(bridge)).toBe('object --main');
  shell.page.send('Page.crash').catch(() => {}); // a crashed page does not answer
  await happens(shell, 'gone');
  await shell.main.load(HOME);
  expect(await shell.evaluate(bridge)).toBe('object --main');
  await shell.close();
});

test('a window that the page writes has a bridge of its own, and counts as another caller', async () => {
  const senders: Sender[] = [];
  const opened: [string, ChildWindow][] = [];
  const outside: string[] = [];
  const shell = await startTestShell({
    window: { preload: { script: preload, mainSwitches: [], childSwitches: ['--child'] } },
    rules: {
      call: (_channel, _args, from) => void senders.push(from),
      shows: (url) => new URL(url).pathname === '/j/',
      // With null no window opens; otherwise the object describes the one that does.
      child: (url) => (url.endsWith('#refused') ? null : { title: 'Own', frame: true }),
      opened: (url, window) => void opened.push([url, window]),
      outside: (url) => void outside.push(url),
    },
  });
  await shell.main.load(HOME);
  // The bridge is read in the same run of the script that opens the window, without waiting, so it
  // has to be complete when open returns.
  const written = `(async () => {
    const own = open('about:blank#own', 'own', 'popup,width=400,height=300');
    own.document.write('<p>Written</p>');
    const { switches } = own.desktop;
    await own.desktop.ask('who');
    window.own = own;
    return [...switches, own.document.body.textContent];
  })()`;
  expect(await shell.evaluate(written)).toEqual(['--child', 'Written']);
  // The call came through the child's bridge, and is therefore not counted as one from the main
  // window.
  expect(senders.map(({ mainWindow }) => mainWindow)).toEqual([false]);
  expect(opened.map(([url]) => url)).toEqual(['about:blank#own']);

  const child = opened[0]?.[1] as ChildWindow;
  const closed = new Promise<void>((resolve) => child.on('closed', resolve));
  // Closed from the desktop's side; the page has to notice it on the window it still holds.
  child.close();
  await closed;
  await expect.poll(() => shell.evaluate('own.closed')).toBe(true);

  // everything else is for the person's browser, and no window opens for it
  expect(await shell.evaluate(`open('https://example.org/?a#b')`)).toBe(null);
  await shell.evaluate(`location.href = 'https://example.org/away', 0`);
  await shell.evaluate(`open('about:blank#refused'), 0`);
  // Even an address of the same origin goes outside, because the rule shows the path '/j/' and no
  // other. In the test above, pushState could use this path since it loads nothing.
  await shell.evaluate(`location.pathname = '/j/index.html', 0`);
  await expect
    .poll(() => outside)
    .toEqual(['https://example.org/?a#b', 'https://example.org/away', 'about:blank#refused', `${HOME}index.html`]);
  // None of the attempts has moved the main window from its page.
  expect(shell.main.url()).toBe(HOME);
  await shell.close();
});
