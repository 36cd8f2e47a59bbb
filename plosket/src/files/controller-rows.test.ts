import { expect, test, vi } from 'vitest';
import type { AttachmentRow } from '../../../lib/board/files/file-row.ts';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import { showFiles } from './controller-rows.ts';

test('a row says how its file stands, and what can be done with it', () => {
  const head = { name: 'tea.png', type: 'image/png', size: 1_500_000 };
  const rows: readonly AttachmentRow[] = [
    { ...head, id: '1', isOnCard: true, state: { kind: 'saved' } },
    { ...head, id: '2', isOnCard: false, state: { kind: 'uploading', sent: 500_000, total: 1_500_000, servers: 1 } },
  ];
  const run = vi.fn();
  const files = showFiles(
    { rows: () => rows, onChange: () => () => {} },
    { add: vi.fn(), run, nextServer: () => null, sendTo: vi.fn() },
  );
  const card = {} as CardSnapshot;
  const [saved, onItsWay] = files.rows(card);
  expect(saved).toMatchObject({ text: '1.5 MB', hasFailed: false });
  expect(onItsWay).toMatchObject({ progress: { done: 500_000, total: 1_500_000 }, actions: [{ label: 'Remove' }] });
  saved?.actions[0]?.run();
  expect(run).toHaveBeenCalledWith('open', card, rows[0]);
});
