/*
 * Plays random histories of a group in which four members keep the rules and Mallory does not,
 * then compares what each of the four is told of a split with what happened. `play` mixes ordinary
 * actions with `harm`, lets the group settle, and takes the commit slot of a member's epoch as the
 * mark of the group they ended in. One seeded generator runs through all plays, so a seed repeats
 * the whole series and not a single run.
 */
import { expect, test } from 'vitest';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { historyCount } from '../../../testing/seeds.ts';
import { randomBytes } from '../../crypto/bytes.ts';
import { forgeCommit, groupOn, keepForged, keysFor } from '../engine/altered-program-fixture.ts';
import { slotOf } from '../engine/outbox.ts';
import { createRounds } from './round-fixture.ts';

/** For another look: QUENDLE_GROUP_SEED=7 */
const SEED = Number(process.env.QUENDLE_GROUP_SEED ?? 1);
const RUNS = historyCount(3);
const ACTIONS = 30;
const HOUR_MS = 3_600_000;

async function play(random: () => number): Promise<void> {
  const { box, clock, newMember } = createRounds();
  const [ann, ben, cem, dan, mallory] = [newMember(), newMember(), newMember(), newMember(), newMember()] as const;
  const honest = [ann, ben, cem, dan];
  type Member = typeof ann;
  const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;

  await ann.create();
  await ann.add(mallory, ben, cem, dan);
  for (const member of [ann, ben, cem, dan, mallory]) await member.round();
  /** She can be in several groups at once, and goes on in any of them. */
  const states = [mallory.stored];

  // Counts up from attempt 0 until a deposit is no longer refused as taken. With attempts 0 and 1
  // filled by other envelopes, this one lands at 2.
  function fill(slot: string, envelope: Uint8Array): void {
    for (let attempt = 0; box.depositSlot(slot, attempt, envelope).value.outcome === 'taken'; attempt++);
  }

  async function harm(): Promise<void> {
    // Older states stay in the list, so she can also commit from an epoch that the others have
    // left.
    const stored = pick(states);
    mallory.stored = stored;
    const luck = random();
    if (luck < 0.5) {
      const leftOut = honest.filter(() => random() < 0.5).flatMap(keysFor);
      const forgery = await forgeCommit(mallory, { box, now: clock.nowMs() / 1000 }, { leftOut });
      fill(slotOf(groupOn(mallory).places), forgery.envelope);
      keepForged(mallory, forgery);
    } else if (luck < 0.7) await mallory.say('hello');
    else {
      const slots = await pick(honest).read(({ watchList }) => watchList.filter(({ kind }) => kind.endsWith('Slot')));
      const { mailbox } = pick(slots);
      const first = box.slotStatus(mailbox, 0).value;
      fill(mailbox, first.state === 'filled' && random() < 0.5 ? first.envelope : randomBytes(60));
      return;
    }
    await mallory.round();
    states.push(mallory.stored);
  }

  const hasChange = (member: Member) =>
    member.read(({ outbox }) => outbox.some(({ destination }) => destination.type === 'CommitSlot'));

  for (let action = 0; action < ACTIONS; action++) {
    const member = pick(honest);
    const luck = random();
    if (luck < 0.2) await harm();
    else if (luck < 0.6) await member.round();
    else if (luck < 0.8) await member.say('hello');
    else if (!(await hasChange(member))) await member.update();
    // Passes 0, 1 or 2 hours. Steps must be whole seconds, since `forgeCommit` makes a BigInt of
    // the time, which throws on a fraction.
    await clock.pass(Math.floor(random() * 3) * HOUR_MS);
  }

  const settle = async () => {
    for (let turn = 0; turn < 3; turn++) {
      for (const member of honest) await member.round();
      await clock.pass(1000);
    }
  };
  await settle();
  for (const member of honest) {
    await member.update();
    await settle();
  }
  for (const member of honest) await member.say('still here');
  await settle();

  const leafIds = new Map<string, Member>();
  for (const member of honest) leafIds.set(await member.read(({ ownLeafId }) => ownLeafId), member);
  const groupIn = (member: Member) => slotOf(groupOn(member).places);
  for (const member of honest) {
    const lost = [...leafIds].flatMap(([leafId, other]) => (groupIn(other) === groupIn(member) ? [] : [leafId]));
    const told = await member.read(({ possibleSplit }) => possibleSplit?.unheard ?? []);
    // Mallory is filtered out, as she may be in several groups at once. If Ann and Ben share a
    // slot and Cem and Dan another, Ann must be told of Cem and Dan only.
    expect(told.filter((leafId) => leafIds.has(leafId)).sort()).toEqual(lost.sort());
  }
}

test(`each member is told whom a change has led elsewhere, and of no other one (seed ${SEED})`, async () => {
  const random = seededRandom(SEED);
  for (let run = 0; run < RUNS; run++) await play(random);
});
