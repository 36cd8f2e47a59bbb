import { expect, test } from 'vitest';
import { ANN, MAX, said } from '../../conversation/log/log-fixture.ts';
import { renderSavedMessages } from './saved-messages-view.tsx';

const NOON = new Date(2026, 2, 10, 12).getTime() / 1000;
const reader = { participant: MAX, nowMs: NOON * 1000 };

test('saved messages stand in order, corrected, and without what was taken back', () => {
  const log = document.createElement('div');
  const file = { url: 'https://files.example/1', sha256: 'f1'.repeat(32), key: '', name: 'plan.pdf' };
  const wrong = said(ANN, 'See yuo', NOON);
  const regretted = said(ANN, 'Secret', NOON + 1, { attachments: [file] });
  renderSavedMessages(
    log,
    [
      said(MAX, 'The plan', NOON + 2, {
        attachments: [file, { ...file, sha256: 'f2'.repeat(32), name: undefined }],
      }),
      wrong,
      regretted,
      said(ANN, 'See you', NOON + 3, { replaces: wrong.id }),
      said(ANN, 'Retracted a message', NOON + 4, { retracts: regretted.id }),
    ],
    reader,
  );
  const messages = [...log.querySelectorAll('.msg')].map((message) => [
    message.matches('.mine'),
    ...[...message.querySelectorAll('.sender, .for-ears, .words, .file-name')].map((piece) => piece.textContent),
  ]);
  expect(messages).toEqual([
    [false, 'Ann', 'See you'],
    [false, 'Ann', 'Message removed'],
    [true, 'Max', 'plan.pdf', 'Attachment', 'The plan'],
  ]);

  renderSavedMessages(log, [], reader);
  expect(log.textContent).toBe('No saved messages are available on this device.');
});
