/*
 * Sets up an enrolled persona for tests, with the real enrolment steps, store and coordinator over
 * a simulated node and witness. The steps run in the order prepare, pair, genesis. Each start then
 * builds a new store and coordinator on the same database name, lock and witness, so that several
 * windows can meet over one persona. Database rows can be copied and put back later, which sets
 * the browser behind what the witness has seen.
 */
import { openDB } from 'idb';
import { createNodeKey } from '../../../testing/box.ts';
import { createWitness } from '../../../testing/witness.ts';
import { fromBase64url, randomBytes, toHex } from '../../crypto/bytes.ts';
import { ed25519PublicKeyOf } from '../../crypto/ed25519.ts';
import type { LinkAnswer } from '../../device-link/ports.ts';
import type { Lock } from '../../flow/lock.ts';
import * as engine from '../engine/coordinator-state.ts';
import { createPersonaCoordinator } from './coordinator.ts';
import { createInstallationEnrolment } from './enrolment.ts';
import { STORES } from './persona-database.ts';
import { createPersonaStore, type PersonaStore } from './persona-store.ts';
import type { WitnessChannels } from './types.ts';
import { parseWitnessReceipt } from './witness-client.ts';

export const ANN = 'a'.repeat(64);
/**
 * Used for signing the card and as the time of its verification, so the two agree.
 */
const NOW = 1_767_225_600;

/** Locks as the browser has them: one turn after the other for each name. */
export function createLock(): Lock {
  // Holds the latest turn of each name. A second call with the same name starts after the first
  // settles; another name does not wait.
  const last = new Map<string, Promise<unknown>>();
  return (name, work) => {
    const turn = (last.get(name) ?? Promise.resolve()).then(work);
    // The kept promise swallows a failure so the next turn still runs, while the caller gets the
    // rejection from `turn` itself.
    last.set(
      name,
      turn.catch(() => {}),
    );
    return turn;
  };
}

/** How a request fares on its way. */
export type Way = (deliver: () => LinkAnswer) => LinkAnswer | Promise<LinkAnswer>;

/** Ann's browser, paired with a witness and enrolled there, as often as it is started. */
export async function enrolledPersona(name: string, persona = ANN) {
  const node = createNodeKey(randomBytes(32));
  const witness = createWitness(node);
  const lock = createLock();
  // Answers as a finished pairing would, without opening a link.
  const pairing = {
    pair: async () => ({
      routeId: 'home',
      pairedRouteSecret: 'b'.repeat(64),
      card: toHex(fromBase64url(node.signCard(NOW, 1).card)),
      cardSerial: '1',
      cardVerifiedAt: String(NOW),
      relayUrls: ['wss://relay.example/'],
    }),
  };
  const steps = createInstallationEnrolment({
    store: createPersonaStore(lock, name),
    connection: pairing,
    engine: async () => engine,
  });
  const always = () => true;
  await steps.prepare(persona, always);
  await steps.pair(persona, always, { code: '', relayUrls: [] });
  const enrolment = await steps.genesis(persona, always);
  // Also narrows the type, so tests can use the enrolment's names directly.
  if (enrolment.state !== 'genesis') throw new Error('Nobody was enrolled.');

  return {
    enrolment,
    witness,
    status: () => steps.status(persona, always),
    /** A window that has just been opened. */
    start(way: Way = (deliver) => deliver(), around: (store: PersonaStore) => PersonaStore = (store) => store) {
      const send = async (request: Uint8Array, writer: string) =>
        parseWitnessReceipt(await way(() => witness.answer(request, writer)));
      const channels: WitnessChannels = async (_persona, writerSeed) => {
        // The witness is told the public key that belongs to the seed, as `writer` of each
        // request.
        const writer = toHex(ed25519PublicKeyOf(writerSeed));
        const ask = (request: Uint8Array) => send(request, writer);
        return { read: ask, advance: ask, close: async () => {} };
      };
      const store = around(createPersonaStore(lock, name));
      return { store, coordinator: createPersonaCoordinator({ store, channels, engine: async () => engine }) };
    },
  };
}

/** Puts everything back as it was, or only some rows. */
export type DatabaseCopy = (isPutBack?: (store: (typeof STORES)[number]) => boolean) => Promise<void>;

export async function copyDatabase(name: string): Promise<DatabaseCopy> {
  const database = await openDB(name);
  const rows = await Promise.all(
    STORES.map(async (store) => ({
      store,
      keys: await database.getAllKeys(store),
      values: await database.getAll(store),
    })),
  );
  database.close();
  return async (isPutBack = () => true) => {
    const later = await openDB(name);
    for (const { store, keys, values } of rows) {
      const old = keys.map(String);
      // With `a` and `b` copied and `c` added since, `c` is deleted and `a` and `b` are written
      // back.
      const newer = (await later.getAllKeys(store)).filter((key) => !old.includes(String(key)));
      for (const key of newer) if (isPutBack(store)) await later.delete(store, key);
      // Keys and values were both read in key order, so the same index pairs them.
      for (const [at, key] of keys.entries()) if (isPutBack(store)) await later.put(store, values[at], key);
    }
    later.close();
  };
}
