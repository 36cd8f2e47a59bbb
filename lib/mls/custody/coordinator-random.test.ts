/*
 * Drives random histories of a growing count through the coordinator while windows die, requests
 * get lost and the witness itself is set back. Every change must read at least the last confirmed
 * count, and none may end fenced. After each history a clean window checks the final count. Then
 * old copies of the database are put back, in part and as a whole, and must be fenced unless the
 * newest record and its objects are all still there. One seeded source of chance feeds all of it,
 * so the order of the draws is part of a history.
 */
import { openDB } from 'idb';
import { expect, test, vi } from 'vitest';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { historyCount } from '../../../testing/seeds.ts';
import { fromUtf8, utf8 } from '../../crypto/bytes.ts';
import type { LinkAnswer } from '../../device-link/ports.ts';
import { ANN, copyDatabase, type DatabaseCopy, enrolledPersona, type Way } from './custody-fixture.ts';
import { STORES } from './persona-database.ts';
import type { PersonaHandle } from './persona-handle.ts';
import type { PersonaStore } from './persona-store.ts';
import type { PersonaCoordinator } from './types.ts';

// no signature is forged here, and checking them takes longer than all else
vi.mock('../../crypto/ed25519.ts', async (original) => ({ ...(await original<object>()), verifyEd25519: () => true }));

/** For another look: QUENDLE_CUSTODY_SEED=7 */
const SEED = Number(process.env.QUENDLE_CUSTODY_SEED ?? 1);
const RUNS = historyCount(12);
const CHANGES = 60;
/** How often only a part of an old copy is put back. */
const MIXES = 5;
const COUNT = 'c0';
const always = () => true;

class Killed extends Error {}

/** The program may end before or after anything is written. Then nothing of it goes on. */
function killedAt(random: () => number) {
  let isDead = false;
  // Once dead, a window stays dead and draws no more numbers. A chance of 0 can't kill, but it
  // still throws in a window that has died before.
  const dies = (chance: number) => {
    isDead ||= random() < chance;
    if (isDead) throw new Killed();
  };
  const around = (store: PersonaStore): PersonaStore => ({
    ...store,
    withPersona: (persona, work) =>
      store.withPersona(persona, (handle) => {
        const mortal = Object.fromEntries(
          Object.entries(handle).map(([name, run]: [string, (...given: unknown[]) => Promise<unknown>]) => [
            name,
            async (...given: unknown[]) => {
              // Death before the call leaves nothing written; death after it leaves the write on
              // the disk while the caller never hears of it. Both must be survivable.
              const chance = ['write', 'fence'].includes(name) ? 0.03 : 0;
              dies(chance);
              const result = await run(...given);
              dies(chance);
              return result;
            },
          ]),
        );
        return work(mortal as unknown as PersonaHandle);
      }),
  });
  return { around, isDead: () => isDead };
}

/** Requests get lost or come much later, and so do answers. */
function badWay(random: () => number): Way {
  const late: (() => LinkAnswer)[] = [];
  return (deliver) => {
    // Each late request gets one chance in two to arrive now, and is dropped for good otherwise.
    // Nobody is left to hear its answer.
    for (const old of late.splice(0)) if (random() < 0.5) old();
    // Below 0.1 the request is held back for later, from 0.1 to 0.2 it is lost, from 0.2 to 0.3
    // the witness acts on it but the answer is lost. The rest go through.
    const luck = random();
    if (luck < 0.1) late.push(deliver);
    if (luck < 0.2) throw new Error('lost on the way there');
    const reply = deliver();
    if (luck < 0.3) throw new Error('lost on the way back');
    return reply;
  };
}

async function countIn(coordinator: PersonaCoordinator): Promise<number> {
  // Anything but an active state counts as 0, so an unreadable vault fails the comparison with the
  // confirmed count.
  const found = await coordinator.readConfirmed(ANN, async (view) => (await view.readVault(COUNT))?.slice(), always);
  return found.state === 'active' && found.value ? Number(fromUtf8(found.value)) : 0;
}

/** What the newest record and its objects are called on the disk. */
async function namesOnDisk(name: string): Promise<readonly string[]> {
  const database = await openDB(name);
  const [kept, objects] = [await database.getAll('personas'), await database.getAllKeys('objects')];
  database.close();
  return [...kept.map(({ revision }) => revision), ...objects.map(String)];
}

