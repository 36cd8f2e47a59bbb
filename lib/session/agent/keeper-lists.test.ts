/*
 * Checks which published lists of admins and conversations a member's device accepts, and which it
 * ignores. Lists travel as control messages through simulated sessions, and a follower on Max's
 * session reads them there. A follower made before the messages shows live updates, while one made
 * afterwards has to reach the same result from the stored messages alone.
 */
import { expect, test } from 'vitest';
import { encodeControlMessage } from '../../chat/control-message.ts';
import type { SignedOperation } from '../../chat/signed-statements.ts';
import { createPerson } from '../person-fixture.ts';
import { authority, authoritySk, createWorld } from '../session-fixture.ts';
import { followKeeperLists } from './keeper-lists.ts';
import { readControl } from './read-control.ts';

const [ANN, EVE] = ['a1', 'e1'].map((pair) => pair.repeat(32)) as [string, string];

/** Kim keeps the room. Max is in it, and has every message that was ever sent there. */
async function meet() {
  const world = createWorld();
  const kim = createPerson(world, 'Kim', { room: { authoritySk } });
  const max = createPerson(world, 'Max');
  for (const person of [kim, max]) await person.comes();
  const says = async (who: typeof kim, operation: SignedOperation) => {
    await who.here().channel('control').send(encodeControlMessage(operation));
    // Lists of one epoch are ranked by their send time, so the clock moves on after each message.
    await world.clock.pass(2000);
  };
  /** The lists as a device sees them that opens the room now. */
  const listsOf = (who: typeof kim) => {
    const session = who.here();
    const lists = followKeeperLists({ session, authority });
    // Stored messages are read during this call, so the returned lists are already filled.
    readControl(session.channel('control'), (operation, said) => {
      if (operation.op === 'admins') lists.readers.admins(operation, said);
      else if (operation.op === 'channels') lists.readers.channels(operation, said);
    });
    return lists;
  };
  const admins = (...names: readonly string[]) => {
    // The epoch is read at each call, so a list made after a rekey is signed for the new key.
    const { participant: host, epoch, sign } = kim.here();
    return sign({ op: 'admins', host, admins: names, epoch });
  };
  return { world, kim, max, says, listsOf, admins };
}

test('only the holder of the authority’s key can name the room’s admins and conversations', async () => {
  const { kim, max, says, listsOf, admins } = await meet();
  const lists = listsOf(max);
  const { participant: host, epoch, sign } = kim.here();
  const older = sign({ op: 'channels', host, channels: ['design'], epoch });
  await says(kim, older);
  await says(kim, sign({ op: 'channels', host, channels: ['design', 'music'], epoch }));
  await says(kim, admins(ANN));
  // A function, because the getters must be read afresh for each comparison.
  const now = () => [lists.channels, lists.admins, lists.keeper];
  expect(now()).toEqual([['design', 'music'], [ANN], host]);

  const { participant: own } = max.here();
  // Kim's signature is genuine here, but the list names Kim as host while Max sends it, so the
  // sender check refuses it.
  await says(max, admins(EVE));
  // With Max as host the sender check passes, but the signature no longer fits the changed
  // content.
  await says(max, { ...admins(ANN), admins: [EVE], host: own });
  await says(max, { ...older, channels: ['mine'], host: own });
  expect(now()).toEqual([['design', 'music'], [ANN], host]);
  // An empty list is a valid successor and clears the earlier one.
  await says(kim, sign({ op: 'channels', host, channels: [], epoch }));
  expect([lists.channels, listsOf(max).channels]).toEqual([[], []]);
});

test('an old list that is published again gives nobody their rights back', async () => {
  const { world, kim, max, says, listsOf, admins } = await meet();
  const old = admins(ANN, EVE);
  await says(kim, old);
  const lists = listsOf(max);
  await kim.here().rekey({ removed: [EVE] });
  await world.clock.pass(5000);
  // the keeper may be slow, so the previous lists stay valid
  expect([lists, listsOf(max)].map(({ admins }) => admins)).toEqual([old.admins, old.admins]);
  await says(kim, admins(ANN));
  // Signed for the epoch before the rekey but sent after the room left it, this copy comes too
  // late. It also ranks below the list now in force, whose epoch is higher.
  await says(kim, old);
  expect([lists, listsOf(max)].map(({ admins }) => admins)).toEqual([[ANN], [ANN]]);
});
