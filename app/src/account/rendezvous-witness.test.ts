/*
 * Runs the witness against a real coordinator and vault, with a fake extension, a settable clock
 * and a witness server that can be made to fail. `setUp` wires these together and captures the
 * extension as the account would; the tests then change one part, often while a request is under
 * way, and look at which error comes out and whether a child was kept. The vault record is shared
 * between setups, so it is erased before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { fromUtf8, toBase64url, utf8 } from '../../../lib/crypto/bytes.ts';
import { conversationKey, encryptNip44 } from '../../../lib/crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { enrolledPersona } from '../../../lib/mls/custody/custody-fixture.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import {
  createRendezvousVault,
  createRevisionSignal,
  rendezvousRecordStore,
} from '../../../lib/storage/rendezvous-vault.ts';
import type { Signer } from '../../../obrin-login/src/signer.ts';
import { lock } from './account-fixture.ts';
import {
  capturedRendezvousProvisioner,
  captureRendezvousProvisioner,
  type ProvisionRequest,
  type RendezvousProvisioner,
} from './rendezvous-provisioner.ts';
import { createRendezvousWitness, isCurrentRendezvousTarget } from './rendezvous-witness.ts';

/**
 * Has to equal the id that rendezvous-witness.ts builds for its target; otherwise `read` and
 * `damage` would work on another record.
 */
const TARGET_ID = '7175656e646c652e72656e64657a766f75732d7461726765742e7631';
const START = 1_000_000;
const always = () => true;
const persona = publicKeyOf(newSecretKey());
const signerOf = (method: string, pubkey = persona) => ({ method, pubkey }) as Signer;

/** As its witness confirms it, while that answers. */
async function protectedVault() {
  // The random name gives each setup a custody store of its own.
  const { start, witness, enrolment } = await enrolledPersona(`rendezvous-${crypto.randomUUID()}`, persona);
  witness.enrol(enrolment);
  const world = { answers: true };
  // With `answers` off, the witness replies 503 and the coordinator cannot confirm the vault.
  const { coordinator } = start((deliver) => (world.answers ? deliver() : { status: 503, body: new Uint8Array() }));
  const read = async () => {
    const state = await coordinator.transact(
      persona,
      async (turn) => (await turn.readVault(TARGET_ID))?.slice(),
      always,
    );
    // Null stands for two cases: nothing is stored, or the persona is not active.
    return state.state === 'active' && state.value ? fromUtf8(state.value) : null;
  };
  const damage = (text: string) =>
    coordinator.transact(persona, (turn) => turn.putVault(TARGET_ID, utf8(text)), always);
  return { world, coordinator, read, damage };
}

/** As the extension does it: a new key, sealed to the device that asked. */
function reply({ expectedPersona, targetDevice, index, nonce, expiresAt }: ProvisionRequest, inner: object = {}) {
  const secretKey = newSecretKey();
  const rz = publicKeyOf(secretKey);
  // These terms go out in the open and are sealed again with the secret key added. `inner`
  // replaces sealed fields alone, so a test can make the two halves disagree.
  const terms = { v: 1, p: expectedPersona, d: targetDevice, rz, u: 'rendezvous', i: index, n: nonce, e: expiresAt };
  const child = JSON.stringify({ ...terms, k: toBase64url(secretKey), ...inner });
  return JSON.stringify({ ...terms, c: encryptNip44(child, conversationKey(secretKey, targetDevice)) });
}

async function setUp() {
  const storage = createMemoryStore();
  const custody = createRevisionSignal(storage, 'quendle.mls-coordinated-vault.revision');
  const vault = createRendezvousVault(rendezvousRecordStore(lock), createRevisionSignal(storage, 'vault'));
  const { world, coordinator, read, damage } = await protectedVault();
  const extension = { answer: async (request: ProvisionRequest): Promise<unknown> => reply(request) };
  // Looks up `answer` at each call. Tests can thus swap the answer while the function itself stays
  // the same, which the captured provisioner compares by identity.
  const provisionRendezvousV1 = (request: ProvisionRequest) => extension.answer(request);
  const page: { nostr: unknown } = { nostr: { brindlecot: { provisionRendezvousV1 } } };
  const signer = signerOf('nip07');
  captureRendezvousProvisioner(signer, persona, page);
  const provider = capturedRendezvousProvisioner(signer) as RendezvousProvisioner;
  const clock = { now: START };
  const witness = createRendezvousWitness({ coordinator, vault, custody, now: () => clock.now });
  const request = { persona, provider, current: () => true };
  // Expiry counts from START, not from the clock, so moving the clock uses up the allowed time.
  const provision = (index: number, seconds = 600) => witness.provision(request, index, START + seconds);
  return { witness, request, provision, world, read, damage, vault, custody, extension, page, clock };
}

// `rendezvousRecordStore` takes no storage of its own here, so a child left by one test would make
// the next one refuse equal or lower indexes.
beforeEach(() => rendezvousRecordStore(lock).inTurn((record) => record.erase()));

test('only an extension that hands out such keys is captured', () => {
  const page = { nostr: { brindlecot: { provisionRendezvousV1: async () => '' } } };
  const captures = (signer: Signer, key: string, where: object) => {
    captureRendezvousProvisioner(signer, key, where);
    return capturedRendezvousProvisioner(signer) !== null;
  };
  // Each call gets a new signer, because a capture is kept by signer object and would otherwise
  // still be found in the later cases.
  expect(captures(signerOf('nip07'), persona, page)).toBe(true);
  expect(captures(signerOf('bunker'), persona, page)).toBe(false);
  expect(captures(signerOf('nip07'), persona.toUpperCase(), page)).toBe(false);
  expect(captures(signerOf('nip07'), persona, {})).toBe(false);
  expect(captures(signerOf('nip07'), persona, { nostr: { brindlecot: {} } })).toBe(false);
});

