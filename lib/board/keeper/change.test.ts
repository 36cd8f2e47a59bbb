import { expect, test } from 'vitest';
import type { BoardCounters } from '../store/board-rows.ts';
import { type KeeperChange, type PlannedChange, planMatchesChange } from './change.ts';
import { checkKeeperRekeyHold, isUnsentKeeperRekeyIntent } from './hold.ts';
import { type BeatenChange, remainingKeeperChange } from './remaining-change.ts';

const key = (text: string) => text.repeat(64);
const [a, b, c, e] = ['a', 'b', 'c', 'e'].map(key) as [string, string, string, string];

const removal: PlannedChange = { removed: [b], deferred: [a] };
const replacement: PlannedChange = { removed: [], deferred: [] };

test.each<[boolean, PlannedChange, KeeperChange]>([
  [true, removal, { kind: 'remove', people: [b, a] }],
  [false, removal, { kind: 'remove', people: [b] }],
  [false, removal, { kind: 'remove', people: [a, b], approve: true }],
  [true, { ...removal, change: 'approval-mode' }, { kind: 'remove', people: [a, b], approve: true }],
  [true, replacement, { kind: 'replace-link' }],
  [false, replacement, { kind: 'replace-link', security: true }],
  [false, replacement, { kind: 'approval-mode' }],
])('%s: %j carries out %j', (matches, plan, change) => expect(planMatchesChange(plan, change)).toBe(matches));

test('one change of key at a time', () => {
  const change: KeeperChange = { kind: 'remove', people: [a, b] };
  const other: KeeperChange = { kind: 'replace-link' };
  const intent = { epoch: 5, intentId: 'one', plan: removal };
  const held = (keeperRekeyHold: BoardCounters['keeperRekeyHold'] = null) => ({ currentEpoch: 4, keeperRekeyHold });
  expect(checkKeeperRekeyHold(undefined, held(), change)).toBeNull();
  expect(checkKeeperRekeyHold(undefined, held({ epoch: 5, intentId: null, change }), change)).toBeNull();
  expect(checkKeeperRekeyHold(intent, held({ epoch: 5, intentId: 'one' }), change)).toBe(intent);

  const refusal = 'Keeper rekey refused (rekey-in-flight)';
  const refused = (...args: Parameters<typeof checkKeeperRekeyHold>) => expect(() => checkKeeperRekeyHold(...args));
  refused(undefined, held({ epoch: 5, intentId: null, change }), other).toThrow(refusal);
  refused(undefined, held({ epoch: 5, intentId: null }), change).toThrow(`${refusal}: removal pending`);
  refused(intent, held({ epoch: 5, intentId: 'one' }), other).toThrow(refusal);
  refused(intent, held({ epoch: 5, intentId: 'two' }), change).toThrow(`${refusal}: a different rekey is held`);
  refused(intent, held(), change).toThrow(`${refusal}: a different rekey is held`);
});

test('a change can be taken back until a relay may have its key', () => {
  const nowhere = { possiblyPublishedTo: [], returnedBy: [], refusedBy: [] };
  const isUnsent = (phase: string, rekey = nowhere) => isUnsentKeeperRekeyIntent({ phase, publication: { rekey } });
  expect(isUnsentKeeperRekeyIntent({ phase: 'built' })).toBe(true);
  expect(isUnsent('publishing')).toBe(true);
  expect(isUnsent('publishing', { ...nowhere, possiblyPublishedTo: ['wss://a.example/'] as never })).toBe(false);
  expect(isUnsent('lost')).toBe(false);
});

const member = (p: string) => ({ p, since: 1, via: 'link' as const });

/** Another computer of the keeper replaced the link, or did something else, while this one removed three people. */
const remaining = (changes: Partial<BeatenChange> = {}, invite = 'new') =>
  remainingKeeperChange({
    plans: [{ removed: [b, c, e], deferred: [] }],
    previous: { invite: 'old', members: [a, b, c].map(member) },
    winner: { mode: 'link', members: [a, c].map(member), keep: ['1'.repeat(16), '5'.repeat(16)], invite },
    registry: [
      { participant: b, device: key('2') },
      { participant: e, device: key('5') },
    ],
    ...changes,
  });

test('a change that another key has not made is still made', () => {
  expect(remaining()).toEqual({ kind: 'remove', people: [c, e] });
  // Ben could come back
  expect(remaining({}, 'old')).toEqual({ kind: 'remove', people: [b, c, e] });
  expect(remaining({ plans: [{ removed: [b], deferred: [] }] })).toBeNull();
  expect(remaining({ plans: [{ removed: [b], deferred: [], change: 'approval-mode' }] })).toEqual({
    kind: 'approval-mode',
  });
  expect(remaining({ plans: [replacement] })).toBeNull();
  expect(remaining({ plans: [replacement] }, 'old')).toEqual({ kind: 'replace-link' });
  // a link for asking stays, and does not let the removed member back in
  const winner = { mode: 'approve' as const, members: [member(a)], keep: [], invite: 'old' };
  expect(remaining({ winner })).toBeNull();
});

test('a removal by a computer that has broken since is made again, but for newcomers', () => {
  expect(remaining({ plans: [], removedElsewhere: [b, c, e] })).toEqual({ kind: 'remove', people: [c] });
});
