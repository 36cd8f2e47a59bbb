/*
 * Pins the order in which relays win, and the exact words that the settings show for it. Each case
 * lays a few changes over one state in which nothing is set up, so it names just what matters to
 * it. The table covers the headline and the server's row, and the second test covers the other
 * rows, the failure text and the parsing of hosts.
 */
import { expect, test } from 'vitest';
import { type CallRelaySettingsState, describeCallRelayRoute, hostOf } from './route-summary.ts';

/**
 * Changes are spread over this one level deep, so a case that touches `server` or `publicRelays`
 * must give the whole object.
 */
const NOTHING: CallRelaySettingsState = {
  paired: { state: 'none' },
  server: { state: 'none' },
  publicRelays: { enabled: false, chosen: false },
  hideIp: false,
  defaultRelay: false,
  programStun: ['stun:stun.cloudflare.com:3478'],
};
const server = { state: 'saved', host: 'relay.example' } as const;
const paired = { state: 'paired', failed: 'at 13:40' } as const;
const publicRelays = { enabled: true, chosen: true };

// Read together, the cases give the order: saved server, paired node, this computer's relay,
// chosen public relay, default relay. An unreadable server ends in "Direct only" although a public
// and a default relay are at hand, because it still counts as the person's own.
test.each<[Partial<CallRelaySettingsState>, head: string, row: string]>([
  [{}, 'Direct only', 'Not set up'],
  [{ defaultRelay: true }, 'Direct, with automatic relay fallback', 'Not set up'],
  [{ defaultRelay: true, publicRelays }, 'Direct, or through a public relay', 'Not set up'],
  [{ server, publicRelays }, 'Direct, or through your relay server', 'Set up · relay.example'],
  [
    { server: { state: 'unreadable' }, publicRelays, defaultRelay: true },
    'Direct only',
    'Can’t be read · save it again',
  ],
  [{ builtIn: true, publicRelays }, 'Direct, or through this computer’s relay', 'Not set up'],
  [{ paired, builtIn: true, publicRelays }, 'Direct, or through your Wirrel node', 'Not set up'],
  [{ paired, server }, 'Direct, or through your relay server', 'Set up · relay.example'],
  [{ server, hideIp: true }, 'Always through your relay server', 'Set up · relay.example'],
  [{ hideIp: true, publicRelays: { enabled: true, chosen: false } }, 'No relay for calls', 'Not set up'],
])('%j', (changes, head, row) => {
  const route = describeCallRelayRoute({ ...NOTHING, ...changes });
  expect([route.head, route.rows.server]).toEqual([head, row]);
});

test('the rows say what is chosen, and what of it does not count', () => {
  const rows = (changes: Partial<CallRelaySettingsState>) => describeCallRelayRoute({ ...NOTHING, ...changes }).rows;
  expect(rows({}).publicRelays).toBe('Off');
  expect(rows({ publicRelays }).publicRelays).toBe('On · one chosen');
  expect(rows({ publicRelays, server }).publicRelays).toBe('On · not used: you have your own relay');
  expect([rows({}).paired, rows({ paired }).paired, rows({ paired, server }).paired]).toEqual([
    'Not paired',
    'Paired · no answer at 13:40',
    'Paired · your relay server comes first',
  ]);
  const own = { stun: 'stun:[::1]:3478' };
  // The person's own server goes before the program's list, and an IPv6 address loses its brackets
  // and port: "stun:[::1]:3478" gives "::1". The empty change falls back to the list in `NOTHING`.
  const started = [{}, own, { programStun: ['stun:127.0.0.1:4869'] }, { programStun: [] }];
  expect(started.map((changes) => rows(changes).advanced)).toEqual([
    'STUN server: Cloudflare',
    'STUN server: ::1',
    'STUN server: 127.0.0.1',
    'STUN server: none',
  ]);
  expect(describeCallRelayRoute({ ...NOTHING, hideIp: true }).rootSub).toBe('Hide my IP is on · no relay');
  // Starts from a paired node that did not answer, so there is a text unless another relay wins.
  const failure = (changes: object) => describeCallRelayRoute({ ...NOTHING, paired, ...changes }).failure;
  expect(failure({})).toContain('didn’t answer at 13:40, so that call had no relay.');
  expect(failure({ hideIp: true })).toContain('so that call couldn’t start.');
  // The saved server wins over the node, so the node's failure is left out.
  expect(failure({ server })).toBeNull();
  // Without a port the host ends at the question mark, and the query stays out of it.
  expect(hostOf('turns:relay.example?transport=tcp')).toBe('relay.example');
});
