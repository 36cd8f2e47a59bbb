/*
 * Takes four members through adding, promotion, texts and a removal while their programs end at
 * random on the way, and checks that those who stay see the same members and that no text is lost
 * or doubled. `newMember` wraps a person: `gets` repeats work in a new program until it is done,
 * and `does` also accepts that the repeat is refused. So work handed to them must bear being run
 * twice. The members draw from one seeded sequence in the order of their calls, so a call added
 * early moves the endings after it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { fromUtf8 } from '../../../lib/crypto/bytes.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { Refusal } from './account.ts';
import { type Ceremony, groupsOf } from './ceremonies/ceremony.ts';
import { createGroup } from './ceremonies/create.ts';
import { changeRole, protectedSnapshot, queueText, removeMember } from './ceremonies/in-group.ts';
import { acceptInvitation, issueInvitation, ownDetails, useResponse } from './ceremonies/invite.ts';
import { registerPackage } from './ceremonies/register-package.ts';
import { runRound } from './ceremonies/round.ts';
import { createGroupsWorld, ProgramEnded, RELAYS } from './groups-fixture.ts';

/** For a longer look: QUENDLE_GROUP_SEED=7 */
const SEED = Number(process.env.QUENDLE_GROUP_SEED ?? 1);
const DAY = 86_400;
const MINUTE_MS = 60_000;
/** On the way to a home server or back, within which a program ends. */
const MOST_WAYS = 24;

beforeEach(() => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
});

type World = ReturnType<typeof createGroupsWorld>;

/** Somebody whose program ends in the middle of most that they do. They start it again, and do it once more. */
async function newMember(world: World, random: () => number) {
  const person = await world.newPerson();
  const { routeId } = await person.run(async ({ link }) => {
    await link.resume(RELAYS);
    return link.pair(world.pairingCode());
  });
  // The program that runs now. After an end, `person` itself still holds the one that stopped, so
  // calls must go through this variable.
  let program: Pick<typeof person, 'run' | 'endAfter'> = person;

  async function gets<T>(work: (ceremony: Ceremony) => Promise<T>): Promise<T> {
    // Draws 1 to 24: a random 0.5 gives 13. It is set before the loop, so the program started
    // after an end is not given another one.
    program.endAfter(1 + Math.floor(random() * MOST_WAYS));
    for (;;) {
      // a home server takes the same request once for each second
      await world.clock.pass(MINUTE_MS);
      try {
        const done = await program.run(work);
        program.endAfter(Number.POSITIVE_INFINITY);
        return done;
      } catch (error) {
        // Only an ended program is tried again; refusals and other failures go to the caller at
        // once.
        if (!(error instanceof ProgramEnded)) throw error;
        program = await person.startProgram();
        member.ends += 1;
      }
    }
  }

  const member = {
    persona: person.persona,
    routeId,
    session: '',
    ends: 0,
    gets,
    /** What is refused the second time was done before the program ended. */
    async does(work: (ceremony: Ceremony) => Promise<unknown>): Promise<void> {
      // The count at the start tells whether a refusal may be excused: with 2 ends before and 3
      // after, the work was repeated; with 2 and 2 it was refused at the first try.
      const { ends } = member;
      await gets(work).catch((error: unknown) => {
        if (member.ends === ends || !(error instanceof Refusal)) throw error;
      });
    },
    view: () => gets((ceremony) => protectedSnapshot(ceremony, member.session)),
    round: () => gets((ceremony) => runRound(ceremony, member.session, routeId)),
    /** Whoever comes back looks first whether the text is there. */
    say: (text: string) =>
      gets(async (ceremony) => {
        const { history } = await protectedSnapshot(ceremony, member.session);
        // Knows a text by its words alone, so the texts of one group must differ from each other.
        if (!history.some(({ body }) => fromUtf8(body) === text)) await queueText(ceremony, member.session, text);
      }),
  };
  return member;
}

type Member = Awaited<ReturnType<typeof newMember>>;

