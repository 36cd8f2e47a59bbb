import type { UpdaterState } from '../../../../lib/desktop-bridge.ts';
import { logFailure } from '../../log-failure.ts';
import { type ProgramFiles, readText } from '../../program-files.ts';
import type { MainRules, Reply, WayOut } from '../shell.ts';
import type { Connection } from './connection.ts';
import type { Page } from './page.ts';
import { openViewer } from './viewer.ts';
import type { WindowPlace } from './window-place.ts';

const WIDTH = 440;
const HEIGHT = 270;
/** The addresses that the small window requests when the person presses one of its buttons. */
const CLOSE = '/close';
const WAIT = '/wait';
const RESTART = '/restart';
/** Where it asks again and again what there is to say of a newer version. */
const NEWS = '/news';

export type HangingNeeds = {
  readonly connection: Connection;
  readonly page: Page;
  readonly place: WindowPlace;
  readonly origin: string;
  readonly files: ProgramFiles;
  readonly rules: Pick<MainRules, 'hasBegun' | 'updates'>;
};

/** Asks in a window with a process of its own. True when the person gives the page up. */
export async function askToClose(
  { connection, place, origin, files, rules }: HangingNeeds,
  recovered: Promise<void>,
): Promise<boolean> {
  const { x, y, width, height } = place.bounds;
  const newer = offerNewer(rules.updates);
  let decide = (_close: boolean) => {};
  const decided = new Promise<boolean>((resolve) => {
    decide = resolve;
  });
  const viewer = await openViewer(
    connection,
    {
      url: `${origin}/`,
      title: 'Quendle',
      async answer({ url }): Promise<Reply> {
        const { pathname } = new URL(url);
        if (pathname === CLOSE || pathname === WAIT) decide(pathname === CLOSE);
        if (pathname === RESTART) void newer.restart();
        const isNews = pathname === NEWS || pathname === RESTART;
        const text = isNews ? JSON.stringify(newer.news()) : question(await readText(files, 'desktop/page/layer.css'));
        const type = isNews ? 'application/json' : 'text/html';
        return { status: 200, headers: { 'Content-Type': type }, body: new TextEncoder().encode(text) };
      },
    },
    {
      left: Math.round(x + (width - WIDTH) / 2),
      top: Math.round(y + (height - HEIGHT) / 2),
      width: WIDTH,
      height: HEIGHT,
    },
  ).catch((error: unknown) => {
    logFailure('A page that hangs', error);
    decide(false);
  });
  viewer?.on('closed', () => decide(false));
  void recovered.then(() => decide(false));
  const close = await decided;
  viewer?.close();
  return close;
}

/** What the small window says of a newer version, and whether its button for the restart is there. */
type News = { readonly words: string; readonly canRestart: boolean };

const PHASES: { readonly [phase in UpdaterState['phase']]?: string } = {
  checking: 'Quendle is looking for a newer version, which may have fixed this.',
  downloading: 'A newer version is on its way, which may have fixed this.',
  ready: 'A newer version is ready, which may have fixed this.',
};

/** Only the small window can offer the restart: people whose page hangs at each start would never get a version that does not. */
function offerNewer(updates: WayOut) {
  let isRestarting = false;
  let hasFailed = false;
  updates.check();
  return {
    news(): News {
      if (isRestarting) return { words: 'Restarting…', canRestart: false };
      const { phase } = updates.state();
      const words = hasFailed ? 'The update could not restart Quendle. Try again.' : (PHASES[phase] ?? '');
      return { words, canRestart: phase === 'ready' };
    },
    async restart(): Promise<void> {
      if (isRestarting) return;
      isRestarting = true;
      isRestarting = await updates.install().catch((error: unknown) => {
        logFailure('The update', error);
        return false;
      });
      hasFailed = !isRestarting;
    },
  };
}

const question = (style: string) => `<!doctype html>
<meta charset="utf-8">
<title>Quendle</title>
<style>
${style}
html { color-scheme: light dark; }
body { margin: 0; }
dialog { position: static; width: 100vw; height: 100vh; max-width: none; max-height: none; border: 0; border-radius: 0; }
</style>
<dialog open role="alertdialog" aria-labelledby="message" aria-describedby="detail">
  <h2 id="message">Quendle does not answer</h2>
  <p id="detail">Your current draft or unfinished work may be lost.</p>
  <p id="news" role="status"></p>
  <div class="answers">
    <button autofocus onclick="fetch('${WAIT}')">Wait</button>
    <button onclick="fetch('${CLOSE}')">Close Quendle</button>
    <button id="restart" hidden onclick="hear('${RESTART}')">Restart</button>
  </div>
</dialog>
<script>
  async function hear(address) {
    const { words, canRestart } = await (await fetch(address)).json();
    // a screen reader says again what is written again
    if (news.textContent !== words) news.textContent = words;
    restart.hidden = !canRestart;
  }
  hear('${NEWS}');
  setInterval(hear, 1000, '${NEWS}');
</script>`;
