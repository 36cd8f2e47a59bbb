import { setTimeout as pause } from 'node:timers/promises';
import type { MainRules } from '../shell.ts';
import { EngineError } from './connection.ts';
import type { Page } from './page.ts';
import type { Requests } from './requests.ts';

export type LeavingNeeds = {
  readonly page: Page;
  readonly requests: Requests;
  readonly rules: Pick<MainRules, 'close' | 'unload'>;
  /** Awaited before `rules.close`, which wants to know where the window stands. */
  look(): Promise<void>;
};

/** What the desktop itself has just asked of the page. With `force` the page's objections no longer count. */
type Step = { readonly force: boolean; objected(): void };

const CLOSE_TRIES = 100;
const BETWEEN_TRIES_MS = 50;

/** How the main window's page is left: for another one, or because the window closes. */
export function createLeaving({ page, requests, rules, look }: LeavingNeeds) {
  let step: Step | undefined;
  let held = false;
  let loads = 0;
  let closing: Promise<void> | undefined;
  /** The address of a page that stepped aside for a load. */
  let address: string | undefined;

  page.on('document', () => {
    address = undefined;
  });
  page.session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return;
    if (step) {
      decide(step.force);
      step.objected();
    } else if (held) {
      decide(false);
      // a key that makes a browser load again is no command of this program
      if (!page.leaving) void close();
    }
    // else the page goes elsewhere by itself and objects to it: that is between the engine and the person
    held = false;
  });

  function decide(accept: boolean): void {
    page.session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {}); // the dialog may be gone already
  }

  /** Lets the page be left, and tells whether it objected. */
  async function leave(force: boolean, go: (objection: Promise<void>) => Promise<unknown>): Promise<boolean> {
    let objected = false;
    await page.send({ is: 'hold', on: false });
    const objection = new Promise<void>((resolve) => {
      step = {
        force,
        objected() {
          objected = !force;
          resolve();
        },
      };
    });
    const own = step;
    try {
      await go(objection);
    } catch (error) {
      if (!page.closed) throw error;
    } finally {
      if (step === own) {
        step = undefined;
        await page.send({ is: 'hold', on: true });
      }
    }
    return objected;
  }

  async function load(url: string): Promise<void> {
    const turn = ++loads;
    let outcome: { loaderId?: string; errorText?: string } = {};
    const go = async () => {
      outcome = await page.session.send('Page.navigate', { url });
    };
    try {
      // a service worker answers from its second start on, past the place where a request could still wait
      await page.ready;
      requests.status = 0;
      await stepAside(url);
      if (await leave(false, go)) {
        const proceed = await rules.unload('load');
        if (turn !== loads) return;
        if (!proceed) return await stepBack();
        await leave(true, go);
      }
      await arrive(outcome);
    } catch (error) {
      if (!page.closed && turn === loads) throw error;
    }
  }

  async function arrive({ loaderId, errorText }: { loaderId?: string; errorText?: string }): Promise<void> {
    if (errorText === 'net::ERR_ABORTED') return; // a newer load took its place
    if (errorText) throw new Error(`The page did not load (${errorText})`);
    if (requests.status >= 400) throw new Error(`The page did not load (status ${requests.status})`);
    if (loaderId) await page.loaded(loaderId);
  }

  /**
   * An address that differs from the current one in its fragment only would stay in the same document, which never
   * looks at it. So the current one changes first, without a word to the page.
   */
  async function stepAside(url: string): Promise<void> {
    const [place] = page.url.split('#');
    if (!url.startsWith(`${place}#`)) return;
    address ??= page.url;
    await page.replaceAddress('?opening');
  }

  async function stepBack(): Promise<void> {
    if (address !== undefined) await page.replaceAddress(address);
    address = undefined;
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
    const objected = await leave(false, async (objection) => {
      await askToClose();
      await Promise.race([objection, page.ended]);
    });
    if (objected && (await rules.unload('close'))) await page.destroy();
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
    load,
    /** Resolves when the window is closed, or stays. */
    close,
    /** The layer kept the page from being left. The dialog that follows shows what that was about. */
    held() {
      held = true;
    },
  };
}
