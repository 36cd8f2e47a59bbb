import { openDB } from 'idb';
import { concatBytes, fromHex, randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { systemClock as clock } from '../lib/flow/clock.ts';
import { createPersonaCoordinator } from '../lib/mls/custody/coordinator.ts';
import { createInstallationEnrolment } from '../lib/mls/custody/enrolment.ts';
import { createPersonaConnection } from '../lib/mls/custody/persona-connection.ts';
import { PERSONA_DATABASE } from '../lib/mls/custody/persona-database.ts';
import { createPersonaStore } from '../lib/mls/custody/persona-store.ts';
import * as engine from '../lib/mls/engine/coordinator-state.ts';
import { makeSealingKey, sealWith } from '../lib/storage/device-key.ts';
import { TovrelEngine } from '../testing/device-link-engine.js';

const PERSONA = 'a'.repeat(64);
/** What a group of a hundred people has. */
const GROUP_BYTES = 250_000;
/** The largest that the engine gives at once. */
const MOST_RANDOM_BYTES = 65_536;

const always = () => true;
const store = createPersonaStore((name, work) => navigator.locks.request(name, work));
const connection = createPersonaConnection((config) => TovrelEngine.start(config), clock);
const needs = { store, engine: async () => engine };
const enrolment = createInstallationEnrolment({ ...needs, connection });
const coordinator = createPersonaCoordinator({ ...needs, channels: connection.channels });

function newSnapshot(): Uint8Array {
  const parts = Array.from({ length: Math.ceil(GROUP_BYTES / MOST_RANDOM_BYTES) }, () =>
    randomBytes(MOST_RANDOM_BYTES),
  );
  return concatBytes(...parts).subarray(0, GROUP_BYTES);
}

/** Gives what the keeper of the witness has to run. */
async function enrol(code: string, relay: string): Promise<string> {
  await enrolment.prepare(PERSONA, always);
  await enrolment.pair(PERSONA, always, { code, relayUrls: [relay] });
  const enrolled = await enrolment.genesis(PERSONA, always);
  if (enrolled.state !== 'genesis') throw new Error('There is no command.');
  return enrolled.command;
}

async function change(sessions: readonly string[], generation: bigint): Promise<void> {
  const snapshots = sessions.map(newSnapshot);
  const done = await coordinator.transact(
    PERSONA,
    async (turn) => {
      for (const [at, session] of sessions.entries()) {
        await turn.putSession(session, generation, snapshots[at] as Uint8Array);
      }
    },
    always,
  );
  if (done.state !== 'active') throw new Error(`The change is ${done.reason}.`);
}

const groups: string[] = [];
let generation = 1n;

async function keepGroups(count: number): Promise<void> {
  groups.push(...Array.from({ length: count }, () => toHex(randomBytes(32))));
  await change(groups, generation);
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}

/**
 * One group takes a step, beside all that is kept sealed and written as one record, twice: with everything doubled while the change
 * is staged, and once it is confirmed.
 */
async function timeChange(): Promise<{ readonly change: number; readonly bare: number }> {
  const [group = ''] = groups;
  const changed = await timed(() => change([group], ++generation));

  const kept = await openDB(PERSONA_DATABASE);
  const [[record], objects] = await Promise.all([kept.getAll('personas'), kept.getAll('objects')]);
  kept.close();
  const size = [record.sealed, ...objects].reduce((sum, { length }) => sum + length, 0);
  const database = await openDB('bare', 1, { upgrade: (fresh) => void fresh.createObjectStore('records') });
  const key = await makeSealingKey();
  const plain = new Uint8Array(2 * size);
  const bare = await timed(async () => {
    for (const length of [2 * size, size]) {
      const sealed = await sealWith(key, plain.subarray(0, length), fromHex(PERSONA));
      const turn = database.transaction('records', 'readwrite', { durability: 'strict' });
      await Promise.all([turn.store.put(sealed, 'record'), turn.done]);
    }
  });
  database.close();
  return { change: changed, bare };
}

Object.assign(globalThis, { enrol, keepGroups, timeChange });
