import { expect, test } from 'vitest';
import { fromBase64url, toBase64, toBase64url, toHex, utf8 } from '../../../lib/crypto/bytes.ts';
import { ed25519PublicKeyOf } from '../../../lib/crypto/ed25519.ts';
import { newSecretKey } from '../../../lib/crypto/nostr-keys.ts';
import type { EngineConfig, TovrelEngine } from '../../../lib/device-link/engine.ts';
import type { LinkRequest } from '../../../lib/device-link/ports.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createLock } from '../../../lib/mls/custody/custody-fixture.ts';
import * as engine from '../../../lib/mls/engine/coordinator-state.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createNodeKey } from '../../../testing/box.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createWitness, runKeeperCommand } from '../../../testing/witness.ts';
import { createMlsAccount } from './account.ts';
import { createKeysModel } from './keys-model.ts';
import { standing } from './settings-texts.ts';
import { createWindowCustody } from './window-custody.ts';

const DAY = 86_400_000;
const ORIGIN = 'https://quendle.example';
const RELAYS = 'wss://relay.example/';

/** Ann, the witness of her keeper, and as many windows as the test opens. */
function setUp() {
  const clock = createFakeClock();
  const node = createNodeKey(new Uint8Array(32).fill(7));
  const witness = createWitness(node);
  const world = { isThere: true, says: true, questions: [] as string[] };
  const start = async ({ transportSeed }: EngineConfig) => {
    const writer = toHex(ed25519PublicKeyOf(transportSeed));
    return {
      async pairRoute({ routeId, serverCard }) {
        const cardVerifiedAt = BigInt(nowSeconds(clock));
        return { routeId, card: serverCard, pairedRouteSecret: new Uint8Array(32), cardSerial: 1n, cardVerifiedAt };
      },
      async request({ body }: LinkRequest) {
        if (!world.isThere) throw new Error('gone');
        return witness.answer(body, writer);
      },
      async stop() {},
    } as Partial<TovrelEngine> as TovrelEngine;
  };
  const signer = localIdentity(newSecretKey());
  const needs = { storage: createMemoryStore(), lock: createLock(), clock, start, engine: async () => engine };

  function openWindow() {
    const custody = createWindowCustody(needs);
    const life = createLife();
    const sheet = { ...life, redraw() {}, stayOpenFor: <T>(work: Promise<T>) => work };
    const ask = async (_owner: unknown, { title }: { readonly title: string }) => {
      world.questions.push(title);
      return world.says;
    };
    const account = createMlsAccount({ custody, signer, principal: ORIGIN, owner: sheet });
    const now = () => nowSeconds(clock);
    const open = () => custody.open(life, () => void life.close());
    const model = createKeysModel({ sheet, account, principal: ORIGIN, ask, now }, open);
    const settled = () => expect.poll(() => model.isBusy).toBe(false);
    /** Presses a button, and waits until it has done what it does. */
    const press = async (work: (actions: typeof model.actions) => void) => {
      await settled();
      work(model.actions);
      await settled();
    };
    return { model, life, press, settled };
  }

  function code(): string {
    const { card } = node.signCard(nowSeconds(clock), 1);
    const told = { v: 2, yarnel: toHex(node.bytes), secret: '0'.repeat(32), role: 'box', name: 'Home' };
    const whole = { ...told, exp: nowSeconds(clock) + 60, card: toBase64(fromBase64url(card)) };
    return `yarnel:${toBase64url(utf8(JSON.stringify(whole)))}`;
  }
  return { clock, witness, world, openWindow, code };
}

const CONFIRMED = 'The witness confirmed this stored state just now.';

test('Ann prepares this browser, has her keeper enrol it, and gets a device that goes on after thirty days', async () => {
  expectWarning('the device of a preview could not be taken over');
  expectWarning('this could not be done');
  const { clock, witness, world, openWindow, code } = setUp();
  const { model, press } = openWindow();
  const title = () => model.view && standing(model.view)[0];
  await press(({ prepare }) => prepare());
  expect(title()).toBe('Installation prepared locally.');
  await press(({ pair }) => pair('yarnel:none', RELAYS));
  expect(model.status).toContain('could not be confirmed');
  await press(({ pair }) => pair(code(), RELAYS));
  await press(({ genesis }) => genesis());
  await press(({ check }) => check());
  expect(model.status).toContain('The witness refused this subject or writer.');

  const enrolled = model.view?.enrolment;
  if (enrolled?.state !== 'genesis') throw new Error('There is no command.');
  runKeeperCommand(witness, enrolled.command);
  await press(({ check }) => check());
  expect([title(), model.status]).toEqual([CONFIRMED, '']);

  await press(({ checkDevice }) => checkDevice());
  world.says = false;
  await press(({ newDevice }) => newDevice());
  expect(model.status).toContain('Cancelled.');
  world.says = true;
  // no preview was ever used here
  await press(({ migrateDevice }) => migrateDevice());
  expect(model.status).toContain('no replacement was created.');
  await press(({ newDevice }) => newDevice());
  const device = () => (model.view?.vault?.ok ? model.view.vault.value?.device : null);
  const first = device();
  expect(first).toBeTruthy();

  await press(({ review }) => review('a box', 'signLeafBindingV1/1'));
  expect(model.status).toContain('Enter the exact 64-character');
  await press(({ review }) => review('9'.repeat(64), 'signLeafBindingV1/1'));
  const approved = () => (model.view?.vault?.ok ? model.view.vault.value?.approved : null);
  expect(approved()).toMatchObject([{ principal: ORIGIN, homeBox: '9'.repeat(64) }]);

  await clock.pass(25 * DAY);
  await press(({ checkDevice }) => checkDevice());
  expect(world.questions.at(-1)).toBe('Renew device credential');
  expect(device()?.device).toBe(first?.device);
  expect(device()?.credentialExpiresAt).toBeGreaterThan((first?.credentialExpiresAt ?? 0) + 20 * 86_400);
  expect(approved()).toHaveLength(1);
});

test('Ann clears her keys, and begins afresh when the keeper has retired them', async () => {
  expectWarning('the witness could not be reached');
  const { witness, world, openWindow, code } = setUp();
  const { model, press } = openWindow();
  await press(({ prepare }) => prepare());
  await press(({ pair }) => pair(code(), RELAYS));
  await press(({ genesis }) => genesis());
  const enrolled = model.view?.enrolment;
  if (enrolled?.state !== 'genesis') throw new Error('There is no command.');
  runKeeperCommand(witness, enrolled.command);
  await press(({ check }) => check());

  await press(({ clear }) => clear());
  expect(world.questions).toEqual(['Clear this account’s MLS keys?']);
  expect(model.status).toContain('A retirement duty remains.');
  world.isThere = false;
  await press(({ check }) => check());
  expect(model.view?.enrolment.state).toBe('fenced');
  world.isThere = true;
  runKeeperCommand(witness, `yarneld witness retire --subject ${enrolled.subject}`);
  await press(({ check }) => check());
  expect(model.view?.enrolment.state).toBe('empty');
  await press(({ prepare }) => prepare());
  expect(model.view?.enrolment).toMatchObject({ state: 'prepared' });
});

test('a window whose keys were changed by another one closes, and shows nothing of what it was at', async () => {
  const { openWindow } = setUp();
  const [one, other] = [openWindow(), openWindow()];
  await Promise.all([one.settled(), other.settled()]);
  await other.press(({ prepare }) => prepare());
  await expect.poll(() => one.life.current()).toBe(false);
  one.model.actions.genesis();
  await one.settled();
  expect(one.model.view?.enrolment.state).toBe('empty');
});
