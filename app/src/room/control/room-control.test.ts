/*
 * Runs the control channel end to end: several people share a simulated world, and what one sends
 * arrives at the others as its clock is moved on. `meet` brings three people in and has the keeper
 * name an admin; `look` then opens the room as one of them and records what that person would be
 * told, asked or have turned off. Messages need time to arrive, so the tests let the clock pass
 * before they check an effect on somebody else.
 */
import { expect, test, vi } from 'vitest';
import { encodeControlMessage } from '../../../../lib/chat/control-message.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createPerson, type Person } from '../../../../lib/session/person-fixture.ts';
import { authority, authoritySk, createWorld } from '../../../../lib/session/session-fixture.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import type { OpenRoom } from '../../open/open-room.ts';
import type { Status } from '../../shell/status-line.ts';
import { agentsIntro } from './agents-list.tsx';
import { createHostActions } from './host-actions.ts';
import { followRoomControl } from './room-control.ts';

const ROBIN = { id: 'robin', name: 'Robin', listens: true } as const;

/** Kim keeps the room, and trusts Ada. */
async function meet() {
  const world = createWorld();
  const [kim, ada, max] = [
    createPerson(world, 'Kim', { room: { authoritySk } }),
    createPerson(world, 'Ada'),
    createPerson(world, 'Max'),
  ];
  for (const person of [kim, ada, max]) await person.comes();
  // Sends an operation straight to the channel, past `createHostActions`, so that a test can also
  // say what the sender has no right to.
  const says = async (who: Person, operation: Parameters<typeof encodeControlMessage>[0]) => {
    await who.here().channel('control').send(encodeControlMessage(operation));
    await world.clock.pass(2000);
  };
  const { participant: host, epoch, sign } = kim.here();
  // Has to be said before anybody looks: rights are judged by this list, which names Ada and not
  // Kim herself.
  await says(kim, sign({ op: 'admins', host, admins: [ada.pubkey], epoch }));

  /** Opens the room. */
  async function look(who: Person) {
    const said: string[] = [];
    const asked: string[] = [];
    // The words returned here come back in the sentence that the muted person reads.
    const silence = vi.fn(() => ['microphone', 'camera']);
    // Holds only what the code under test touches, hence the cast. The dialog agrees to whatever
    // is asked, because `push` returns the new length, which is at least 1 and so truthy.
    const room = {
      ...createLife(),
      session: who.here(),
      access: { authority },
      page: {
        clock: world.clock,
        dialogs: { confirmInRoom: async (_: unknown, { message }: Question) => asked.push(message) },
      },
      say: ({ text }: Status) => void said.push(text),
    } as unknown as OpenRoom;
    const control = followRoomControl(room);
    const notes: string[] = [];
    // Nothing is heard before `read` is called; the pause after it lets earlier messages, such as
    // the list of admins, come in.
    control.read({ readers: {}, silence, note: (text) => void notes.push(text) });
    await world.clock.pass(1000);
    return { control, actions: createHostActions(room, control), said, asked, notes, silence };
  }
  return { world, kim, ada, max, says, look };
}

test('an admin can ask a member to mute, and other members cannot', async () => {
  const { world, kim, ada, max, says, look } = await meet();
  const [atAdas, atMaxs] = [await look(ada), await look(max)];
  expect([atAdas, atMaxs].map(({ actions }) => actions.isAdmin)).toEqual([true, false]);
  // Neither Kim nor Max is on the list of admins, so Ada's device ignores both. Ada's own request
  // is meant for Kim, so it silences neither device looked at here.
  for (const person of [kim, max]) await says(person, { op: 'mute', participant: ada.pubkey });
  await says(ada, { op: 'mute', participant: kim.pubkey });
  expect([atAdas.silence, atMaxs.silence].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);

  expect(await atAdas.actions.requestMute({ participant: max.pubkey, name: 'Max' })).toBe('Asked Max to mute.');
  await world.clock.pass(1000);
  const text = 'Ada asked you to mute. Your microphone, camera were turned off.';
  expect([atMaxs.said, atMaxs.notes]).toEqual([[text], [text]]);
  // whoever opens the room later was not meant
  await world.clock.pass(60_000);
  // The request is still in the channel and is read again, but it is now over 60 seconds old and
  // `isRecent` allows 30.
  expect((await look(max)).silence).not.toHaveBeenCalled();
});

test('a member can have the room’s keeper write to them while they are away, and chooses so for all their devices', async () => {
  const { world, max, look } = await meet();
  // Two views of one session stand for two devices of the same person.
  const [here, there] = [await look(max), await look(max)];
  // False and not null, because a keeper is known.
  expect(here.control.nudge.isOn).toBe(false);
  await here.control.nudge.choose(true);
  await world.clock.pass(1000);
  // The second view never chose anything; it follows the message that the first one sent.
  expect([here, there].map(({ control }) => control.nudge.isOn)).toEqual([true, true]);
});

test('an admin asks the keeper for what only that can do, and hears when it is away', async () => {
  const { world, kim, ada, look } = await meet();
  const { actions, asked } = await look(ada);
  // A made-up id of 64 characters that belongs to nobody in the world; only the operation sent
  // matters.
  const max = { participant: 'a1'.repeat(32), name: 'Max' };
  expect(await actions.remove(max, ['Another Max stays.'])).toBe('Asked the keeper to remove Max.');
  expect(asked).toEqual([expect.stringMatching(/ Another Max stays\.$/)]);
  await world.clock.pass(1000);
  // Refused before sending, which is why the last two messages below are the removal and "design"
  // with nothing between them.
  await expect(actions.openNewChannel('Minutes')).rejects.toThrow('is used by the room itself');
  await actions.openNewChannel(' Design');
  await world.clock.pass(1000);
  const heard = kim.here().channel('control').messages();
  expect(heard.slice(-2).map(({ text }) => JSON.parse(text))).toEqual([
    { op: 'remove', participant: max.participant },
    { op: 'channel', name: 'design', open: true },
  ]);
  // With the keeper gone the two requests differ: closing fails, while a removal is still sent and
  // says it will wait.
  await kim.goes();
  await expect(actions.closeRoomForEverybody()).rejects.toThrow('The keeper is not in the room just now');
  expect(await actions.remove(max, [])).toContain('it will act when it is back');
});

test('only the member who offers agents can say which ones', async () => {
  const { kim, ada, max, says, look } = await meet();
  const { control, said } = await look(ada);
  const offer = (host: string, name: string) =>
    ({ op: 'catalogue', host, name, agents: [ROBIN], running: [] }) as unknown as Parameters<typeof says>[1];
  await says(kim, offer(kim.pubkey, 'Kim’s'));
  // Max speaks in the name of Kim's host. Neither this catalogue nor his "invited" may count, so
  // Kim's name stays and nothing is said.
  await says(max, offer(kim.pubkey, 'Max’s'));
  await says(max, { op: 'invited', host: kim.pubkey, agent: 'robin', name: 'Robin' });
  expect([control.hosts.catalogues().map(({ name }) => name), said]).toEqual([['Kim’s'], []]);
  await says(kim, { op: 'invited', host: kim.pubkey, agent: 'robin', name: 'Robin' });
  expect(said).toEqual(['Robin is joining.']);
  // A catalogue lasts only while its host is in the room.
  await kim.goes();
  expect(control.hosts.catalogues()).toEqual([]);
  expect(agentsIntro(2)).toMatch(/^Two of these names are marked Agent: computer programs, not people\./);
});
