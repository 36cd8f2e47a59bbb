import { expect, test } from 'vitest';
import { fromBase64url, toBase64, toBase64url, toHex, utf8 } from '../../../lib/crypto/bytes.ts';
import { ed25519PublicKeyOf } from '../../../lib/crypto/ed25519.ts';
import { conversationKey, encryptNip44 } from '../../../lib/crypto/nip44.ts';
import { newSecretKey } from '../../../lib/crypto/nostr-keys.ts';
import type { EngineConfig, TovrelEngine } from '../../../lib/device-link/engine.ts';
import type { LinkRequest } from '../../../lib/device-link/ports.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createLock } from '../../../lib/mls/custody/custody-fixture.ts';
import * as engine from '../../../lib/mls/engine/coordinator-state.ts';
import { recordRevocationObservations } from '../../../lib/mls/revocation/observations.ts';
import type { RevocationRecordView } from '../../../lib/mls/revocation/request-attempts.ts';
import { id, kay, lostDevice, memberWith } from '../../../lib/mls/revocation/revocation-fixture.ts';
import type { RequestPublication } from '../../../lib/mls/revocation/send-request.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createNodeKey } from '../../../testing/box.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createWitness, runKeeperCommand } from '../../../testing/witness.ts';
import { createMlsAccount } from './account.ts';
import { createKeysModel } from './keys-model.ts';
import { requestStatus, whyNoRequests } from './lost-devices/lost-devices-texts.ts';
import type { RequestWay } from './lost-devices/request-way.ts';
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
  const world = { isThere: true, says: true, hasInbox: true, questions: [] as string[], message: '' };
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
  const secretKey = newSecretKey();
  const signer = localIdentity(secretKey);
  const published: RequestPublication[] = [];
  const requestWay: RequestWay = {
    isPossible: true,
    open: () => ({
      signer: {
        pubkey: signer.pubkey,
        encrypt: async (reader, text) => encryptNip44(text, conversationKey(secretKey, reader)),
        signEvent: (event) => signer.signEvent(event),
      },
      random: () => 0,
      relaysOf: async () => (world.hasInbox ? [RELAYS] : []),
      publish: async (publication) => void published.push(publication),
    }),
  };
  const needs = { storage: createMemoryStore(), lock: createLock(), clock, start, engine: async () => engine };

  function openWindow() {
    const custody = createWindowCustody(needs);
    const life = createLife();
    const sheet = { ...life, redraw() {}, stayOpenFor: <T>(work: Promise<T>) => work };
    const ask = async (_owner: unknown, { title, message }: { readonly title: string; readonly message: string }) => {
      world.questions.push(title);
      world.message = message;
      return world.says;
    };
    const now = () => nowSeconds(clock);
    const { lock } = needs;
    const account = createMlsAccount({ custody, signer, principal: ORIGIN, owner: sheet, requestWay, lock, now });
    const open = () => custody.open(life, () => void life.close());
    const model = createKeysModel({ sheet, account, principal: ORIGIN, ask, now }, open);
    const settled = () => expect.poll(() => model.isBusy).toBe(false);
    /** Presses a button, and waits until it has done what it does. */
    const press = async (work: (actions: typeof model.actions) => void) => {
      await settled();
      work(model.actions);
      await settled();
    };
    /** The keeper of the witness has enrolled this browser. */
    async function enrol(): Promise<string> {
      await press(({ prepare }) => prepare());
      await press(({ pair }) => pair(code(), RELAYS));
      await press(({ genesis }) => genesis());
      const enrolled = model.view?.enrolment;
      if (enrolled?.state !== 'genesis') throw new Error('There is no command.');
      runKeeperCommand(witness, enrolled.command);
      await press(({ check }) => check());
      return enrolled.subject;
    }
    return { model, life, press, settled, enrol, custody };
  }

  function code(): string {
    const { card } = node.signCard(nowSeconds(clock), 1);
    const told = { v: 2, yarnel: toHex(node.bytes), secret: '0'.repeat(32), role: 'box', name: 'Home' };
    const whole = { ...told, exp: nowSeconds(clock) + 60, card: toBase64(fromBase64url(card)) };
    return `yarnel:${toBase64url(utf8(JSON.stringify(whole)))}`;
  }
  return { clock, witness, world, openWindow, code, persona: signer.pubkey, published };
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