/** Up to the change that the inviter’s next round brings to the home server. */
async function add({ now }: World, inviter: Member, guest: Member): Promise<void> {
  const { session, routeId } = inviter;
  const details = await guest.gets((ceremony) => ownDetails(ceremony, guest.routeId));
  const target = { ...details, expiresAt: now() + DAY };
  const { authorization } = await inviter.gets((ceremony) => issueInvitation(ceremony, session, target));
  const offer = { routeId: guest.routeId, authorization, inviter: inviter.persona, name: 'Garden' };
  const accepted = await guest.gets((ceremony) => acceptInvitation(ceremony, offer));
  guest.session = accepted.session;
  const bytes = { authorization, response: accepted.response };
  // `does` is for the steps that change something and may be refused when repeated, `gets` for
  // those whose answer is needed below.
  await inviter.does((ceremony) => useResponse(ceremony, session, bytes, { type: 'record' }));
  const asked = await inviter.gets((ceremony) =>
    useResponse(ceremony, session, bytes, { type: 'registration-request' }),
  );
  if (asked.type !== 'registration-request') throw new Error(asked.type);
  const receipt = await inviter.gets((ceremony) => registerPackage(ceremony, routeId, asked.registrationRequest));
  await inviter.does((ceremony) => useResponse(ceremony, session, bytes, { type: 'add', receipt }));
}

async function leafOf({ view }: Member, { persona }: Member): Promise<string> {
  const { members } = await view();
  return members.find(({ identity }) => identity === persona)?.leafId ?? '';
}

test(`two admins change a group at once, and programs end in the middle of it: no member falls out, and each text comes once (seed ${SEED})`, async () => {
  const world = createGroupsWorld();
  const random = seededRandom(SEED);
  const all: Member[] = [];
  for (let count = 0; count < 4; count++) all.push(await newMember(world, random));
  const [ann, ben, cem, dan] = all as [Member, Member, Member, Member];
  const rounds = async (...who: readonly Member[]) => {
    // Three turns, as what a later member sends reaches the earlier ones only in a following turn.
    for (let turn = 0; turn < 3; turn++) for (const each of who) await each.round();
  };

  const group = { routeId: ann.routeId, name: 'Garden', lifetimeSeconds: 7 * DAY };
  ann.session = await ann.gets(async (ceremony) => {
    // whoever comes back looks first whether the group is there
    const [made] = await groupsOf(ceremony);
    return made?.session ?? createGroup(ceremony, group);
  });
  await add(world, ann, ben);
  await rounds(ann, ben);
  const leafId = await leafOf(ann, ben);
  const commitment = (await ann.view()).adminRoles?.adminSetCommitment ?? '';
  await ann.does((ceremony) => changeRole(ceremony, ann.session, { leafId, makeAdmin: true, commitment }));
  await rounds(ann, ben);

  await add(world, ann, cem);
  // No round runs between the two additions, so both admins build on the group as it was before
  // either change.
  await add(world, ben, dan);
  await rounds(ben, ann, cem, dan);
  for (const each of all) await each.say(`from ${each.persona}`);
  await rounds(...all);
  for (const each of all) {
    const { members, history } = await each.view();
    // Finds each text's author by the leaf it came from. Four different authors among four entries
    // then mean one text from each, with none twice.
    const authors = history.map(({ leaf }) => members.find((member) => member.leafId === leaf)?.identity);
    expect(members.map(({ identity }) => identity).sort()).toEqual(all.map(({ persona }) => persona).sort());
    expect(history.map(({ body }) => fromUtf8(body))).toEqual(authors.map((author) => `from ${author}`));
    expect(new Set(authors).size).toBe(all.length);
    expect(history).toHaveLength(all.length);
  }

  const gone = await leafOf(ann, dan);
  for (const admin of [ann, ben]) await admin.does((ceremony) => removeMember(ceremony, admin.session, gone));
  await ann.say('without Dan');
  await rounds(ann, ben, cem);
  // The rounds above leave Dan out. This is his first since the removal, and a repeat of it may be
  // refused, as he is out by then.
  await dan.does((ceremony) => runRound(ceremony, dan.session, dan.routeId));
  for (const each of [ann, ben, cem]) {
    const { members, history } = await each.view();
    expect(members).toHaveLength(3);
    expect(history.filter(({ body }) => fromUtf8(body) === 'without Dan')).toHaveLength(1);
  }
  expect(await dan.view()).toMatchObject({ phase: { type: 'Removed' }, history: { length: all.length } });
  // If some member's program had never ended, the run would have shown nothing about restarting
  // for them.
  expect(all.every(({ ends }) => ends > 0)).toBe(true);
});
