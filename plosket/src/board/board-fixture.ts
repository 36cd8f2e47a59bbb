import { onTestFinished } from 'vitest';
import { page } from 'vitest/browser';
import '../../../testing/page-styles.ts';
import '../../../web/styles/board.css';
import '../../../web/styles/board-card.css';
import { type HostedBoard, openHostedBoard } from '../../../lib/board/hosted/hosted-board.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { mountBoardPage } from './board-page.tsx';
import { createDrafts } from './drafts.ts';
import type { BoardPageOptions } from './options.ts';

export const [ANN, BEN] = ['a', 'b'].map((digit) => digit.repeat(64)) as [string, string];

/** The board of a room with Ann and Ben, as it stands on Ann's screen. Ben's changes come to her at once, and hers to him. */
export function showTestBoard(options: Partial<BoardPageOptions> = {}) {
  const join = (self: string, other: () => HostedBoard) =>
    openHostedBoard({
      self,
      clock: systemClock,
      state: () => new Uint8Array(),
      push: (update) => other().applyRemote(update),
    });
  const ann: HostedBoard = join(ANN, () => ben);
  const ben: HostedBoard = join(BEN, () => ann);
  const around = document.body.appendChild(document.createElement('div'));
  const root = around.appendChild(document.createElement('main'));
  root.style.height = '100dvh';
  const drafts = options.drafts ?? createDrafts();
  const members = () => [
    { pubkey: ANN, name: 'Ann' },
    { pubkey: BEN, name: 'Ben' },
  ];
  const unmount = mountBoardPage(root, ann, { personPubkey: ANN }, { clock: systemClock, members, ...options, drafts });
  onTestFinished(() => {
    unmount();
    around.remove();
    window.location.hash = '';
  });
  return {
    ann,
    ben,
    drafts,
    root,
    inside: page.elementLocator(root),
    unmount,
    async adds(title: string, status = 'todo') {
      const { id = '' } = await ann.dispatch({ type: 'createRecord', input: { status, title } });
      return id;
    },
    /** The columns with their cards. */
    columns: () =>
      [...root.querySelectorAll('.column')].map((column) =>
        [...column.querySelectorAll('h2, .card-title')].map(({ textContent }) => textContent).join(' '),
      ),
  };
}