test(`no confirmed change is lost, and no installation is fenced but an old copy (seed ${SEED})`, async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {}); // each lost request
  const random = seededRandom(SEED);
  let [fenced, partly] = [0, 0];
  for (let run = 0; run < RUNS; run++) {
    const name = `custody-${run}`;
    const { start, witness, enrolment } = await enrolledPersona(name);
    // All windows of a run share this way, so a late request from a dead window can reach the
    // witness after its successor has started.
    const way = badWay(random);
    let window = { ...start(way), isDead: () => false };
    let confirmed = 0;
    let backup: { readonly count: number; readonly restore: DatabaseCopy } | null = null;
    let oldDisk: (() => void) | null = null;

    for (let count = 1; count <= CHANGES; count++) {
      if (count === 1) witness.enrol(enrolment);
      // A dead window must be replaced, and a living one is now and then left for a new one on the
      // same database.
      if (window.isDead() || random() < 0.05) {
        const life = killedAt(random);
        window = { ...start(way, life.around), isDead: life.isDead };
      }
      // The witness can go back as well, several times to the same backup.
      if (random() < 0.03) oldDisk = witness.backUp();
      if (random() < 0.01) oldDisk?.();
      if (random() < 0.03) backup = { count, restore: await copyDatabase(name) };
      const change = window.coordinator.transact(
        ANN,
        async (turn) => {
          // The count may be higher than the confirmed one: a change whose answer was lost can
          // still have been kept. It must not be lower.
          const before = Number(fromUtf8((await turn.readVault(COUNT)) ?? utf8('0')));
          expect(before).toBeGreaterThanOrEqual(confirmed);
          await turn.putVault(COUNT, utf8(String(count)));
          // Nine further vaults take turns: change 10 writes d1, as change 1 did.
          await turn.putVault(`d${count % 9}`, utf8(String(count))); // most stay as they are
          await turn.putSession(ANN, BigInt(count), utf8('a group'));
        },
        always,
      );
      const result = await change.catch((error: unknown) => {
        // An error is excused only in a window that has been killed; any other fails the test.
        if (window.isDead()) return null;
        throw error;
      });
      expect(result?.state).not.toBe('fenced');
      // A pending result is allowed, but promises nothing, so it doesn't raise the mark.
      if (result?.state === 'active') confirmed = count;
    }

    const { coordinator } = start();
    // a witness that went back first hears of what it has signed, and then of what was staged
    await coordinator.status(ANN);
    expect((await coordinator.status(ANN)).state).toBe('active');
    const count = await countIn(coordinator);
    expect(count).toBeGreaterThanOrEqual(confirmed);

    // Some change was confirmed after the copy was made, so the copy is truly old.
    if (backup && confirmed > backup.count) {
      const [newest, names] = [await copyDatabase(name), await namesOnDisk(name)];
      for (let mix = 0; mix < MIXES; mix++) {
        // Gives each store a chance of 0, 0.5 or 1. A draw of 0.5 becomes floor(1.5) / 2 = 0.5, so
        // that store goes back by halves, while others stay new or go back entirely.
        const chances = new Map(STORES.map((store) => [store, Math.floor(3 * random()) / 2]));
        await backup.restore((store) => random() < (chances.get(store) ?? 0));
        const left = await namesOnDisk(name);
        // Rows left over from the old copy do no harm as long as no name of the newest state is
        // missing.
        const isWhole = names.every((each) => left.includes(each));
        const { coordinator: mixed } = start();
        expect((await mixed.status(ANN)).state).toBe(isWhole ? 'active' : 'fenced');
        if (isWhole) expect(await countIn(mixed)).toBe(count);
        else partly++;
        // Each mix starts from the newest state again, or the damage would add up.
        await newest();
      }
      await backup.restore();
      expect((await start().coordinator.status(ANN)).state).toBe('fenced');
      fenced++;
    }
  }
  // Without these two, histories that never reached the checks of old copies would pass unnoticed.
  expect(fenced).toBeGreaterThan(0);
  expect(partly).toBeGreaterThan(0);
});