test('a credential that a wrong clock has made for later is renewed, and what ends all groups says so before', async () => {
  const { clock, witness, world, openWindow, code } = setUp();
  const { model, press } = openWindow();
  await press(({ prepare }) => prepare());
  await press(({ pair }) => pair(code(), RELAYS));
  await press(({ genesis }) => genesis());
  const enrolled = model.view?.enrolment;
  if (enrolled?.state !== 'genesis') throw new Error('There is no command.');
  runKeeperCommand(witness, enrolled.command);
  clock.setBack(-60 * DAY);
  await press(({ newDevice }) => newDevice());
  clock.setBack(60 * DAY);
  const overview = () => (model.view?.vault?.ok ? model.view.vault.value : null);
  const before = overview()?.device;
  await press(({ checkDevice }) => checkDevice());
  expect(world.questions.at(-1)).toBe('Renew device credential');
  expect(overview()).toMatchObject({ isValidNow: true, device: { device: before?.device } });
  const asked = world.questions.length;
  await press(({ checkDevice }) => checkDevice());
  expect(world.questions).toHaveLength(asked);

  world.says = false;
  for (const end of ['replaceDevice', 'revokeDevice', 'clear'] as const) {
    await press((actions) => actions[end]());
    expect(world.message, end).toContain('This device then leaves all private groups.');
  }
});

test('Ann clears her keys, and begins afresh when the keeper has retired them', async () => {
  expectWarning('the witness could not be reached');
  const { witness, world, openWindow } = setUp();
  const { model, press, enrol } = openWindow();
  const subject = await enrol();

  await press(({ clear }) => clear());
  expect(world.questions).toEqual(['Clear this account’s MLS keys?']);
  expect(model.status).toContain('A retirement duty remains.');
  world.isThere = false;
  await press(({ check }) => check());
  expect(model.view?.enrolment.state).toBe('fenced');
  world.isThere = true;
  runKeeperCommand(witness, `yarneld witness retire --subject ${subject}`);
  await press(({ check }) => check());
  expect(model.view?.enrolment.state).toBe('empty');
  await press(({ prepare }) => prepare());
  expect(model.view?.enrolment).toMatchObject({ state: 'prepared' });
});

test('Ann asks the keeper of a group to take out a device that she has lost, and sees when that did not go out', async () => {
  expectWarning('may not have gone out');
  const { clock, world, openWindow, persona, published } = setUp();
  const { model, press, enrol, custody } = openWindow();
  await enrol();
  await press(({ checkLostDevices }) => checkLostDevices());
  expect(whyNoRequests(model.view?.revocations)).toContain('No retained device requests');
  const seen = { sender: persona, keeper: kay, session: id(41), members: [memberWith({ identity: persona })] };
  await custody.coordinator.transact(
    persona,
    (turn) => recordRevocationObservations(turn, seen, nowSeconds(clock)),
    () => true,
  );

  const shown = (): RevocationRecordView => {
    const retained = model.view?.revocations;
    if (retained?.state === 'active' && retained.value[0]) return retained.value[0];
    throw new Error('No lost device is shown.');
  };
  const send = () => press(({ sendRevocation }) => sendRevocation(shown()));
  await press(({ checkLostDevices }) => checkLostDevices());
  expect([shown().device, requestStatus(shown())]).toEqual([
    lostDevice,
    expect.stringContaining('No current confirmed'),
  ]);
  const before = shown();
  world.hasInbox = false;
  await send();
  expect(model.view?.revocationError).toContain('The keeper has no DM relay list.');
  expect(requestStatus(shown())).toContain('It will not be resent automatically.');
  world.hasInbox = true;
  await send();
  expect(requestStatus(shown())).toContain('Request sent to a keeper relay.');
  expect(published).toMatchObject([{ relays: [RELAYS], event: { tags: [['p', kay]] } }]);

  // another window had shown the first state
  await press(({ sendRevocation }) => sendRevocation(before));
  expect(published).toHaveLength(1);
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
