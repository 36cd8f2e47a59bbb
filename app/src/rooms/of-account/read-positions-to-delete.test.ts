import { expect, test } from 'vitest';
import { type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createLocalSignerFromNsec } from '../../../../obrin-login/src/local-signer.ts';
import {
  newReadPlace,
  oldReadPositionId,
  READ_POSITION_KIND,
  readPositionTags,
  readPositionText,
} from './read-position-record.ts';
import { readPositionsToDelete } from './read-positions-to-delete.ts';

const signer = createLocalSignerFromNsec('3'.padStart(64, '0'));
const { pubkey } = signer;
const [choir, garden] = [1, 2].map((byte) => deriveRoom(new Uint8Array(32).fill(byte))) as [
  ReturnType<typeof deriveRoom>,
  ReturnType<typeof deriveRoom>,
];

async function record(place: string, text: string): Promise<NostrEvent> {
  const content = (await signer.nip44?.encrypt(pubkey, text)) ?? '';
  const tags = readPositionTags(place, undefined);
  return signer.signEvent({ kind: READ_POSITION_KIND, created_at: 1, tags, content });
}
const of = ({ roomId }: typeof choir) => readPositionText(roomId, new Map([['', { at: 1 }]]));

test('of all that an account has read, the records of one room are deleted, and the request names no room', async () => {
  const damaged = { ...(await record(newReadPlace(), of(choir))), content: 'damaged' };
  const old = await record(oldReadPositionId(choir.roomKey), of(choir));
  const own = await record(newReadPlace(), of(choir));
  const others = [
    await record(newReadPlace(), of(garden)),
    await record(oldReadPositionId(garden.roomKey), of(garden)),
  ];
  const { ofRoom, request } = readPositionsToDelete(choir, pubkey, (ask) => ask(signer, AbortSignal.timeout(60_000)));
  const found = await ofRoom([damaged, ...others, own, old]);
  expect(found.map(({ id }) => id).toSorted()).toEqual([own.id, old.id].toSorted());
  const { tags } = await request(found, 2);
  expect(tags.filter(([name]) => name === 'a')).toEqual([['a', `30078:${pubkey}:${tagValue(own, 'd')}`]]);
});

test('nothing is deleted in the name of another account to which the person has switched their extension', async () => {
  const other = createLocalSignerFromNsec('4'.padStart(64, '0'));
  const switched = { ...signer, signEvent: other.signEvent };
  const { request } = readPositionsToDelete(choir, pubkey, (ask) => ask(switched, AbortSignal.timeout(60_000)));
  await expect(request([await record(newReadPlace(), of(choir))], 2)).rejects.toThrow('signed for another account');
});

test('a signer that is away does not pass for an account that has read nothing', async () => {
  const { ofRoom } = readPositionsToDelete(choir, pubkey, () => Promise.reject(new Error('Your signer is away.')));
  await expect(ofRoom([await record(newReadPlace(), of(choir))])).rejects.toThrow('Your signer is away.');
  expect(await ofRoom([])).toEqual([]);
});
