import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { build } from 'vite';
import { type ChromiumShellOptions, createChromiumShell } from '../desktop/src/shell/chromium/chromium-shell.ts';
import type { MainOptions, MainRules } from '../desktop/src/shell/shell.ts';
import { evaluate } from './evaluate.ts';

/** An origin that nobody can own. Its pages come from the test. */
export const TEST_ORIGIN = 'https://app.example.invalid';

export type TestShellOptions = Partial<ChromiumShellOptions> & {
  /** Documents and files by path, such as `/j/`. What is no path here is answered with 404. */
  readonly pages?: Readonly<Record<string, string>>;
  /** Headers of some of them, by path. */
  readonly headers?: Readonly<Record<string, Readonly<Record<string, string>>>>;
  /** Runs in the page's own world, with a `bridgePort` in scope. */
  readonly preload?: string;
  readonly rules?: Partial<MainRules>;
  readonly window?: Partial<MainOptions>;
};

const TYPES: Readonly<Record<string, string>> = { js: 'text/javascript', json: 'application/json' };
/** Cameras and microphones that are always there, and no way to any other computer. */
export const TEST_FLAGS: readonly string[] = [
  '--disable-quic',
  '--use-fake-device-for-media-stream',
  '--host-resolver-rules=MAP relay.example 127.0.0.1, MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost',
];

/** What the shell runs in every page. */
const PAGE = join(import.meta.dirname, '../desktop/src/shell/chromium/page');

let scripts: ReturnType<typeof buildPageScripts> | undefined;

/** The shell in the real engine, on a profile of its own and without a window on the screen. Nothing leaves this computer. */
export async function startTestShell(options: TestShellOptions = {}) {
  const {
    pages = { '/j/': '<title>Test</title>' },
    preload = '',
    rules = {},
    window = {},
    headers = {},
    ...rest
  } = options;
  scripts ??= buildPageScripts();
  const profile = rest.profile ?? (await mkdtemp(join(tmpdir(), 'quendle-test-')));
  const built = await scripts;
  const log: string[] = [];
  let exited = () => {};
  const exit = new Promise<void>((resolve) => {
    exited = resolve;
  });
  const shell = createChromiumShell({
    platform: process.platform,
    profile,
    origin: TEST_ORIGIN,
    files: {
      async read(name) {
        const script = built.find(({ fileName }) => name.endsWith(`/${fileName}`));
        return script ? new TextEncoder().encode(script.code) : readFile(join(PAGE, basename(name)));
      },
    },
    headless: true,
    exit: exited,
    ...rest,
    extraFlags: [...TEST_FLAGS, ...(rest.extraFlags ?? [])],
  });
  const main = await shell.openMain(
    {
      title: 'Test',
      bounds: { width: 1000, height: 700 },
      minimum: { width: 300, height: 200 },
      maximized: false,
      preload: { script: preload, mainSwitches: [], childSwitches: [] },
      ...window,
    },
    {
      async answer({ url }) {
        const path = new URL(url).pathname;
        const body = new TextEncoder().encode(pages[path] ?? 'Not found');
        const type = TYPES[path.split('.')[1] ?? ''] ?? 'text/html';
        return { status: path in pages ? 200 : 404, headers: { 'Content-Type': type, ...headers[path] }, body };
      },
      hasBegun: 'true',
      updates: { check() {}, state: () => ({ phase: 'disabled' }), install: async () => false },
      call: () => null,
      permissions: [],
      localNetwork: async () => false,
      capture: async () => true,
      child: () => ({ title: 'Test', frame: true }),
      opened() {},
      outside() {},
      contextMenu: () => [],
      close: async () => true,
      unload: async () => true,
      ...rules,
    },
  );
  const page = shell.page();
  page.on('Runtime.consoleAPICalled', ({ args }) => log.push(args.map(({ value }) => String(value)).join(' ')));

  return {
    shell,
    main,
    page,
    profile,
    /** What the page wrote to its console. */
    log,
    /** Runs a script in the page as if the person had just clicked, and gives what it resolves to. */
    evaluate: <T>(expression: string) => evaluate<T>(page, expression),
    /** Ends the program the way a person quits it. The profile stays when the test named it. */
    async close(): Promise<void> {
      shell.quit();
      await exit;
      if (!rest.profile) await rm(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

export type TestShell = Awaited<ReturnType<typeof startTestShell>>;

/** The shell's own page scripts as they are now, whatever was built last. */
function buildPageScripts(): Promise<readonly { readonly fileName: string; readonly code: string }[]> {
  return Promise.all(
    ['layer', 'main-world'].map(async (name) => {
      const output = { format: 'iife', entryFileNames: `${name}.js` } as const;
      const rolldownOptions = { input: join(PAGE, `${name}.ts`), output };
      const built = await build({
        configFile: false,
        logLevel: 'error',
        publicDir: false,
        build: { write: false, minify: false, rolldownOptions },
      });
      const [script] = (built as { output: { fileName: string; code: string }[] }).output;
      if (!script) throw new Error(`${name} was not built`);
      return script;
    }),
  );
}
