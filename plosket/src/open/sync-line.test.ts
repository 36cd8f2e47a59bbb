import { expect, test } from 'vitest';
import type { SendingHold } from '../../../lib/board/send/sending-hold.ts';
import { type SyncFacts, syncLine } from './sync-line.ts';

type Changes = Partial<Omit<SyncFacts, 'standing'>> & Partial<SyncFacts['standing']>;

function factsOf({
  repair,
  epoch,
  undelivered,
  hold,
  hasLateNews,
  needsApproval,
  signerTrouble,
  ...others
}: Changes): SyncFacts {
  return {
    board: 'Tea',
    isOnline: true,
    isHeard: true,
    silence: 'a moment',
    isLate: true,
    isSignerLate: true,
    ...others,
    standing: {
      repair: repair ?? null,
      epoch: epoch ?? null,
      undelivered: undelivered ?? 0,
      isCloseCalledOff: false,
      hold: hold ?? null,
      hasLateNews: hasLateNews ?? false,
      needsApproval: needsApproval ?? false,
      signerTrouble: signerTrouble ?? null,
    },
  };
}

const hold = (why: SendingHold['why'], said?: string): SendingHold => ({ why, reason: why, ...(said && { said }) });
const UNHEARD = { isHeard: false } as const;

test.each<[string, string, Changes]>([
  ['a relay has handed over all it has', 'Up to date', {}],
  ['nothing waits, whatever the sender says', 'Up to date', { hold: hold('clock') }],
  ['a change has just been made', 'Syncing…', { undelivered: 1, isLate: false }],
  ['a relay has not answered yet', '3 changes wait on this device for a relay’s answer.', { undelivered: 3 }],
  ['one relay holds up the others', 'goes on without that relay', { undelivered: 1, hold: hold('silent') }],
  ['the clock is wrong', 'this device’s clock looks wrong', { undelivered: 1, hold: hold('clock') }],
  [
    'relays refuse',
    'refuse changes: “blocked: pay first”',
    { undelivered: 1, hold: hold('refused', 'blocked: pay first') },
  ],
  ['relays keep nothing', 'don’t keep changes. 1 change waits', { undelivered: 1, hold: hold('refused') }],
  ['a change is too large', 'too big to send', { undelivered: 1, hold: hold('too-large') }],
  ['the sender fails', 'Sync is paused. 1 change waits on this device.', { undelivered: 1, hold: hold('other') }],
  ['others write with a later clock', 'dated ahead of this device’s clock', { hasLateNews: true }],
  ['the program has just begun', 'Connecting…', UNHEARD],
  ['no relay answers', 'changes by others don’t arrive', { ...UNHEARD, silence: 'a while' }],
  ['no relay answers, and changes wait', '1 change waits', { ...UNHEARD, silence: 'a while', undelivered: 1 }],
  ['no relay has answered for a day', 'People › Relays', { ...UNHEARD, silence: 'a day', undelivered: 1 }],
  ['there is no network', 'Offline.', { ...UNHEARD, isOnline: false, silence: 'a day' }],
  [
    'the signer has just been asked',
    'Switching to the board’s new key',
    { epoch: 'needs-signer', isSignerLate: false },
  ],
  ['the signer does not answer', 'Approve the request in your signer', { epoch: 'needs-signer' }],
  ['the key changes while a relay refuses', 'Moving to', { epoch: 'switching', undelivered: 1, hold: hold('refused') }],
  ['the device is not approved', 'needs approval', { needsApproval: true, epoch: 'following' }],
  [
    'the signer that has to approve the device is away',
    'sign in again',
    { needsApproval: true, signerTrouble: 'away' },
  ],
  ['the signer that has to approve the device slept', 'then try now', { needsApproval: true, signerTrouble: 'silent' }],
  ['the board is being checked', 'whoever looks after Tea', { repair: 'out-of-step', undelivered: 1 }],
])('when %s, the line says "%s"', (_when, text, changes) => {
  const line = syncLine(factsOf(changes));
  expect(line).toContain(text);
  expect(line === 'Up to date').toBe(text === 'Up to date');
});

test('a relay cannot write a long text into the line, or turn it round', () => {
  const line = syncLine(factsOf({ undelivered: 1, hold: hold('refused', `\u202eblocked\n${'x'.repeat(250)}`) }));
  expect(line).toContain(`“blocked${'x'.repeat(93)}”`);
});
