/*
 * Plays random histories of a group of four in which one member goes on sending junk and
 * forgeries, and checks that the other three still get each other's texts and can remove her. A
 * history mixes honest actions with harm, then removes her while the harm continues, then gives
 * the others quiet rounds to catch up before it compares what they heard. One seeded source makes
 * the choices, so a seed repeats their order, though the junk bytes themselves come from
 * `randomBytes`.
 */
import { expect, test } from 'vitest';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { historyCount } from '../../../testing/seeds.ts';
import { randomBytes } from '../../crypto/bytes.ts';
import { forgeCommit, forgeTexts } from '../engine/altered-program-fixture.ts';
import { createRounds } from './round-fixture.ts';

/** For another look: QUENDLE_GROUP_SEED=7 */
const SEED = Number(process.env.QUENDLE_GROUP_SEED ?? 1);
const RUNS = historyCount(2);
const ACTIONS = 60;
/** So few records in a round that junk soon fills it. */
const FEW = { maxRecords: 6 };

type Member = ReturnType<ReturnType<typeof createRounds>['newMember']>;

async function play(random: () => number): Promise<void> {
  const { box, clock, newMember } = createRounds();
  const [ann, ben, cem, mallory] = [newMember(), newMember(), newMember(), newMember()] as const;
  const honest = [ann, ben, cem];
  const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;
  const said = new Map<Member, string[]>(honest.map((member) => [member, []]));
  // Honest and forged texts share this count, so no two texts are equal and the check at the end
  // can tell them apart.
  let count = 0;

  /** She knows every place of the group, as if its home server told her, and never forgets her keys. */
  async function harm(): Promise<void> {
    const places = await pick(honest).read(({ watchList }) => watchList);
    const now = clock.nowMs() / 1000;
    // Four tenths junk, three tenths forged texts, one tenth a forged commit, and the rest a
    // normal round of her own.
    const luck = random();
    if (luck < 0.4) {
      const place = pick(places);
      if (place.kind === 'CommitSlot') box.depositSlot(place.mailbox, place.attempt, randomBytes(60));
      else for (let each = 0; each < 8; each++) box.deposit(place.mailbox, randomBytes(60));
    } else if (luck < 0.7) {
      const number = pick([0n, 1n, 2n ** 40n, 2n ** 64n - 1n]);
      await forgeTexts(mallory, { box }, [[number, `forged ${++count}`]], pick([0, 1, 600]));
    } else if (luck < 0.8) {
      await forgeCommit(mallory, { box, now }, { proposals: [{ proposalType: 'remove', remove: { removed: 0 } }] });
    } else {
      // A round that tells her of her removal is undone by putting the earlier state back, so she
      // can go on forging with it.
      const { stored } = mallory;
      await mallory.round();
      if ((await mallory.read(({ phase }) => phase.type)) === 'Removed') mallory.stored = stored;
    }
  }

  async function act(member: Member): Promise<void> {
    const luck = random();
    if (luck < 0.5) await member.round(FEW);
    else if (luck < 0.9) {
      const text = `text ${++count}`;
      await member.say(text);
      said.get(member)?.push(text);
    } else if (
      await member.read(({ outbox }) => outbox.every(({ destination }) => destination.type !== 'CommitSlot'))
    ) {
      await member.update();
    }
  }

  await ann.create();
  await ann.add(ben, cem, mallory);
  for (const member of [ann, ben, cem, mallory]) await member.round();
  for (let action = 0; action < ACTIONS; action++) await (random() < 0.3 ? harm() : act(pick(honest)));

  await ann.round();
  await ann.remove(mallory);
  // She does harm before each of these 24 small rounds, and the removal must get through all the
  // same.
  for (let turn = 0; turn < 8; turn++) {
    for (const member of honest) {
      await harm();
      await member.round(FEW);
    }
  }
  for (const member of honest) expect(await member.read(({ members }) => members)).toHaveLength(3);
  // These rounds run without harm and without the small limit, so that texts still waiting can
  // arrive.
  for (let turn = 0; turn < 8; turn++) for (const member of honest) await member.round();

  for (const member of honest) {
    const { phase, members, outbox } = await member.read(({ phase, members, outbox }) => ({ phase, members, outbox }));
    expect([phase.type, members.length, outbox.length]).toEqual(['Active', 3, 0]);
    for (const [author, texts] of said) {
      const heard = member.heard.filter((text) => texts.includes(text));
      // Sorted lists are compared whole: a text that is missing or heard twice fails, and authors
      // do not hear their own.
      expect(heard.sort()).toEqual(author === member ? [] : texts.toSorted());
    }
  }
}

test(`a member with an altered program keeps the others neither from their texts nor from removing her (seed ${SEED})`, async () => {
  const random = seededRandom(SEED);
  for (let run = 0; run < RUNS; run++) await play(random);
});
