import { expect, test } from 'vitest';
import type { FileState } from '../../../../lib/board/files/file-row.ts';
import type { UploadFailure } from '../../../../lib/board/waiting-files/upload-failure.ts';
import { fileRowActions, fileRowText, formatFileSize, formatTransferProgress } from './row-words.ts';

const failure = (reason: UploadFailure['reason'], host = 'one.example'): UploadFailure => ({
  server: `https://${host}/`,
  reason,
});

test('sizes and progress are counted in thousands', () => {
  const sizes = [-1, 1, 999, 999_499, 999_500, 99_949_999, 99_950_000, 999_499_999, 999_500_000];
  expect(sizes.map(formatFileSize)).toEqual([
    '0 bytes',
    '1 byte',
    '999 bytes',
    '999 KB',
    '1.0 MB',
    '99.9 MB',
    '100 MB',
    '999 MB',
    '1.0 GB',
  ]);
  expect(formatTransferProgress(512_000, 1_048_576)).toBe('0.5 of 1.0 MB');
  expect(formatTransferProgress(120_000, 340_000)).toBe('120 of 340 KB');
  expect(formatTransferProgress(7, 900)).toBe('7 of 900 bytes');
});

test.each<[string, FileState]>([
  ['312 KB', { kind: 'saved' }],
  ['Uploading 0.1 of 1.5 MB to 1 server', { kind: 'uploading', sent: 120_000, total: 1_500_000, servers: 1 }],
  [
    'Saved on 1 of 2 servers. one.example didn’t answer.',
    { kind: 'partial', saved: 1, of: 2, failure: failure('unavailable') },
  ],
  [
    'Not uploaded. These file servers refused a file this big.',
    { kind: 'failed', failures: [failure('too-large'), failure('too-large', 'two.example')] },
  ],
  [
    'Not uploaded. two.example refused it: it said no.',
    { kind: 'failed', failures: [failure('unavailable'), failure('refused', 'two.example')] },
  ],
  [
    'Not uploaded. Every file server refused it.',
    { kind: 'failed', failures: [failure('too-large'), failure('refused')] },
  ],
  [
    'Not uploaded. two.example asked to wait. Trying again later.',
    { kind: 'failed', failures: [failure('unavailable'), failure('rate-limited', 'two.example')] },
  ],
  ['Not uploaded. No file server answered.', { kind: 'failed', failures: [failure('unavailable')] }],
])('a file says: %s', (text, state) => {
  expect(fileRowText(312_000, state)).toBe(text);
});

test('what can be done with a file follows from where it is', () => {
  const actions = (isOnCard: boolean, state: FileState, type = 'image/png') => fileRowActions(type, isOnCard, state);
  expect(actions(false, { kind: 'failed', failures: [failure('too-large')] })).toEqual(['remove']);
  expect(actions(false, { kind: 'failed', failures: [failure('too-large'), failure('refused')] })).toEqual([
    'retry',
    'remove',
  ]);
  expect(actions(true, { kind: 'saved' })).toEqual(['open', 'download', 'remove']);
  expect(actions(true, { kind: 'partial', saved: 1, of: 2 }, 'image/svg+xml')).toEqual(['retry', 'download', 'remove']);
  expect(actions(true, { kind: 'gone', servers: 2 })).toEqual(['retry', 'remove']);
});
