import { expect, test } from 'vitest';
import type { FileDestination } from './storage-plan.ts';
import { roomFilesLine } from './where-files-go.ts';

test.each<[string | null, FileDestination]>([
  [
    'Files you send in this room go to files.example.',
    { kind: 'server', origin: 'https://files.example', via: 'typed' },
  ],
  ['Files you send in this room go to files.example.', { kind: 'default', origin: 'https://files.example' }],
  ['Files in this room go to the group’s own storage.', { kind: 'group', nodes: ['https://node.example'] }],
  ['This group has no storage right now.', { kind: 'withdrawn' }],
  ['Files: you’ve turned uploads off on this device.', { kind: 'off', reason: 'chosen' }],
  ['Files you send reach nobody else in this room.', { kind: 'off', reason: 'cut-off' }],
  [null, { kind: 'yarnel' }],
])('a room says "%s"', (line, destination) => expect(roomFilesLine(destination)).toBe(line));
