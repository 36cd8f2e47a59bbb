/*
 * Checks when a relay is offered: chooseHosting gets a keyring and files that hold nothing, and
 * the tests compare the first state of the hosting it makes. A packaged program must give none,
 * even where the environment names a node program or a preview.
 */
import { expect, test } from 'vitest';
import { chooseHosting, type HostingNeeds } from './choose-hosting.ts';

const choose = async (env: HostingNeeds['env'], packaged = false) => {
  const keys = { available: async () => false, seal: async () => new Uint8Array(), unseal: async () => '' };
  const files = { read: async () => null };
  const make = await chooseHosting({ env, packaged, files, folder: '/nowhere', profile: '/nowhere', keys });
  // Where there is no hosting, the optional call cuts the whole chain short, so undefined here
  // means that no relay is offered.
  return make?.(() => {}).state();
};

test('a relay is offered only on a computer with a node program, unless the environment turns that off', async () => {
  const env = { QUENDLE_DESKTOP_WIRREL_NODE: '/wirrel-node' };
  expect(await choose({})).toBeUndefined();
  expect(await choose(env)).toMatchObject({ available: true, status: 'off' });
  expect(await choose(env, true)).toBeUndefined();
  expect(await choose({ ...env, QUENDLE_DESKTOP_RELAY: 'off' })).toBeUndefined();
});

test.each([
  ['S7', { status: 'cannot-host', reason: 'carrier-grade-nat', wanted: true }],
  [' S7x:double-nat ', { status: 'cannot-host', reason: 'double-nat', wanted: false }],
  ['S13', { status: 'off', startOnOpen: true }],
  ['S9', { error: { code: 'ERR_DAILY_LIMIT', message: 'Preview' }, today: 5_000_000_000 }],
])('a developer can have the pages show the state %s', async (preview, state) => {
  const env = { QUENDLE_DESKTOP_RELAY_PREVIEW: preview, QUENDLE_DESKTOP_RELAY_PREVIEW_CHECK: 'inbound' };
  expect(await choose(env)).toMatchObject({ available: true, preview: { check: 'inbound' }, ...state });
  expect(await choose(env, true)).toBeUndefined();
});

// None of these yields a preview, and as no node program is set either, the choice ends at
// undefined. Plain objects inherit toString, so a bare lookup by name would find something.
test.each(['S7:double-nat:1', 'S7:NAT', 'S99', 'toString', ''])('there is no page state %j', async (preview) => {
  expect(await choose({ QUENDLE_DESKTOP_RELAY_PREVIEW: preview })).toBeUndefined();
});
