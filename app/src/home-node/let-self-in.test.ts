/*
 * Lets two entries into the same room overlap, with the first one's request held open until the
 * second is through. Both work on the same stored records, and both must end with one grant, which
 * is also the one kept.
 */
import { expect, test } from 'vitest';
import { toHex } from '../../../lib/crypto/bytes.ts';
import { key, nodeWithRoom, ROOM_SECRET, T } from '../../../lib/home-node/home-node-fixture.ts';
import { saveNodePairing } from '../records/node-pairing.ts';
import { adoptNodeRoom, readNodeRoom } from '../records/node-rooms.ts';
import { personInMemory } from '../records/records-fixture.ts';
import { letSelfIn } from './let-self-in.ts';

test('a keeper who opens their room while it lets this computer in gets the same leave', async () => {
  const { ann, mood, needs: requests, room, pairing } = await nodeWithRoom();
  const records = personInMemory();
  saveNodePairing(records, pairing);
  adoptNodeRoom(records, room, ann.pubkey, { secret: toHex(ROOM_SECRET), key: toHex(key(1)) }, T);
  // Reads the store anew at each call, so the slower entry starts from a record without the
  // quicker one's grant.
  const kept = () => readNodeRoom(records, room.room, ann.pubkey, T);
  const enter = async () => {
    const record = kept();
    if (!record) throw new Error('There is no room.');
    return letSelfIn({ records, requests, owner: () => ann }, record);
  };

  let goOn: (() => void) | undefined;
  mood.answer = async (_path, deed) => {
    await new Promise<void>((resolve) => {
      goOn = resolve;
    });
    return deed();
  };
  const slower = enter();
  // Without this wait, the hold could be lifted before the first request reached it, and nothing
  // would overlap.
  await expect.poll(() => goOn).toBeDefined();
  delete mood.answer;
  const { grant } = await enter();
  goOn?.();
  expect(await slower).toMatchObject({ grant });
  expect(kept()).toMatchObject({ phase: 'active', grant });
});
