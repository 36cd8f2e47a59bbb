import { expect, test, vi } from 'vitest';
import { runAttempt } from '../../flow/attempt.ts';
import { buildKeeperRekey, type KeeperIntent, readIntent } from '../keeper/intent.ts';
import { A, B, createKeeperDevice } from '../keeper/keeper-fixture.ts';
import { noteAnswer, noteSending } from '../relays/deliveries.ts';
import { createMemberDevice } from '../session/session-fixture.ts';
import type { RelayRow } from '../store/sent-rows.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { inspectBoardEndpoints, inspectBoardReach } from './reach.ts';
import { inspectRelayWayOut } from './way-out.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

test.each<[string, Partial<RelayRow>, state: string, isReached: boolean]>([
  ['has answered this hour', { lastAnsweredAt: NOW + 2 * DAY - 59 * MINUTE }, 'answering', true],
  ['answered two hours ago', { lastAnsweredAt: NOW + 2 * DAY - 2 * HOUR }, 'not-answering', true],
  ['has just come', { changedAt: (NOW + 2 * DAY - MINUTE) * 1000 }, 'checking', true],
  ['never answered in two days', { changedAt: NOW * 1000 }, 'not-answering', false],
  ['takes nothing', { reason: 'refused: pay first', lastAnsweredAt: NOW + 2 * DAY }, 'refused', true],
])('members see the state of a relay that %s', async (_what, changes, state, isReached) => {
  const { open, rows, member, clock } = await createMemberDevice();
  const relay = 'wss://relay.example/';
  await clock.pass(2 * DAY * 1000);
  await rows(async (all) => {
    const row = (await all.get('relays', relay)) as RelayRow;
    await all.put('relays', { ...row, ...changes });
  });
  const needs = { session: await open(), person: member.person, clock };
  const view = await inspectBoardEndpoints(needs);
  expect(view).toMatchObject({ reason: 'not-keeper', relays: [{ url: relay, state }] });
  expect((await inspectBoardReach(needs)).unreachableSince === null).toBe(isReached);
});

test.each<[readonly string[], string | null]>([
  [[], null],
  [[A], 'some-refusing'],
  [[A, B], 'all-refusing'],
])('where %j refuse a new key, the board should go elsewhere: %s', async (refusing, why) => {
  const { open, rows, clock } = await createKeeperDevice();
  const { session, needs, run } = await open();
  await run(runAttempt(needs.person, (attempt) => buildKeeperRekey(attempt, needs, { kind: 'replace-link' })));
  await rows(async (all) => {
    const intent = (await readIntent(all, 1)) as KeeperIntent;
    let { sent } = intent;
    for (const relay of [...refusing, ...refusing, ...refusing]) {
      const refusal = { status: 'refused', retryable: false, reason: 'blocked: no' } as const;
      sent = noteAnswer(noteSending(sent, 'rekey', relay), 'rekey', relay, refusal, clock.nowMs());
    }
    await all.put('keeperRekeys', { ...intent, sent });
  });
  expect(await inspectRelayWayOut(session, clock)).toEqual({ why });
});
