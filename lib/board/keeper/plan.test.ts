import { expect, test } from 'vitest';
import type { RegistryEntry } from '../record/registry.ts';
import type { KeeperChange } from './change.ts';
import { planKeeperRekey, whyPlanIsStale } from './plan.ts';
import type { KeeperEvidence } from './selection.ts';

/** A key that begins so. */
const key = (text: string) => text.padEnd(64, text);
const prefix = (device: string) => device.slice(0, 16);

const [ann, ben, carl, dora] = ['a', 'b', 'c', 'd'].map(key) as [string, string, string, string];
const [first, second, third, fourth] = ['1', '2', '3', '4'].map(key) as [string, string, string, string];

const entry = (participant: string, device: string, changes: Partial<RegistryEntry> = {}): RegistryEntry => ({
  participant,
  device,
  prefix: prefix(device),
  latestSubKey: key(`${device.slice(0, 8)}0`),
  latestSubKeyEpoch: 4,
  credentialExpiresAt: 2_000_000,
  firstSeen: 1000,
  lastSeen: 1000,
  firstReceived: 1000,
  revoked: false,
  conflicted: false,
  ...changes,
});

const member = (p: string, since: number) => ({ p, since, via: 'link' as const });

const subKeys = ['10', '20', '30', '40'].map(key) as [string, string, string, string];
const clocks = new Map([
  [11, 9],
  [22, 7],
  [33, 5],
  [44, 2],
]);
/** Ann keeps the board. Ben and Carl are on its list, and Dora has come by the link since. */
const evidence: KeeperEvidence = {
  at: 1_900_000,
  selfDevice: first,
  current: {
    e: 4,
    keeper: ann,
    mode: 'link',
    members: [{ p: ann, since: 10, via: 'creator' }, member(ben, 20), member(carl, 30)],
  },
  registry: [
    entry(ann, first, { latestSubKey: subKeys[0] }),
    entry(ben, second, { latestSubKey: subKeys[1] }),
    entry(carl, third, { latestSubKey: subKeys[2] }),
    entry(dora, fourth, { latestSubKey: subKeys[3], firstSeen: 1200 }),
  ],
  docState: clocks,
  seen: clocks,
  clientPrefixes: new Map([
    [11, prefix(first)],
    [22, prefix(second)],
    [33, prefix(third)],
    [44, prefix(fourth)],
  ]),
  earlierCuts: [],
};

const removeBen: KeeperChange = { kind: 'remove', people: [ben] };
const replaceLink: KeeperChange = { kind: 'replace-link' };

function plan(change: KeeperChange, changes: Partial<KeeperEvidence> = {}) {
  const planned = planKeeperRekey({ ...evidence, ...changes }, change);
  if (!planned.ok) throw new Error(planned.reason);
  return planned.value;
}

/** The registry with one entry changed, found by its device. */
const registryWith = (device: string, changes: Partial<RegistryEntry>) =>
  evidence.registry.map((each) => (each.device === device ? { ...each, ...changes } : each));

test('removed members get nothing, and all others go on with their devices', () => {
  expect(plan(removeBen)).toEqual({
    fromEpoch: 4,
    toEpoch: 5,
    members: [{ p: ann, since: 10, via: 'creator' }, member(carl, 30), member(dora, 1200)],
    keep: [first, third, fourth].map(prefix),
    recipients: [subKeys[0], subKeys[2], subKeys[3], ann, carl, dora],
    removed: [ben],
    deferred: [],
    notCarried: [],
    pendingFuture: [],
    dropped: [{ device: second, prefix: prefix(second), why: 'removed' }],
    frozen: { e: 4, entries: [[22, 7]] },
  });
});

test.each<[string, KeeperChange, Partial<KeeperEvidence>]>([
  ['nothing-to-remove', { kind: 'remove', people: [] }, {}],
  ['keeper-removal', { kind: 'remove', people: [ann] }, {}],
  ['not-a-member', { kind: 'remove', people: [key('e')] }, {}],
  ['approve-mode', { kind: 'approval-mode' }, { current: { ...evidence.current, mode: 'approve' } }],
  ['unknown-client', removeBen, { clientPrefixes: new Map() }],
  ['seen-above-state', removeBen, { docState: new Map([...clocks, [33, 4]]) }],
  ['cut-state-mismatch', removeBen, { docState: new Map([...clocks, [22, 8]]) }],
  ['invalid-input', replaceLink, { selfDevice: second }],
])('refuses: %s', (reason, change, changes) => {
  expect(planKeeperRekey({ ...evidence, ...changes }, change)).toEqual({ ok: false, reason });
});

test.each<[string, Partial<KeeperEvidence>]>([
  ['revoked', { registry: registryWith(third, { revoked: true }) }],
  ['lapsed', { registry: registryWith(third, { credentialExpiresAt: 1_900_000 - 604_801 }) }],
  ['pending-work', { pendingWork: [third] }],
  ['conflicted', { registry: registryWith(third, { conflicted: true }) }],
  ['conflicted', { registry: [...evidence.registry, entry(dora, third)] }],
  // two keys that begin alike
  ['conflicted', { registry: [...evidence.registry, entry(carl, `${prefix(third)}${'0'.repeat(48)}`)] }],
  // two devices that sign with one key
  ['conflicted', { registry: [...evidence.registry, entry(ben, key('5'), { latestSubKey: subKeys[2] })] }],
])('a device that is %s stays behind, and its owner does not', (why, changes) => {
  const { members, keep, recipients, dropped, frozen } = plan(replaceLink, changes);
  expect(dropped).toContainEqual({ device: third, prefix: prefix(third), why });
  expect(keep).not.toContain(prefix(third));
  expect(members).toContainEqual(member(carl, 30));
  expect(recipients).toContain(carl);
  expect(recipients).not.toContain(subKeys[2]);
  expect(frozen.entries).toContainEqual([33, 5]);
});