test('a key is handed out to this device, kept, and followed only by newer ones', async () => {
  const { witness, request, provision, vault, read } = await setUp();
  const receipt = await provision(7);
  const { device } = await witness.publicDevice(request);
  expect(receipt).toMatchObject({ identity: persona, device, index: 7, expiresAt: START + 600 });
  const child = await vault.active(persona, device);
  expect(child && publicKeyOf(child.secretKey)).toBe(receipt.rendezvousPubkey);
  expect(await read()).toContain(device);

  await expect(provision(7)).rejects.toThrow('Choose an index newer');
  expect((await provision(8)).index).toBe(8);
  // Child 8 is held, so 9 would be new enough: 601 seconds is one too many, and 0 seconds has run
  // out at the start. The other two indexes lie outside 0 to 2 ** 32 - 1.
  for (const [index, seconds] of [
    [9, 601],
    [2 ** 32, 600],
    [-1, 600],
    [9, 0],
  ] as const) {
    await expect(provision(index, seconds)).rejects.toThrow('current bounded');
  }
});

test('whatever changes while the extension works ends the request, and nothing is kept', async () => {
  const changes: readonly [(all: Awaited<ReturnType<typeof setUp>>) => unknown, string][] = [
    [({ page }) => Object.assign(page, { nostr: {} }), 'Skorl changed while provisioning'],
    [({ custody }) => custody.renew(), 'expired or its account changed'],
    [({ clock }) => Object.assign(clock, { now: START + 600 }), 'expired or its account changed'],
  ];
  for (const [change, message] of changes) {
    const all = await setUp();
    const { device } = await all.witness.publicDevice(all.request);
    all.extension.answer = async (request) => {
      // Runs after the request was accepted and before the reply exists, so it is the checks after
      // the answer that have to notice.
      change(all);
      return reply(request);
    };
    await expect(all.provision(1)).rejects.toThrow(message);
    expect(await all.vault.active(persona, device)).toBeNull();
  }
  // Here the extension is replaced before the call, so the provisioner refuses without asking it.
  const { request, page } = await setUp();
  page.nostr = {};
  const asked = { v: 1, expectedPersona: persona, targetDevice: persona, index: 1, nonce: '', expiresAt: 1 } as const;
  await expect(request.provider.provision(asked)).rejects.toThrow('Reconnect before provisioning');
});

test('a reply that answers something else is refused, outside and inside', async () => {
  const { provision, extension } = await setUp();
  const replies: readonly [(request: ProvisionRequest) => unknown, string][] = [
    [() => 'x'.repeat(8193), 'unsupported provision envelope'],
    [() => 'x'.repeat(8192), 'differs from the approved'],
    [() => ({}), 'unsupported provision envelope'],
    [(request) => reply({ ...request, index: 2 }), 'differs from the approved'],
    [(request) => reply({ ...request, nonce: toBase64url(new Uint8Array(16)) }), 'differs from the approved'],
    [(request) => reply(request, { i: 2 }), 'refused (ciphertext)'],
    [(request) => reply(request, { k: toBase64url(newSecretKey()) }), 'refused (rendezvous key)'],
    [(request) => reply(request, { p: request.targetDevice }), 'refused (identity)'],
  ];
  // One setup serves all the cases with index 1. That works only while no refused reply is stored;
  // a kept child 1 would turn the next error into "Choose an index newer".
  for (const [answer, message] of replies) {
    // 8193 bytes fail the provisioner's length limit, while 8192 pass it and fail as an envelope.
    // Changes outside are caught before decryption. Inside, a wrong index is caught by the witness
    // while opening, which the vault reports as "ciphertext"; a wrong key or persona is left to
    // the vault to name.
    extension.answer = async (request) => answer(request);
    await expect(provision(1)).rejects.toThrow(message);
  }
});

test('the device is given out only from a vault that its witness confirms', async () => {
  const { witness, request, world, custody } = await setUp();
  const unconfirmed = 'needs a fresh protected witness check';
  world.answers = false;
  await expect(witness.publicDevice(request)).rejects.toThrow(unconfirmed);

  world.answers = true;
  const device = await witness.publicDevice(request);
  // The second request reads the stored key again instead of making another.
  expect((await witness.publicDevice(request)).device).toBe(device.device);
  expect([persona, device.device].map((key) => isCurrentRendezvousTarget(device, key))).toEqual([true, false]);
  // A copy has the same fields but was never registered, and currency goes by the object.
  expect(isCurrentRendezvousTarget({ ...device }, persona)).toBe(false);
  custody.renew();
  expect(isCurrentRendezvousTarget(device, persona)).toBe(false);
});

// Each change breaks one rule of the stored target: exact fields, a device that belongs to the
// secret key, the same installation, and version 1.
test.each([{ more: 1 }, { device: persona }, { installation: 'another' }, { version: 2 }])(
  'a damaged target ends the persona in this browser: %o',
  async (change) => {
    const { witness, request, read, damage } = await setUp();
    await witness.publicDevice(request);
    await damage(JSON.stringify({ ...JSON.parse((await read()) ?? ''), ...change }));
    await expect(witness.publicDevice(request)).rejects.toThrow('needs a fresh protected witness check');
    // The text could be read before the request, so null shows that refusing the target changed
    // the state of the persona.
    expect(await read()).toBeNull();
  },
);
