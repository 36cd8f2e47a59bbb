import { expect, test, vi } from 'vitest';
import { utf8 } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { createRoomInvitation, encodeInvitationRetirement, KINDS } from '../../session/kit.ts';
import { BOARD_PRESENCE_KIND, BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import type { BoardRelays } from '../ports.ts';
import {
  type Destination,
  publishBoardEvent,
  publishRekeyEvent,
  publishRetirement,
  publishStashManifest,
  publishWelcome,
} from './publish.ts';
import { A } from './relays-fixture.ts';
import { STASH_MANIFEST_KIND } from './stash-manifest.ts';

const START = 1_767_225_600;
const ann = new Uint8Array(32).fill(1);
const person = publicKeyOf(ann);
const roomId = 'ab'.repeat(32);

const { invitation } = createRoomInvitation(false, ann);
const other = createRoomInvitation(false, ann).invitation;

const sign = (kind: number, content = '', tags: readonly (readonly string[])[] = []): NostrEvent =>
  signEvent({ kind, created_at: START, tags, content }, ann);
const forged = (event: NostrEvent): NostrEvent => ({ ...event, content: `${event.content} ` });
const tooLong = 'x'.repeat(65_536);

const manifestOf = (wrappedVaultKey: string) =>
  sign(STASH_MANIFEST_KIND, JSON.stringify({ v: 2, wrappedVaultKey, entries: 'sealed' }), [['d', 'plosket']]);
const rekeyOf = (...tags: readonly (readonly string[])[]) => sign(KINDS.ROOM_REKEY, 'sealed', tags);
const rekey = rekeyOf(['d', roomId], ['epoch', '1']);

const update = sign(BOARD_UPDATE_KIND);
const bytesOf = (value: unknown) => utf8(JSON.stringify(value));
const board = (bytes: Uint8Array) => (to: Destination) => publishBoardEvent({ ...to, bytes });
const welcome = (event: NostrEvent) => (to: Destination) => publishWelcome({ ...to, event });
const retirement = (previous: typeof invitation) => (to: Destination) =>
  publishRetirement({ ...to, previous, event: encodeInvitationRetirement({ invitation, inviterSk: ann, now: START }) });
const keeper =
  (event: NostrEvent, authority = person) =>
  (to: Destination) =>
    publishRekeyEvent({ ...to, event, authority, roomId });
const stash =
  (event: NostrEvent, owner = person) =>
  (to: Destination) =>
    publishStashManifest({ ...to, event, person: owner });

function destination() {
  const publish = vi.fn<BoardRelays['publish']>(async () => ({ status: 'returned' }));
  return { publish, to: { relays: { publish }, relay: A } };
}

test('each kind of event goes out as it was signed', async () => {
  const { publish, to } = destination();
  const published = { status: 'returned', relay: A, eventId: update.id };
  expect(await board(bytesOf(update))(to)).toEqual(published);
  expect(publish).toHaveBeenCalledWith(A, update, undefined);
  for (const send of [
    welcome(sign(KINDS.GROUP_INVITATION)),
    retirement(invitation),
    keeper(rekey),
    stash(manifestOf('x'.repeat(1_000_000))),
  ]) {
    expect(await send(to)).toMatchObject({ status: 'returned' });
  }
});

test.each([
  ['bytes that are too many', board(bytesOf(sign(BOARD_UPDATE_KIND, tooLong))), 'Invalid publication size'],
  ['a mark before the text', board(utf8(`\uFEFF${JSON.stringify(update)}`)), 'Invalid signed board event'],
  ['bytes that are no text', board(new Uint8Array([0x22, 0xff, 0x22])), 'Invalid signed board event'],
  ['an event that is never kept', board(bytesOf(sign(BOARD_PRESENCE_KIND))), 'Invalid signed board event'],
  ['a forged event', board(bytesOf(forged(update))), 'Invalid signed board event'],
  ['a forged welcome', welcome(forged(sign(KINDS.GROUP_INVITATION))), 'Invalid welcome event'],
  ['another event as welcome', welcome(update), 'Invalid welcome event'],
  ['a long welcome', welcome(sign(KINDS.GROUP_INVITATION, tooLong)), 'Welcome exceeds its wire bound'],
  ['the end of another invitation', retirement(other), 'Invalid invitation retirement event'],
  ['tags the other way round', keeper(rekeyOf(['epoch', '1'], ['d', roomId])), 'Invalid keeper rekey event'],
  ['an epoch with a zero before it', keeper(rekeyOf(['d', roomId], ['epoch', '01'])), 'Invalid keeper rekey event'],
  ['a stranger’s rekey', keeper(rekey, 'cd'.repeat(32)), 'Invalid keeper rekey event'],
  ['somebody else’s list', stash(manifestOf('key'), 'cd'.repeat(32)), 'Invalid retained stash manifest'],
  ['a long list', stash(manifestOf('x'.repeat(1_047_500))), 'Recovery publication exceeds its wire bound'],
])('%s does not go out', async (_what, send, problem) => {
  const { publish, to } = destination();
  await expect(send(to)).rejects.toThrow(problem);
  expect(publish).not.toHaveBeenCalled();
});
