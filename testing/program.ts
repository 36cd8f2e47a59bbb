import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { filesIn, type ProgramFiles } from '../desktop/src/program-files.ts';
import { createChromiumShell } from '../desktop/src/shell/chromium/chromium-shell.ts';
import type { Session } from '../desktop/src/shell/chromium/connection.ts';
import type { MainWindow, MenuItem } from '../desktop/src/shell/shell.ts';
import { type DesktopNeeds, startDesktop } from '../desktop/src/start-desktop.ts';
import { ORIGIN } from '../lib/config/endpoints.ts';
import { evaluate } from './evaluate.ts';
import { startedPrograms } from './started-programs.ts';
import { TEST_FLAGS } from './test-shell.ts';

export const PROGRAM_FOLDER = resolve(import.meta.dirname, '../dist');

type NoticeWords = Parameters<MainWindow['notify']>[0];

export type ProgramOptions = Partial<
  Pick<DesktopNeeds, 'args' | 'hosting' | 'endpoints' | 'automated' | 'shareArea'>
> & {
  /** Kept when the program closes. Without one it has a profile of its own, for once. */
  readonly profile?: string;
  readonly extraFlags?: readonly string[];
  /** False: its windows are on the screen. */
  readonly headless?: boolean;
  /** Files that the program shows in place of the built ones. */
  readonly programFiles?: ProgramFiles;
  /** The certificate of the local servers that `endpoints` names. */
  readonly certificate?: string;
};

const KEYS: Readonly<Record<string, object>> = {
  Enter: { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, text: '\r' },
  Escape: { key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 },
  Tab: { key: 'Tab', code: 'Tab', windowsVirtualKeyCode: 9 },
};

export async function pressKey(page: Session, key: string, modifiers: number): Promise<void> {
  const known = KEYS[key] ?? {
    key,
    code: `Key${key.toUpperCase()}`,
    windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0),
  };
  for (const type of ['keyDown', 'keyUp'] as const) {
    await page.send('Input.dispatchKeyEvent', { type, modifiers, ...known });
  }
}
const itemsIn = (items: readonly MenuItem[]): readonly MenuItem[] =>
  items.flatMap((item) => [item, ...itemsIn(item.submenu ?? [])]);

/** The built program in the real engine, without a window on the screen. What a person sees and presses is at hand. */
export async function startProgram({
  profile,
  extraFlags = [],
  programFiles: files = filesIn(PROGRAM_FOLDER),
  certificate,
  headless = true,
  args = [],
  ...needs
}: ProgramOptions = {}) {
  const folder = profile ?? (await mkdtemp(join(tmpdir(), 'quendle-program-')));
  const newProfile = profile && !existsSync(profile) ? profile : null;
  let exited = () => {};
  const ended = new Promise<void>((resolve) => {
    exited = resolve;
  });
  const chromium = createChromiumShell({
    platform: process.platform,
    profile: folder,
    origin: ORIGIN,
    files,
    headless,
    grantLocalNetwork: needs.automated ?? needs.endpoints !== undefined,
    ...(certificate && { trustedCertificate: certificate }),
    extraFlags: [...TEST_FLAGS, ...extraFlags],
    exit: exited,
  });
  const notices: NoticeWords[] = [];
  let items: readonly MenuItem[] = [];
  const shell: typeof chromium = {
    ...chromium,
    async openMain(...options) {
      const main = await chromium.openMain(...options);
      const notify: MainWindow['notify'] = (notice) => {
        notices.push(notice);
        return main.notify(notice);
      };
      const menu: MainWindow['menu'] = (next) => {
        items = next;
        main.menu(next);
      };
      return { ...main, notify, menu };
    },
  };
  await new Promise((resolve, reject) => {
    const own = {
      shell,
      version: '0.0.0',
      files,
      folder: PROGRAM_FOLDER,
      profile: folder,
      args,
    };
    startDesktop({ ...own, failed: reject, ...needs }).then(resolve, reject);
  });
  startedPrograms.push({
    newProfile,
    async kill() {
      const engine = await chromium.engine();
      if (engine === undefined) return; // it has ended
      process.kill(engine, 'SIGKILL');
      await ended;
    },
  });

  return {
    shell: chromium,
    /** All that were handed to the system, in their order. */
    notices: notices as readonly NoticeWords[],
    /** Presses an item of the window's own menu. False while there is none with this label. */
    choose(label: string): boolean {
      const item = itemsIn(items).find((each) => each.label === label && each.enabled !== false);
      item?.click?.();
      return item !== undefined;
    },
    /** Resolves when the program has ended. */
    ended,
    /** Runs in the page as if the person had just clicked, and gives what it resolves to. */
    evaluate: <T>(expression: string) => evaluate<T>(shell.page(), expression),
    press: (key: string, modifiers = 0) => pressKey(shell.page(), key, modifiers),
    async close(): Promise<void> {
      shell.quit();
      await ended;
      if (!profile) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

export type Program = Awaited<ReturnType<typeof startProgram>>;
