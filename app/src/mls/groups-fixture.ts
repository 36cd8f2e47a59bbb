/*
 * Builds an in-memory world for tests of private groups: a fake clock, one home server, and people
 * with their own keys, signer and storage. newPerson takes a person through enrolment in a fixed
 * order and returns them with a running program. A program's requests go through the engine made
 * by startWith, which picks the groups' store or the witness by path and counts each way there and
 * back, so that a test can end the program at an exact point. startProgram may be called again for
 * the same person and finds the same storage, which plays a restart.
 */
import { randomBytes, toBase64url, toHex } from '../../../lib/crypto/bytes.ts';
import { ed25519PublicKeyOf } from '../../../lib/crypto/ed25519.ts';
import { newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { EngineConfig, TovrelEngine } from '../../../lib/device-link/engine.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createLock } from '../../../lib/mls/custody/custody-fixture.ts';
import * as engine from '../../../lib/mls/engine/engine.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createRendezvousVault, createRevisionSignal } from '../../../lib/storage/rendezvous-vault.ts';
import { createSealedRecordStore } from '../../../lib/storage/sealed-record-store.ts';
import type { Signer } from '../../../obrin-login/src/signer.ts';
import { createNodeKey } from '../../../testing/box.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMlsBox } from '../../../testing/mls-box.ts';
import { createMlsStore } from '../../../testing/mls-store.ts';
import { handOutRendezvousKey } from '../../../testing/rendezvous.ts';
import { createWitness, runKeeperCommand } from '../../../testing/witness.ts';
import { provisionRendezvousChild } from '../account/rendezvous-child.ts';
import { captureRendezvousProvisioner, type ProvisionRequest } from '../account/rendezvous-provisioner.ts';
import type { RoomConsent } from './ceremonies/ceremony.ts';
import { createMlsDevelopmentController, type MlsDevelopmentController } from './controller.ts';
import { createLockIfFree } from './link/link-fixture.ts';
import { createWindowCustody } from './window-custody.ts';
import { createWindowGroups } from './window-groups.ts';

/**
 * Used both as the principal of the dialog's controller and for the context in which the device is
 * enrolled, so the two agree.
 */
export const ORIGIN = 'https://quendle.example';
export const RELAYS = ['wss://relay.example/'];

/** A program is gone, and nothing of what it was at goes on. */
export class ProgramEnded extends Error {}

/** A program that may end on the way to a home server, or on the way back. */
function createMortality() {
  // The ways that are still left. Infinity minus one stays Infinity, so a program goes on until
  // endAfter sets a number.
  let left = Number.POSITIVE_INFINITY;
  let end = () => {};
  const ended = new Promise<never>((_, reject) => {
    end = () => reject(new ProgramEnded());
  });
  // Marks the rejection as handled, so a program that ends while nobody waits for `ended` raises
  // no unhandled rejection. Whoever does wait still gets ProgramEnded.
  ended.catch(() => {});
  return {
    ended,
    isOver: () => left <= 0,
    // The way that brings the count to zero is the one that never finishes. With one request at a
    // time, endAfter(1) stops the next request before the server sees it, and endAfter(2) lets the
    // server act but loses the answer.
    endAfter(ways: number) {
      left = ways;
    },
    /** Never comes back when it was the last one. */
    async goOneWay(): Promise<void> {
      left -= 1;
      if (left > 0) return;
      // Rejects first and then hangs: code behind this request never continues, while whoever
      // races against `ended` learns of the end.
      end();
      await new Promise(() => {});
    },
  };
}

/** One home server, which is everybody's witness as well, and people with one browser each. */
export function createGroupsWorld() {
  const clock = createFakeClock();
  const now = () => nowSeconds(clock);
  const node = createNodeKey(randomBytes(32));
  const witness = createWitness(node);
  const box = createMlsBox(node);
  const store = createMlsStore(box, now);
  /** The witness acts, but nobody hears of it. */
  const line = { isLost: false };

  // Makes the function that starts an engine for one program. The engine has just the methods
  // below and the cast hides the rest, so code that needs another method needs it added here.
  const startWith =
    (goOneWay: () => Promise<void>) =>
    async ({ transportSeed }: EngineConfig) => {
      // The witness tells writers apart by the public key of the transport seed, so two engines
      // started with the same seed are the same writer to it.
      const writer = toHex(ed25519PublicKeyOf(transportSeed));
      return {
        async pairRoute({ routeId, serverCard }) {
          const cardVerifiedAt = BigInt(now());
          return { routeId, card: serverCard, pairedRouteSecret: new Uint8Array(32), cardSerial: 1n, cardVerifiedAt };
        },
        async request(request) {
          await goOneWay();
          const isForGroups = request.path.startsWith('/qmls/v1/');
          const answer = isForGroups ? await store.answer(request) : witness.answer(request.body, writer);
          await goOneWay();
          // Comes after the answer was worked out, so the change stands although the caller sees a
          // failure. Other paths still get their answers while the line is lost.
          if (line.isLost && request.path.endsWith('/advance')) throw new Error('The answer is lost.');
          return answer;
        },
        removeRoute() {},
        async stop() {},
      } as Partial<TovrelEngine> as TovrelEngine;
    };

  // The code's `exp` is 60 seconds after the fake clock's present time, so make a new one right
  // before pairing instead of keeping one while the clock moves on.
  function pairingCode(): string {
    const { card } = node.signCard(now(), 1);
    const told = { v: 2, yarnel: toHex(node.bytes), secret: '0'.repeat(32), role: 'box', name: 'Home' };
    // The signed card comes as base64url but travels in the code as plain base64, hence the
    // recoding.
    const whole = { ...told, exp: now() + 60, card: Buffer.from(card, 'base64url').toString('base64') };
    return `yarnel:${toBase64url(new TextEncoder().encode(JSON.stringify(whole)))}`;
  }

  /** Somebody whose keys are protected here, and whose signer hands out keys for private groups. */
  async function newPerson({ hasChild = true, hasExtension = false } = {}) {
    // Two separate keys: this one is the person's identity, and the next belongs to the bunker
    // connection, whose public half is the device that rendezvous keys are handed out to.
    const personKey = newSecretKey();
    const clientSecretKey = newSecretKey();
    const bunker = {
      ...localIdentity(personKey),
      method: 'bunker',
      connection: { bunkerUri: '', clientSecretKey },
      nip46: {
        // Gets the nonce as bytes and encodes it, whereas the extension's function below passes
        // its nonce on unchanged. Both end in the same hand-out.
        provisionRendezvous: async (index: number, nonce: Uint8Array, expiry: number) => {
          const device = publicKeyOf(clientSecretKey);
          return handOutRendezvousKey({ personKey, device, index, nonce: toBase64url(nonce), expiry });
        },
      },
    } as Partial<Signer> as Signer;
    const provisionRendezvousV1 = async ({ targetDevice: device, index, nonce, expiresAt: expiry }: ProvisionRequest) =>
      handOutRendezvousKey({ personKey, device, index, nonce, expiry });
    const extension = { ...localIdentity(personKey), method: 'nip07' } as Partial<Signer> as Signer;
    const signer = hasExtension ? extension : bunker;
    captureRendezvousProvisioner(signer, signer.pubkey, { nostr: { brindlecot: { provisionRendezvousV1 } } });
    const persona = signer.pubkey;
    const always = () => true;

    // Made once per person and outside startProgram, so that a later program finds what an earlier
    // one wrote, even one that was cut off midway.
    const storage = createMemoryStore();
    const world = { says: 'approve' as 'approve' | 'deny', asked: [] as string[] };
    // Gives a handler and not an answer, so `says` is read when the question comes. A test can
    // switch it to 'deny' at any time and see in `asked` which questions came, in order.
    const answer = (what: string) => async () => {
      world.asked.push(what);
      return world.says;
    };
    const consent: RoomConsent = {
      ask: ({ method }) => answer(method)(),
      askInvitation: answer('invitation'),
      askInviter: answer('inviter'),
      askRegistration: answer('registration'),
    };

    /** Finds what the one before has stored. */
    async function startProgram() {
      const { ended, isOver, endAfter, goOneWay } = createMortality();
      const start = startWith(goOneWay);
      // The clock is shared by everybody, so timers of an ended program still fire, but then do
      // nothing.
      const own = { ...clock, later: (run: () => void, wait: number) => clock.later(() => isOver() || run(), wait) };
      // Made anew for each program. Custody, the child store and the groups of one program share
      // the same `lock`.
      const [lock, lockIfFree] = [createLock(), createLockIfFree()];
      const custody = createWindowCustody({ storage, lock, clock: own, start, engine: async () => engine });
      const life = createLife();
      await custody.open(life, () => {});
      const child = createSealedRecordStore({ name: `child-${persona}`, purpose: 'child', mostBytes: 4096, lock });
      const groups = {
        ...createWindowGroups({ custody, storage, lock, lockIfFree, clock: own, start, engine: async () => engine }),
        children: createRendezvousVault(child, createRevisionSignal(storage, 'child')),
      };
      /** As the dialog does it, each time that it is opened. */
      const openDialog = (owner = createLife()): MlsDevelopmentController => {
        const { run } = createMlsDevelopmentController({
          groups,
          signer,
          principal: ORIGIN,
          owner,
          consentFor: () => consent,
        });
        // Work that waits for a request which never comes back would hang the test, so it races
        // against the end of the program and fails with ProgramEnded instead.
        return { run: (work) => Promise.race([ended, run(work)]) };
      };
      return { life, groups, endAfter, openDialog, ...openDialog() };
    }

    const first = await startProgram();
    const { custody, children } = first.groups;
    // The order counts: genesis gives the command that the keeper runs on the witness, and the
    // device is enrolled in the vault only after that.
    await custody.enrolment.prepare(persona, always);
    await custody.enrolment.pair(persona, always, { code: pairingCode(), relayUrls: RELAYS });
    const enrolled = await custody.enrolment.genesis(persona, always);
    // Stops here with the state as the message, and narrows the type so that `command` can be read
    // below.
    if (enrolled.state !== 'genesis') throw new Error(enrolled.state);
    runKeeperCommand(witness, enrolled.command);
    const device = await custody.vault.enrol(custody.vault.context(ORIGIN, persona, first.life), signer);
    if (!device.ok) throw new Error(device.refusal);

    // Works on the first program's vault but with the world's clock, so its timers still run after
    // that program has ended.
    const provision = (index: string, isNeeded = false) =>
      provisionRendezvousChild(index, {
        signer,
        vault: children,
        clock,
        isNeeded: async () => isNeeded,
        current: always,
        waiting() {},
      });
    if (hasChild) await provision('0');
    // What is spread here belongs to the first program, `endAfter` and `openDialog` included. A
    // program started later brings its own.
    return { persona, signer, world, provision, startProgram, ...first };
  }

  return { clock, now, line, box, pairingCode, newPerson };
}
