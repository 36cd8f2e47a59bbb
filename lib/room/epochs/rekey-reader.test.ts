import { expect, test } from 'vitest';
import { signEvent } from '../../nostr/event.ts';
import { localIdentity } from '../credentials/local-identity.ts';
import { KINDS } from '../kinds.ts';
import { peekRekeyEvent } from './rekey-reader.ts';

const roomId = 'ab'.repeat(32);
const authoritySk = new Uint8Array(32).fill(1);
const authority = localIdentity(authoritySk).pubkey;

function rekey({ kind = KINDS.ROOM_REKEY as number, room = roomId, epoch = '1', sk = authoritySk }) {
  const tags = [
    ['d', room],
    ['epoch', epoch],
  ];
  return signEvent({ kind, created_at: 1_800_000_000, tags, content: 'sealed' }, sk);
}

test('only the authority can rekey a room, and only to a valid epoch', () => {
  const good = rekey({});
  const cases = [
    { event: good, epoch: 1 },
    { event: rekey({ epoch: '1000000', room: roomId.toUpperCase() }), epoch: 1_000_000 },
    ...['0', '07', '1000001', '1e3', ''].map((epoch) => ({ event: rekey({ epoch }), epoch: null })),
    { event: rekey({ kind: KINDS.GROUP_INVITATION }), epoch: null },
    { event: rekey({ room: 'cd'.repeat(32) }), epoch: null },
    { event: rekey({ sk: new Uint8Array(32).fill(2) }), epoch: null },
    { event: { ...good, content: 'changed' }, epoch: null },
    { event: { ...rekey({ sk: new Uint8Array(32).fill(2) }), pubkey: authority }, epoch: null },
  ];
  for (const { event, epoch } of cases) expect(peekRekeyEvent(event, { roomId, authority })).toBe(epoch);
});
