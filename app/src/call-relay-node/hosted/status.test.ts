/*
 * Checks how the host state of a relay becomes a status code, a settings view, a usage line and a
 * list of details. Cases spread their changes over one switched-off state, so each shows only the
 * fields that matter to it. The table asks for the code alone; the view tests go through a helper
 * that fills in quiet defaults for the other needs.
 */
import { expect, test } from 'vitest';
import type { RelayHostState } from '../../../../lib/desktop-bridge.ts';
import { checkTimeWords } from '../check-words.ts';
import { type HostStatusNeeds, hostDetails, hostStatusCode, hostStatusView, hostUsageLine } from './status.ts';
import { formatRelayBytes } from './words.ts';

const OFF: RelayHostState = {
  available: true,
  blocked: false,
  wanted: false,
  startOnOpen: false,
  today: 0,
  dailyLimit: 5_000_000_000,
  status: 'off',
};
/**
 * Months count from 0, so this is 6 March 2026, 13:40 in local time. The day and time words
 * expected below rest on it.
 */
const NOW = new Date(2026, 2, 6, 13, 40).getTime();
const failed = (code: string) => ({ status: 'failed', error: { code, message: '' } }) as const;
const running = (changes: Partial<RelayHostState> = {}) => ({ ...OFF, status: 'running', ...changes }) as const;

// Several rows pin the order of the checks: a wanted relay that is off gives S11 even with a
// paired node, and a running one without Nostr relays gives S14 even with 3 allocations.
test.each<[code: string, Partial<RelayHostState>, handPaired?: boolean]>([
  ['S1', {}],
  ['S12', { wanted: true, blocked: true }],
  ['S11', { wanted: true }, true],
  ['S10a', { startOnOpen: true }, true],
  ['S13', { startOnOpen: true }],
  ['S10a', failed('ERR_HAND_PAIRED'), true],
  ['S1', failed('ERR_HAND_PAIRED')],
  ['S14', { status: 'running', control: { relays: 0 }, counts: { allocations: 3 } }],
  ['S5', { status: 'running', control: { relays: 1 }, counts: { allocations: 3 } }],
  ['S4', { status: 'running' }],
  ['S7x', { status: 'cannot-host', reason: 'vpn' }],
  ['S8g', failed('ERR_NO_KEYCHAIN')],
  ['S8g', failed('ERR_NO_NETWORK')],
  ['S11', { ...failed('ERR_NO_NETWORK'), wanted: true }],
])('%s: %j', (code, changes, handPaired = false) => {
  expect(hostStatusCode({ ...OFF, ...changes }, handPaired)).toBe(code);
});

const viewOf = (state: RelayHostState, more: Partial<HostStatusNeeds> = {}) =>
  hostStatusView({
    state,
    handPaired: false,
    check: null,
    canCheck: false,
    serverSaved: false,
    source: null,
    now: NOW,
    ...more,
  });

test('a relay that cannot run says why, and what can be done', () => {
  const cannot = { ...OFF, status: 'cannot-host', wanted: true } as const;
  expect(viewOf({ ...cannot, reason: 'double-nat' }).lines).toEqual([
    'There’s a second router between you and the internet. Automatic setup can’t open it.',
    'It tries again when this computer joins another network.',
  ]);
  // Plain objects inherit a member with this name, so a lookup without an own-key check would find
  // a function instead of falling back to the general sentence.
  expect(viewOf({ ...cannot, reason: 'constructor' }).lines[0]).toBe('This network can’t host a call relay.');
  // The switch for starting on open shows although it is off here, because a state that can be
  // stopped shows it.
  expect(viewOf({ ...OFF, ...failed('ERR_DAILY_LIMIT'), wanted: true })).toMatchObject({
    lines: ['Today’s limit of 5 GB is used up.', 'It starts again after midnight.'],
    control: 'stop',
    startOnOpen: { isShown: true },
  });
});

test('a damaged program is installed again from the host that is known, if there is one', () => {
  const next = (source: string | null) => viewOf({ ...OFF, ...failed('ERR_HELPER') }, { source }).lines[1];
  expect(next(null)).toBe('Reinstall Quendle, then try again.');
  expect(next('chat.example.org')).toBe('Reinstall Quendle from chat.example.org, then try again.');
});

test('the person can have the relay checked from another device while others can use it', () => {
  expect(viewOf(running(), { canCheck: true }).checkLabel).toBe('Check from another device…');
  // With no Nostr relay reached the code is S14, which withholds the check even though a device
  // could do it.
  expect(viewOf(running({ control: { relays: 0 } }), { canCheck: true }).checkLabel).toBeNull();
  expect(viewOf(running()).lines[0]).toContain('open a room you made');
  const check = { kind: 'inbound', stage: 'inbound', who: 'Mira', at: NOW } as const;
  const view = viewOf(running(), { check });
  expect(view.lines).toEqual(['Opened on your router, but people still can’t reach it (checked from Mira at 13:40)']);
  expect(view.details).toContainEqual(['Last check', 'from Mira at 13:40, stopped at the inbound step']);
});

test('use is told in round numbers, with the day on which it was', () => {
  // 999,600,000 rounds to 1000 megabytes and so moves on to gigabytes, where one decimal place
  // gives 1.
  expect([0, Number.NaN, 999_999, 1_000_000, 999_600_000, 1_250_000_000].map(formatRelayBytes)).toEqual([
    '0 MB',
    '0 MB',
    'under 1 MB',
    '1 MB',
    '1 GB',
    '1.3 GB',
  ]);
  const monday = new Date(2026, 2, 2, 9, 5).getTime();
  expect(checkTimeWords(monday, NOW)).toBe('on 2 March at 09:05');
  expect(checkTimeWords(NOW - 24 * 60 * 60 * 1000, NOW)).toBe('yesterday at 13:40');
  // The relay's time is in seconds, so the milliseconds are divided here and multiplied back in
  // hostUsageLine.
  const counts = { allocations: 0, lastAllocation: monday / 1000 };
  expect(hostUsageLine(running({ counts }), NOW)).toBe('Last used on 2 March at 09:05 · Relayed today: 0 MB of 5 GB');
});

test('the details name the router’s openings, and what became of them', () => {
  const mapping = { method: 'upnp', allocationPorts: 16, requested: 16, permanent: false, restored: 1 };
  // The slice leaves out the daily limit, which comes after the facts about the mapping.
  expect(hostDetails(running({ mapping }), null, NOW).slice(0, 3)).toEqual([
    ['Router', 'opened automatically using UPnP'],
    ['Openings on your router', '16 of 16'],
    ['', 'Your router dropped 1 opening; the relay put it back.'],
  ]);
});
