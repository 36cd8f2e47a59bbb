import { createEvents } from './chromium/events.ts';
import type { MainOptions, MainRules, MainWindow, MenuItem, Notice, Question, Shell } from './shell.ts';

type Event = Parameters<MainWindow['on']>[0];

/** A shell in memory, for tests of what the program decides. `window` is the main window once it is open. */
export type FakeShell = Shell & {
  readonly log: string[];
  readonly asked: Question[];
  /** The numbers of the buttons that answer the next questions. Without any left, the safe one, 0, does. */
  readonly answers: number[];
  rules?: MainRules;
  options?: MainOptions;
  window?: MainWindow;
  menu?: readonly MenuItem[];
  happens(event: Event): void;
  sleep(): Promise<unknown>;
  wake(): void;
  secondLaunch(args: readonly string[]): void;
  /** Presses the window's close button. */
  pressClose(): Promise<void>;
};

export function createFakeShell(platform = 'linux'): FakeShell {
  const log: string[] = [];
  const asked: Question[] = [];
  const answers: number[] = [];
  const events = createEvents<Event>();
  let power: { sleep(): Promise<unknown>; wake(): void } | undefined;
  let second: ((args: readonly string[]) => void) | undefined;
  let mayQuit = async () => true;
  let url = '';
  let quitting = false;

  const note = (line: string) => void log.push(line);
  const notice: Notice = { close: () => note('notice closed'), on: () => () => {} };

  const window: MainWindow = {
    url: () => url,
    async load(address) {
      note(`load ${address}`);
      url = address;
    },
    hidesAddresses: async () => {},
    send: (channel, ...args) => note(`send ${channel} ${JSON.stringify(args)}`),
    show: async () => note('show'),
    close: () => void shell.pressClose(),
    destroy: () => note('destroy'),
    state: () => ({ bounds: { x: 10, y: 20, width: 1000, height: 700 }, maximized: false }),
    async ask(question) {
      asked.push(question);
      return answers.shift() ?? 0;
    },
    menu(items) {
      note('menu');
      shell.menu = items;
    },
    notify: () => notice,
    on: events.on,
  };

  const shell: FakeShell = {
    platform,
    log,
    asked,
    answers,
    async lock(_args, listener) {
      second = listener;
      return true;
    },
    async openMain(options, rules) {
      shell.options = options;
      shell.rules = rules;
      shell.window = window;
      return window;
    },
    openViewer: async () => ({ close: () => note('viewer closed'), on: () => () => {} }),
    displays: async () => [],
    onDisplays: () => () => {},
    cursor: async () => ({ x: 0, y: 0 }),
    hasScreen: async () => false,
    openScreen: async () => {},
    displayOf: async () => undefined,
    captureIds: async () => [],
    follow: () => () => {},
    power(sleep, wake) {
      power = { sleep, wake };
      return () => {};
    },
    keepAwake() {
      note('awake');
      return () => note('may sleep');
    },
    badge: (count) => note(`badge ${count}`),
    async openOutside(address) {
      note(`outside ${address}`);
      return true;
    },
    claimScheme: async (scheme) => note(`claim ${scheme}`),
    keys: {
      available: async () => false,
      seal: () => Promise.reject(new Error('No key storage')),
      unseal: () => Promise.reject(new Error('No key storage')),
    },
    beforeQuit(allow) {
      mayQuit = allow;
    },
    quit() {
      if (quitting) return;
      quitting = true;
      void mayQuit().then((allowed) => {
        quitting = false;
        note(allowed ? 'quit' : 'quit refused');
      });
    },
    async relaunch(args) {
      note(`relaunch ${args.join(' ')}`);
      return true;
    },
    sayFailure: async (sentence) => note(`failure ${sentence}`),
    happens: events.emit,
    sleep: async () => power?.sleep(),
    wake: () => power?.wake(),
    secondLaunch: (args) => second?.(args),
    async pressClose() {
      if (!(await shell.rules?.close())) return;
      note('closed');
      shell.happens('closed');
    },
  };
  return shell;
}