test('four devices of each person go on: the one that plans, and those that were heard of last', () => {
  const more = Array.from({ length: 5 }, (_, index) =>
    entry(ann, key(`e${index}`), { lastSeen: 2000 + index, firstSeen: 0 }),
  );
  const { keep, dropped } = plan(replaceLink, { registry: [...evidence.registry, ...more] });
  expect(keep.filter((each) => each.startsWith('e'))).toEqual(['e2', 'e3', 'e4'].map((text) => prefix(key(text))));
  expect(keep).toContain(prefix(first));
  expect(dropped.map(({ why }) => why)).toEqual(['over-cap', 'over-cap']);
});

test('newcomers take the free places in the order in which they came, and none where the keeper approves them', () => {
  const listed = Array.from({ length: 29 }, (_, index) => member(key(`f${index + 10}`), 5));
  const current = { ...evidence.current, members: [{ p: ann, since: 10, via: 'creator' as const }, ...listed] };
  const came = (person: string, device: string, firstReceived: number) => entry(person, device, { firstReceived });
  const registry = [
    entry(ann, first),
    came(dora, fourth, 70),
    came(carl, third, 60),
    came(ben, second, 70),
    // heard of in an earlier epoch only
    entry(key('e'), key('5'), { latestSubKeyEpoch: 3, firstReceived: 1 }),
  ];
  const { members, notCarried } = plan(replaceLink, { current, registry });
  expect(members).toHaveLength(32);
  expect(members.slice(1, 3)).toEqual([member(ben, 1000), member(carl, 1000)]);
  expect(notCarried).toEqual([dora]);

  const approving = plan(replaceLink, { current: { ...current, mode: 'approve' }, registry });
  expect(approving.members).toHaveLength(30);
  expect(approving.dropped).toContainEqual({ device: second, prefix: prefix(second), why: 'not-listed' });
});

test('the cut names all that a device which stays behind has written, but for what an earlier one did', () => {
  // Ben wrote under two other ids before the last change of key. Carl, who stays, did too, and the owner of 88 is unknown
  const docState = new Map([...clocks, [55, 3], [66, 4], [77, 5], [88, 6]]);
  const clientPrefixes = new Map([
    ...evidence.clientPrefixes,
    [55, prefix(second)],
    [66, prefix(second)],
    [77, prefix(third)],
  ]);
  const earlierCuts = [{ sv: [[66, 4]] as const }];
  const { frozen } = plan(removeBen, { docState, clientPrefixes, earlierCuts });
  expect(frozen.entries).toEqual([
    [22, 7],
    [55, 3],
  ]);
});

test('no more than sixteen people go at once', () => {
  const people = Array.from({ length: 17 }, (_, index) => key(`f${index + 10}`));
  const current = { ...evidence.current, members: [...evidence.current.members, ...people.map((p) => member(p, 5))] };
  const { removed, deferred, members } = plan({ kind: 'remove', people: people.toReversed() }, { current });
  expect([removed, deferred]).toEqual([people.slice(0, 16), people.slice(16)]);
  expect(members.map(({ p }) => p)).toContain(people[16]);
});

test('a cut that is too long for a record shrinks by the member who has most of it', () => {
  /** Evidence that each device wrote under so many ids, beginning at a number of its own. */
  const wroteUnder = (counts: Readonly<Record<string, number>>): Partial<KeeperEvidence> => {
    const ids = Object.entries(counts).flatMap(([device, count], at) =>
      Array.from({ length: count }, (_, index) => [1000 * (at + 1) + index, prefix(device)] as const),
    );
    const all = new Map(ids.map(([client]) => [client, 1]));
    return { docState: all, seen: all, clientPrefixes: new Map(ids) };
  };
  const revoked = registryWith(third, { revoked: true });
  const removeBoth: KeeperChange = { kind: 'remove', people: [ben, dora] };

  expect(plan(removeBoth, wroteUnder({ [second]: 512, [fourth]: 512 })).frozen.entries).toHaveLength(1024);
  // between equals, the lower key waits
  expect(plan(removeBoth, wroteUnder({ [second]: 600, [fourth]: 600 }))).toMatchObject({
    removed: [dora],
    deferred: [ben],
  });
  const deferring = plan(removeBen, { ...wroteUnder({ [second]: 500, [third]: 600 }), registry: revoked });
  expect(deferring).toMatchObject({ removed: [ben], deferredDevices: [third], dropped: [{ device: second }] });
  expect(deferring.keep).toContain(prefix(third));
  const alone = planKeeperRekey({ ...evidence, ...wroteUnder({ [second]: 1025 }) }, removeBen);
  expect(alone).toEqual({ ok: false, reason: 'cut-too-large' });
});

test('a prepared change is made anew once a device of it should no longer go on', () => {
  const prepared = { plan: plan(removeBen), registry: evidence.registry, builtAt: 100, endpointsChanged: false };
  const staleWith = ({ now = 3700, ...changes }: Partial<typeof prepared> & { readonly now?: number }) =>
    whyPlanIsStale({ ...prepared, ...changes }, now);
  expect(staleWith({})).toBeNull();
  expect(staleWith({ now: 3701 })).toBe('intent-aged');
  expect(staleWith({ endpointsChanged: true, now: 3701 })).toBe('relays-changed');
  expect(staleWith({ registry: registryWith(third, { credentialExpiresAt: -601_101 }) })).toBe('carried-lapsed');
  expect(staleWith({ registry: registryWith(third, { revoked: true }) })).toBe('carried-revoked');
  // Ben's went anyway
  expect(staleWith({ registry: registryWith(second, { revoked: true }) })).toBeNull();
});
