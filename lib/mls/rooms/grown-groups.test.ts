import { beforeEach, expect, test, vi } from 'vitest';
import { toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { Device, secretOf } from '../engine/engine-fixture.ts';
import { readMlsRoom, writeMlsRoom } from './room-list.ts';
import { appendRoomHistory } from './room-record.ts';
import { activeValue, approve, createWorld } from './rooms-fixture.ts';

// no signature is forged here, and checking them takes longer than all else
vi.mock('../../crypto/nostr-keys.ts', async (original) => ({
  ...(await original<object>()),
  verifyDigest: () => true,
}));
vi.mock('../../crypto/ed25519.ts', async (original) => ({ ...(await original<object>()), verifyEd25519: () => true }));

/** For the whole way, which takes minutes: QUENDLE_GROUP_TEXTS=600 QUENDLE_GROUP_GUESTS=70 */
const WRITTEN = Number(process.env.QUENDLE_GROUP_TEXTS ?? 10);
const ADDED = Number(process.env.QUENDLE_GROUP_GUESTS ?? 2);
const TEXTS = 600;
const INVITED = 70;
const MINUTES = 60_000;

beforeEach(() => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
});

type Person = Awaited<ReturnType<ReturnType<typeof createWorld>['newPerson']>>;

/** Fills the history, as if so many messages of one member had come already. */
async function fillHistory({ coordinator, persona, session }: Person, count: number): Promise<void> {
  const fill = async (turn: Parameters<Parameters<typeof coordinator.transact>[1]>[0]) => {
    let record = await readMlsRoom(turn, session);
    for (let number = 0; number < count; number++) {
      const body = utf8(`earlier ${number}`);
      const id = `received:${toHex(sha256(body))}`;
      record = appendRoomHistory(record, { id, direction: 'received', leaf: '0'.repeat(64), epoch: 1n, body });
    }
    await writeMlsRoom(turn, record);
  };
  expect(await coordinator.transact(persona, fill, () => true)).toMatchObject({ state: 'active' });
}

test(
  'a group goes on after more messages than it keeps: all but the removed member read the last one',
  async () => {
    const { newPerson, add } = createWorld();
    const [ann, ben, cem] = [await newPerson(), await newPerson(), await newPerson()];
    const all = [ann, ben, cem];
    await ann.create();
    for (const guest of [ben, cem]) {
      activeValue(await add(ann, guest));
      await ann.round();
    }
    const carry = async () => {
      for (const each of all) {
        for (let isMore = true; isMore; ) {
          const done = await each.round();
          isMore = done.state === 'done' && done.delivered + done.processed > 0;
        }
      }
    };
    await carry();
    for (const each of all) await fillHistory(each, TEXTS - WRITTEN);
    for (let number = 1; number <= WRITTEN; number++) {
      activeValue(await ann.say(`text ${number}`));
      if (number % 50 === 0) await carry();
    }
    await carry();
    for (const each of [ben, cem])
      expect((await each.heard()).slice(-2)).toEqual([WRITTEN - 1, WRITTEN].map((number) => `text ${number}`));

    activeValue(await ann.driver.removeAdminInvitationMember(ann.custody(), ann.session, await cem.leafId()));
    activeValue(await ann.say('without Cem'));
    await carry();
    expect((await ben.heard()).at(-1)).toBe('without Cem');
    expect((await ben.view()).history).toHaveLength(512);
    expect((await cem.heard()).at(-1)).toBe(`text ${WRITTEN}`);
    expect((await cem.view()).phase).toEqual({ type: 'Removed' });
  },
  10 * MINUTES,
);

test(
  'an admin invites more guests within a day than are noted at once, and each who answers gets in',
  async () => {
    const { newPerson, now, box } = createWorld();
    const ann = await newPerson();
    await ann.create();
    const { driver, session, persona, device, rendezvousKey } = ann;
    const inviter = { persona, platform: { device, rendezvousKey } };

    async function invite() {
      const guest = new Device({ box, now: now() });
      const target = {
        persona: guest.persona,
        device: guest.platform.device,
        rendezvous: guest.platform.rendezvousKey,
        leafHome: box.homeBox,
        expiresAt: now() + 86_400,
      };
      const { authorization } = activeValue(await driver.issueAdminInvitation(ann.custody(), session, target, approve));
      return { guest, authorization };
    }

    async function letIn({ guest, authorization }: Awaited<ReturnType<typeof invite>>): Promise<void> {
      const response = await guest.accept(authorization, inviter);
      const answer = [authorization, response, async () => secretOf(inviter, guest)] as const;
      const act = driver.adminInvitationResponseAction;
      activeValue(await act(ann.custody(), session, ...answer, { type: 'record' }));
      const asked = activeValue(await act(ann.custody(), session, ...answer, { type: 'registration-request' }));
      if (asked.type !== 'registration-request') throw new Error(asked.type);
      const receipt = box.registerPackage(asked.registrationRequest);
      activeValue(await act(ann.custody(), session, ...answer, { type: 'add', receipt }));
      expect(await ann.round()).toMatchObject({ state: 'done', held: 0 });
    }

    const invited = [];
    for (let count = 0; count < INVITED; count++) invited.push(await invite());
    // the one who was invited first, and the last ones
    const answering = invited.filter((_, at) => at === 0 || at > INVITED - ADDED);
    for (const each of answering) await letIn(each);
    expect(await ann.view()).toMatchObject({ waiting: 0, members: { length: ADDED + 1 } });
  },
  10 * MINUTES,
);
