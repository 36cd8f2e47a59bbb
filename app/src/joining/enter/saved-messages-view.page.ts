import { expect, test } from 'vitest';
import { ANN, MAX, said } from '../../conversation/log/log-fixture.ts';
import type { ReceivedFile } from '../../files/received/received-file.ts';
import { renderSavedMessages } from './saved-messages-view.tsx';

const NOON = new Date(2026, 2, 10, 12).getTime() / 1000;
const file = { state: { at: 'closed', problem: null } } as ReceivedFile;
const reader = { participant: MAX, nowMs: NOON * 1000, receive: () => ({ file, leave() {} }) };

test('saved messages stand in order, corrected, without what was taken back, and their files can be opened', () => {
  const log = document.createElement('div');
  const sent = { url: 'https://files.example/1', sha256: 'f1'.repeat(32), key: '', name: 'plan.pdf' };
  const wrong = said(ANN, 'See yuo', NOON);
  const regretted = said(ANN, 'Secret', NOON + 1, { attachments: [sent] });
  renderSavedMessages(
    log,
    [
      said(MAX, 'The plan', NOON + 2, {
        attachments: [sent, { ...sent, sha256: 'f2'.repeat(32), name: undefined }],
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
    ...[...message.querySelectorAll('.sender, .for-ears, .words, .file-name, button')].map(
      (piece) => piece.textContent,
    ),
  ]);
  expect(messages).toEqual([
    [false, 'Ann', 'See you'],
    [false, 'Ann', 'Message removed'],
    [true, 'Max', 'plan.pdf', 'Open', 'Encrypted file', 'Open', 'The plan'],
  ]);

  renderSavedMessages(log, [], reader);
  expect(log.textContent).toBe('No saved messages are available on this device.');
});
