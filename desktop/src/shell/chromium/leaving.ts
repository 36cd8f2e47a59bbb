import { setTimeout as pause } from 'node:timers/promises';
import type { MainRules } from '../shell.ts';
import { EngineError } from './connection.ts';
import type { Page } from './page.ts';

export type LeavingNeeds = {
  readonly page: Page;
  readonly rules: Pick<MainRules, 'close' | 'unload'>;
  /** Reads the window's place before `rules.close`, which stores it. */
  look(): Promise<void>;
};

/** Who kept the page open: the page itself, or the layer of a document that came while the window was closing. */
type Objection = 'page' | 'layer';

const CLOSE_TRIES = 100;
const BETWEEN_TRIES_MS = 50;

/** Closes the main window once the program has agreed, and then the page, or the person in its place. */
export function createLeaving({ page, rules, look }: LeavingNeeds) {
  /** Hears an objection to a close that the program has agreed to. */
  let object: ((by: Objection) => void) | undefined;
  let held = false;
  let closing: Promise<void> | undefined;

  page.session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return;
    if (object) {
      stay();
      object(held ? 'layer' : 'page');
    } else if (held) {
      stay();
      // a key that makes a browser load again is no command of this program
      if (!page.leaving) void close();
    }
    // otherwise the page itself goes elsewhere and objects to that: the engine asks the person about it
    held = false;
  });

  function stay(): void {
    page.session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {}); // the dialog may be gone already
  }

  function close(): Promise<void> {
    closing ??= tryClose().finally(() => {
      closing = undefined;
    });
    return closing;
  }

  async function tryClose(): Promise<void> {
    await look();
    if (!(await rules.close())) return;
    let objection = await leave();
    while (objection === 'layer') objection = await leave();
    if (objection === 'page' && (await rules.unload())) await page.destroy();
  }

  /** Resolves when the window is closed, or to who objected. */
  async function leave(): Promise<Objection | undefined> {
    await page.send({ is: 'hold', on: false });
    const objection = new Promise<Objection>((resolve) => {
      object = resolve;
    });
    try {
      await askToClose();
      return await Promise.race([objection, page.ended.then(() => undefined)]);
    } finally {
      object = undefined;
      await page.send({ is: 'hold', on: true });
    }
  }

  /** Between two documents the engine knows no page to close. */
  async function askToClose(): Promise<void> {
    for (let tries = 0; tries < CLOSE_TRIES && !page.closed; tries++) {
      try {
        await page.session.send('Page.close');
        return;
      } catch (error) {
        if (!(error instanceof EngineError)) throw error;
        await pause(BETWEEN_TRIES_MS);
      }
    }
    await page.destroy();
  }

  return {
    /** Resolves when the window is closed, or stays. */
    close,
    /** The layer kept the page from being left. The dialog that follows shows what that was about. */
    held() {
      held = true;
    },
  };
}
