import { expect, test } from 'vitest';
import { NOT_SENT } from '../send/offer-parts.ts';
import { memberNoteDue } from './note-due.ts';

const AT = 1_767_225_600;
const [epoch, credentialId, eventIds] = [0, 'cc', ['e1']];
const memberNote = { ...NOT_SENT, epoch, at: AT, sh: 'before', credentialId, eventIds };
const later = (seconds: number, quietSeconds = 60) => ({
  epoch,
  credentialId,
  now: AT + seconds,
  sh: 'now',
  changedAt: AT + seconds - quietSeconds,
});

test.each([
  ['has come into the epoch', { noteDue: { epoch, since: AT }, memberNote }, later(1), 0],
  ['has said nothing in this epoch', { memberNote: { ...memberNote, epoch: 1 } }, later(1), 0],
  ['is vouched for anew', { memberNote: { ...memberNote, credentialId: 'other' } }, later(1), 0],
  ['has said so', { memberNote: { ...memberNote, sh: 'now' } }, later(9999), null],
  ['spoke 3599 seconds ago', { memberNote }, later(3599), 1],
  ['spoke an hour ago', { memberNote }, later(3600), 0],
  ['is being written on', { memberNote }, later(3600, 59), 1],
  [
    'has sent a snapshot since',
    { memberNote, snapshotNote: { ...memberNote, at: AT + 600, sh: 'then' } },
    later(3600),
    600,
  ],
  ['spoke while its clock was years ahead', { memberNote: { ...memberNote, at: AT + 1e8 } }, later(0), 0],
])('a device that %s', (_what, counters, standing, due) => {
  expect(memberNoteDue(counters, standing)).toBe(due);
});
