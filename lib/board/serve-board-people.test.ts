import { beforeEach, expect, test, vi } from 'vitest';
import { seededRandom } from '../../testing/moody-relay.ts';
import { toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { BOARD_UPDATE_KIND } from './encoding/kinds.ts';
import { encodeCanonicalStateVector } from './encoding/state-vector.ts';
import { changeKey, createBoard, remove, stand, write } from './kept-board-fixture.ts';
import { buildBoardPeople } from './people/people.ts';
import { readCurrentRecord } from './record/installed-record.ts';
import type { Device } from './serve-board-fixture.ts';
import { memberNotePayload } from './wire/build-payloads.ts';
import { splitIntoParts } from './wire/parts.ts';
import { createMember } from './wire/wire-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

// there are no other threads here
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** So long that devices count as given up of which nothing is heard: a credential lasts for thirty days, and a week more. */
const DAYS = 42;
const SEEDS = Number(process.env.SEEDS ?? 2);

/** The people whom the keeper can see, and remove. */
const peopleOn = ({ rows }: Device): Promise<readonly string[]> =>
  rows(async (all) => {
    const epoch = (await all.all('epochs')).at(-1);
    const records = epoch && (await all.get('records', epoch.epoch));
    const record = records && readCurrentRecord(records, epoch);
    if (!record) return [];
    const own = { person: record.body.keeper, device: '' };
    return buildBoardPeople(record.body, await all.all('registry'), own).people.map(({ person }) => person);
  });

const personOf = ({ rows }: Device) =>
  rows(async (all) => {
    const board = await all.get('boards');
    return board?.joinedPerson ?? board?.creator ?? '';
  });

/** What a removed member can still sign with the key that they have. */
async function noteUnderOldKey(at: number) {
  const ben = await createMember(0, 2, 21);
  const vector = encodeCanonicalStateVector(new Map([[at, 1]]));
  const [part] = splitIntoParts(vector, 1);
  if (!part) throw new Error('There is no vector');
  return ben.send(BOARD_UPDATE_KIND, 'm', memberNotePayload(toHex(sha256(vector)), 'dd'.repeat(32), part), { at });
}

test.each(Array.from({ length: SEEDS }, (_, seed) => seed + 1))(
  'members who only read stay through every change of key, and removed ones do not come back: %i',
  async (seed) => {
    const random = seededRandom(seed);
    const { world, ann, ben, carl, dora } = await createBoard(random);
    const { clock, relays } = world;
    const readers = [carl, dora];
    const [annKey, benKey] = [await personOf(ann), await personOf(ben)];
    const readerKeys = await Promise.all(readers.map(personOf));
    await clock.pass(MINUTE_MS);
    expect(new Set(await peopleOn(ann))).toEqual(new Set([annKey, benKey, ...readerKeys]));

    void write(carl, 'all that he ever writes');
    const removedOn = 1 + Math.floor(random() * 3);
    // with no further change of the keeper's, the board must not change its key by itself
    const chance = seed % 2 === 0 ? 0.15 : 0;
    let changes = 0;
    for (let day = 0; day < DAYS; day++) {
      ann.kill();
      ann.open();
      for (const reader of readers) {
        if (random() < 0.3) reader.kill();
        if (!reader.isOn()) reader.open();
      }
      await clock.pass(MINUTE_MS);
      if (random() < 0.3) void write(ann, `day ${day}`);
      const isDue = day === removedOn || (day > removedOn && random() < chance);
      if (isDue) {
        expect(await (day === removedOn ? remove(ann, ben) : changeKey(ann, { kind: 'replace-link' }))).toBe(true);
        changes += 1;
      }
      if (day > removedOn) {
        const note = await noteUnderOldKey(Math.floor(clock.nowMs() / 1000));
        for (const relay of relays) relay.keep(note);
      }
      await clock.pass(MINUTE_MS);
      await clock.sleep(DAY_MS - 2 * MINUTE_MS);
    }
    await clock.pass(3 * MINUTE_MS);

    const staying = await Promise.all([ann, ...readers].map(stand));
    expect(staying.map(({ counters, ended }) => [counters?.currentEpoch, ended])).toEqual(
      staying.map(() => [changes, undefined]),
    );
    expect(new Set(await peopleOn(ann))).toEqual(new Set([annKey, ...readerKeys]));
    expect((await stand(ben)).ended).toMatchObject({ kind: 'removed' });
    expect(await ben.rows((all) => all.count('epochs'))).toBe(1);
  },
  600_000,
);
