import { systemClock } from '../../../../lib/flow/clock.ts';
import { logFailure } from '../../log-failure.ts';
import { type ProgramFiles, readText } from '../../program-files.ts';
import type { Reply } from '../shell.ts';
import type { Connection } from './connection.ts';
import type { Page } from './page.ts';
import { watchSilence } from './silence.ts';
import { openViewer } from './viewer.ts';
import type { WindowPlace } from './window-place.ts';

const WIDTH = 440;
const HEIGHT = 220;
/** The addresses that the small window requests when the person presses one of its buttons. */
const CLOSE = '/close';
const WAIT = '/wait';

export type HangingNeeds = {
  readonly connection: Connection;
  readonly page: Page;
  readonly place: WindowPlace;
  readonly origin: string;
  readonly files: ProgramFiles;
};

/** Looks after a page that may hang: it can then neither ask the person anything nor let its window go. */
export function careForHanging(needs: HangingNeeds) {
  const { page } = needs;
  let isExcused = false;
  const excuse = (from: boolean) => () => {
    isExcused = from;
  };
  page.session.on('Page.javascriptDialogOpening', excuse(true));
  page.session.on('Page.javascriptDialogClosed', excuse(false));
  page.on('gone', excuse(true));
  page.on('document', excuse(false));

  const silence = watchSilence({
    clock: systemClock,
    signOfLife: () => page.session.send('Runtime.evaluate', { expression: '0' }),
    excused: () => isExcused,
    ask: (answered) => askInWindow(needs, answered),
    giveUp: () => void page.destroy(),
  });
  page.on('closed', silence.stop);
  return silence;
}

/** Asks in a window with a process of its own. True when the person gives the page up. */
async function askInWindow({ connection, place, origin, files }: HangingNeeds, answered: Promise<void>) {
  const { x, y, width, height } = place.bounds;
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
        const style = await readText(files, 'desktop/page/layer.css');
        const body = new TextEncoder().encode(question(style));
        return { status: 200, headers: { 'Content-Type': 'text/html' }, body };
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
  void answered.then(() => decide(false));
  const close = await decided;
  viewer?.close();
  return close;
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
  <div class="answers">
    <button autofocus onclick="fetch('${WAIT}')">Wait</button>
    <button onclick="fetch('${CLOSE}')">Close Quendle</button>
  </div>
</dialog>`;
