import { onTestFinished } from 'vitest';
import type { RoomBoardFrame, RoomBoardHost } from '../../../lib/board/room-frame.ts';

export const [ANN, BEN] = ['a', 'b'].map((digit) => digit.repeat(64)) as [string, string];

const STYLES = ['tokens', 'base', 'components', 'board', 'board-card', 'board-tools'];

/** The test runner wraps what a page imports later: its frame has to find it as well. */
const PAGE = `<!doctype html>
${STYLES.map((name) => `<link rel="stylesheet" href="/web/styles/${name}.css">`).join('')}
<body class="room-embed">
  <a class="skip-link" href="#app">Skip to board</a>
  <main id="app" tabindex="-1"></main>
  <script>globalThis.__vitest_browser_runner__ = parent.__vitest_browser_runner__;</script>
  <script type="module" src="/plosket/src/room/main.ts"></script>
</body>`;

/** The page of a room's board, in a frame as the chat page shows it. */
export async function openRoomPage() {
  const frame = document.createElement('iframe');
  frame.style.cssText = 'width: 1000px; height: 600px';
  frame.srcdoc = PAGE;
  document.body.append(frame);
  onTestFinished(() => frame.remove());
  await new Promise((loaded) => frame.addEventListener('load', loaded, { once: true }));
  const window = frame.contentWindow as Window;
  if (!window.plosketRoomBoard) {
    await new Promise((ready) => window.addEventListener('plosket-room-ready', ready, { once: true }));
  }
  const root = window.document.querySelector('main') as HTMLElement;
  return {
    window,
    root,
    board: window.plosketRoomBoard as RoomBoardFrame,
    find: <T extends HTMLElement>(selector: string) => root.querySelector<T>(selector),
    cards: () => [...root.querySelectorAll('.card-title')].map(({ textContent }) => textContent),
  };
}

/** A room with Ann and Ben. Some edits of one reach the other late, and after later ones. */
export function createRoom(lateMs = 0) {
  let updates = 0;
  const listeners = new Map<string, (update: ArrayLike<number>) => void>();
  return (self: string, more: Partial<RoomBoardHost> = {}): RoomBoardHost => ({
    self,
    state: () => [],
    push(update) {
      const delayMs = ++updates % 3 === 0 ? lateMs : 0;
      for (const [person, hear] of listeners) if (person !== self) setTimeout(() => hear(update), delayMs);
    },
    subscribe(listener) {
      listeners.set(self, listener);
      return () => listeners.delete(self);
    },
    members: () => [
      { pubkey: ANN, name: 'Ann' },
      { pubkey: BEN, name: 'Ben' },
    ],
    ...more,
  });
}
