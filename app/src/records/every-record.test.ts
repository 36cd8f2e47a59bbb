import { expect, test, vi } from 'vitest';
import { receiptIdHash } from '../../../lib/chat/delivery-receipt.ts';
import { GREY_DOT } from '../../../lib/chat/logo-image-fixture.ts';
import { toHex } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { StagedNodeClosure } from '../../../lib/home-node/closing.ts';
import { signEvent, type UnsignedEvent } from '../../../lib/nostr/event.ts';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { deriveRoom } from '../../../lib/room/room-keys.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createLargeRecordStore } from '../../../lib/storage/large-records.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { OwnProfileStore } from '../account/profile/own-profile-store.ts';
import { createReseedTurns } from '../archive/reseed-turns.ts';
import { createWholeSpans } from '../archive/whole-spans.ts';
import { boardContextKey } from '../boards/board-contexts.ts';
import { keptBoards } from '../boards/kept-boards.ts';
import { createPersonVolumes } from '../calls/received/person-volume.ts';
import { createDraftStore } from '../conversation/composer/draft-store.ts';
import { createDeliveryReceipts } from '../conversation/delivery/delivery-receipts.ts';
import { createReceiptSender } from '../conversation/delivery/receipt-sender.ts';
import { createSavedMessages } from '../conversation/outbox/saved-messages.ts';
import { changeFileDeletions } from '../files/deleting/deletion-journal.ts';
import { saveRoomStorageNodes } from '../files/group-storage/storage-node-list.ts';
import { recordUpload } from '../files/upload-records.ts';
import { createAskedRooms } from '../joining/asking/asked-rooms.ts';
import { setAsks } from '../joining/letting-in/knock-setting.ts';
import { setMute } from '../notifications/mutes.ts';
import { setNotificationScope } from '../notifications/notification-levels.ts';
import { noteTold } from '../notifications/told-messages.ts';
import { writeMyCard } from '../people/cards/own-card.ts';
import { createParticipantPhotos } from '../pictures/participant-photos.ts';
import { keepPosting } from '../quiet/kept-posting.ts';
import { createChannelChecks } from '../room/checks/channel-checks.ts';
import { destructHeadsUp } from '../room/endings/heads-up.ts';
import { createRoomForgetting, type RoomForgettingNeeds } from '../rooms/forgetting/forget-room.ts';
import { pinnedRooms, pinRoom } from '../rooms/list/pins.ts';
import { BookmarkStore } from '../rooms/of-account/bookmark-store.ts';
import { createDeletionMaterials } from '../tidy-up/deletion-material.ts';
import { gatherMaterial } from '../tidy-up/gather-material.ts';
import { noteAccountHeard } from './account-heard.ts';
import { noteUnpaired, saveWirrelPairing } from './call-relay-pairing.ts';
import { chooseRelayShare, keepRelayAccess, trustRelayOf } from './call-relay-records.ts';
import { keepLastChannel, markChannelRead } from './channel-reads.ts';
import { keepOwnCredential, keepPairedCredential, roomDeviceKey } from './device-records.ts';
import { writeRoomEpochRecord } from './epoch-records.ts';
import { beginForgetting, endForgetting } from './forgotten-rooms.ts';
import { noteChatAsGuest, noteInvited } from './invited-people.ts';
import { keepAdmission, keepAdmissionInWindow, writeInvitationOwner } from './kept-admissions.ts';
import { keepRoomLogo, keepRoomName } from './kept-appearance.ts';
import { keepMessageKeys } from './message-keys.ts';
import { closureStore, saveNodePairing } from './node-pairing.ts';
import { nodeDeviceKey } from './node-rooms.ts';
import { keepVisitorInRoom, participantKey } from './participant-key.ts';
import { savePersonName, takeGuestName } from './person-name.ts';
import { keepRetiredLinks } from './retired-links.ts';
import { forgetCollections, roomCollection } from './room-collections.ts';
import { saveRoomOwnerRecord } from './room-owner.ts';
import { keepRoomPeople } from './room-people.ts';
import { keepRotatedRoomAccess } from './rotated-rooms.ts';
import { loadSavedRoom, type SavedRoom } from './saved-room.ts';
import { markRoomJoined, rememberRoom } from './saved-rooms.ts';
import { createDeviceStore, createPersonStore, createSharedStore, type PersonStore } from './stores.ts';
import { RECORDS } from './table.ts';
import { openAccountRecords } from './take-over-rooms.ts';

const clock = createFakeClock();
const NOW = clock.nowMs() / 1000;
const key = (digit: number) => new Uint8Array(32).fill(digit);
const [annSk, benSk] = [key(3), key(4)];
const [ANN, BEN] = [publicKeyOf(annSk), publicKeyOf(benSk)];
const [CHOIR, OFFICE] = [key(5), key(6)];

/** A person is in the room and uses each screen, so that all their kinds of records lie on the device. */
async function use(store: PersonStore, personSk: Uint8Array, secret: Uint8Array): Promise<void> {
  const person = publicKeyOf(personSk);
  const { roomId } = deriveRoom(secret);
  const event = signEvent({ kind: 0, created_at: NOW, tags: [], content: '{}' }, personSk);
  const said = { id: 'm1', at: NOW, sentAt: NOW };
  const { invitation, inviterSk } = createRoomInvitation(true);
  const byHand = { ...createRoomInvitation().invitation, ownerApprovedRoom: roomId };
  const [link, ownerLink] = [invitation, byHand].map((each) =>
    encodeRoomLink('https://quendle.example/j/', { relays: [], iceUrls: [], invitation: each }),
  ) as [string, string];

  savePersonName(store, null, 'Ann');
  takeGuestName(store, person);
  store.set('quendle.name-lent', 'cc'.repeat(32));
  participantKey(store, null, NOW);
  keepVisitorInRoom(store, store, roomId);
  const profile = { recordsOf: () => store, clock, readImage: () => null, cachedPhoto: async () => null };
  new OwnProfileStore(profile).save(person, { event });
  createParticipantPhotos(store).save(person, BEN === person ? ANN : BEN, GREY_DOT);
  const volumes = createPersonVolumes(store, () => {});
  volumes.set(person, 0.5);
  volumes.save(person);
  new BookmarkStore(store, person).queue({ roomId, room: null, secret: null, owner: null }, clock.nowMs());
  const sign = async (unsigned: UnsignedEvent) => signEvent(unsigned, personSk);
  await writeMyCard({ account: person, records: store, clock, linkBase: '', name: 'Ann', relays: [], sign });
  store.set('quendle.boards-page.v1', 'own');
  store.set(boardContextKey(person, 'board'), '{}');
  const nip44 = { encrypt: async () => 'sealed', decrypt: async () => '[]' };
  await keptBoards({ store, account: person, roomId, nip44 }).save([]);
  store.set(`quendle.nostr-people-inbox.v1.${person}`, '0');

  rememberRoom(store, { roomId, link, openedAt: NOW });
  const ending = { roomId, link, openedAt: NOW, readAt: 0, readIds: [], destruct: true, endsAt: NOW + 600 } as const;
  destructHeadsUp(store, [ending], NOW, () => {});
  markChannelRead(store, roomId, 'design', { readAt: NOW, readIds: ['m1'] });
  keepLastChannel(store, roomId, 'design');
  pinRoom(store, roomId, true);
  chooseRelayShare(store, roomId, person, true);
  trustRelayOf(store, person, person);
  const relay = { v: 1, endpoint: 'https://node.example', token: 't'.repeat(43), expiresAt: NOW + 600 } as const;
  keepRelayAccess(store, roomId, person, relay);
  const { v, endpoint, token: id } = relay;
  saveWirrelPairing(store, person, { v, endpoint, id, secretKey: BEN });
  noteUnpaired(store, person, NOW);
  beginForgetting(store, roomId);
  markRoomJoined(store, roomId, NOW, person);
  keepAdmission(store, invitation, { roomSecret: secret }, NOW);
  keepAdmissionInWindow(store, invitation, { roomSecret: secret });
  writeInvitationOwner(store, invitation, { roomSecret: secret, inviterSk }, NOW);
  noteAccountHeard(store, person, NOW);
  saveRoomOwnerRecord(store, roomId, person, { key: toHex(inviterSk), members: [], removed: [] });
  createAskedRooms({ records: store, clock, life: { onClose() {} } }).keep(link, 90);
  setAsks(store, roomId, true);
  noteInvited(store, roomId, person);
  noteChatAsGuest(store, roomId, person);
  keepRetiredLinks(store, roomId, [event]);
  const deviceSk = roomDeviceKey(store, roomId, NOW);
  keepPairedCredential(store, roomId, event);
  keepOwnCredential(store, roomId, event, key(7));
  writeRoomEpochRecord(store, roomId, { epoch: 1, secret: key(8), past: [], removed: [], members: [] }, NOW);
  const left = [ANN, BEN].map((id) => ({ id, key: key(9), leftAt: NOW }));
  keepMessageKeys(store, roomId, left, () => true);
  const devices = [{ device: person, participant: person, credential: event, seen: NOW }];
  keepRoomPeople(store, roomId, { epoch: 1, keyId: BEN, people: [], devices });
  const access = { link: ownerLink, roomSecret: secret, epoch: 1, epochSecret: key(8), rotatedAt: NOW, past: [] };
  keepRotatedRoomAccess(store, roomId, person, access, NOW);

  const material = gatherMaterial(store, roomId, NOW, () => []);
  if (material) createDeletionMaterials(store).keep(material);

  setNotificationScope(store, person, { kind: 'room', id: roomId }, 'mentions');
  setMute(store, roomId, person, NOW + 3600);
  noteTold(store, [[`${person}:m1`, NOW]], NOW);
  keepRoomName(store, roomId, { ...said, name: 'Choir' });
  keepRoomLogo(store, roomId, { ...said, image: null });
  const span = { from: NOW, until: NOW, askedAt: NOW, isOver: false };
  createWholeSpans(store, roomId, () => () => {}).set(roomId, span);
  createReseedTurns(store, roomId, clock).take('wss://relay.example/', 'stream');
  const lock = <T>(_name: string, work: () => Promise<T>) => work();
  const checks = { store, lock, clock, roomId, own: person, isBlocked: () => false, send: async () => {} };
  await createChannelChecks(checks).start(person === BEN ? ANN : BEN);
  const draft = createDraftStore(store, { roomId, account: person, deviceSk });
  draft.restore();
  draft.save({ text: 'I could', picked: new Map(), reply: null });
  const message = { id: 'm1', channel: 'Chat', text: 'tea', files: [], event, state: 'waiting' } as const;
  await createSavedMessages(store, (_name, work) => work(), roomId).write(() => [message]);
  const annsNode = { v: 1, origin: 'https://node.example', serviceKey: BEN, owner: ANN } as const;
  const operation = 'ab'.repeat(16);
  saveNodePairing(store, annsNode);
  closureStore(store, roomId).stage({ reference: { v: 1, node: annsNode, operation } } as StagedNodeClosure);
  nodeDeviceKey(store, roomId, person);
  store.set(`quendle.node-room.v1.${person}.${roomId}`, '{}');
  keepPosting(store, roomId, { slot: 1, used: { hour: 0, counters: [] } });
  store.set(`quendle.cadence-lease.v1.${roomId}.${person}.1`, '{}');
  const upload = { url: 'https://files.example/1', sha256: 'f1'.repeat(32) };
  recordUpload(store, roomId, upload);
  const journal = { store, lock: <T>(_name: string, work: () => Promise<T>) => work() };
  await changeFileDeletions(journal, () => [{ ...upload, auth: event, until: NOW }]);
  saveRoomStorageNodes(store, roomId, { nodes: [], version: 1 });
  store.set(`quendle.storage-grants.v1.${roomId}`, '{}');
  store.set(`quendle.room-relays.v1.${roomId}`, '{}');
  store.set(`quendle.recording.v1.${roomId}.${operation}`, '{}');
  const own = { store, roomId, participant: person, clock };
  const receipts = createDeliveryReceipts(own);
  receipts.own([{ id: 'm1', sentAt: NOW }]);
  receipts.receipt({ participant: 'c'.repeat(64), agent: false, createdAt: NOW, got: [receiptIdHash('m1')] });
  receipts.close();
  createReceiptSender({ ...own, random: () => 0, confirm: async () => {}, isOn: () => false }).close();
}

const rowsIn = (names: readonly string[]) =>
  Object.keys(RECORDS).filter((row) => names.some((name) => name.startsWith(row)));
const ofPerson = Object.keys(RECORDS).filter((row) => RECORDS[row]?.of === 'person');

test('a persona finds nothing of what another one does on the device', async () => {
  const storage = createMemoryStore();
  const [ann, ben] = [ANN, BEN].map((pubkey) => openAccountRecords(storage, pubkey)) as [PersonStore, PersonStore];
  await use(ann, annSk, CHOIR);
  expect(rowsIn(ann.keys()), 'a new record needs its line in `use`').toEqual(ofPerson);
  expect([ben.keys(), createSharedStore(storage).keys(), openAccountRecords(storage, BEN).keys()]).toEqual([
    [],
    [],
    [],
  ]);
  expect(createDeviceStore(storage).keys()).toEqual(['quendle.records-divided.v1']);
});

/** How a person forgets rooms at this device. */
function forgettingIn(storage: KeyValueStore, more: Partial<RoomForgettingNeeds> = {}) {
  const rest = { archive: vi.fn(async () => {}), relays: vi.fn() };
  const forgetting = createRoomForgetting({
    storage,
    records: createSharedStore(storage),
    account: () => ANN,
    clock,
    close: async () => {},
    archives: { forgetRoom: rest.archive },
    collections: { forget: async () => {} },
    relays: { forgetRoom: rest.relays, meetingRelays: () => [] },
    ...more,
  });
  return { ...forgetting, rest };
}

const [choir, office] = [CHOIR, OFFICE].map((secret) => deriveRoom(secret).roomId) as [string, string];
/**
 * The records that stay on the person's devices when they forget a room: that they did, whose it was, and what deletes their
 * words elsewhere.
 */
const LEFT = [
  `quendle.bookmarks.${ANN}.${choir}`,
  `quendle.deletion-material.v1.${choir}`,
  `quendle.rotated-room.v1.${choir}`,
];

test('a room that is forgotten leaves nothing, and takes nothing of another with it', async () => {
  const storage = createMemoryStore();
  const store = createSharedStore(storage);
  await use(store, annSk, OFFICE);
  const before = store.keys();
  await use(store, annSk, CHOIR);
  const { forgetRoomData, rest } = forgettingIn(storage);
  await forgetRoomData(choir);
  expect(store.keys().toSorted()).toEqual([...before, ...LEFT].toSorted());
  expect([...pinnedRooms(store)]).toEqual([office]);
  for (const each of Object.values(rest)) expect(each).toHaveBeenCalledExactlyOnceWith(choir);
});

test('a person who forgets a room that another one here still has takes their own tasks along', async () => {
  const storage = createMemoryStore();
  const large = createLargeRecordStore('two in a room');
  const tasksOf = (participant: string) => roomCollection(large, 'tasks', choir, participant);
  for (const [person, sk] of [
    [ANN, annSk],
    [BEN, benSk],
  ] as const) {
    await use(createPersonStore(storage, person), sk, CHOIR);
    await tasksOf(person).write(new Map([['task', 'Bring the tea']]));
  }
  const collections = { forget: (...which: [string, string]) => forgetCollections(large, ...which) };
  await forgettingIn(storage, { records: createPersonStore(storage, ANN), collections }).forgetRoomData(choir);
  expect(await Promise.all([ANN, BEN].map((each) => tasksOf(each).get('task')))).toEqual([null, 'Bring the tea']);
});

test('wherever the program ends while a room is forgotten, the next start goes on with it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const used = createMemoryStore();
  await use(createSharedStore(used), annSk, CHOIR);
  endForgetting(createSharedStore(used), choir);
  const kept = used.keys().map((name) => [name, used.get(name) ?? ''] as const);
  let isWhole = false;
  for (let writes = 1; !isWhole; writes++) {
    const storage = createMemoryStore(kept);
    let left = writes;
    const write = (change: () => void) => {
      if (left-- <= 0) throw new Error('The program has ended.');
      change();
    };
    const ending = {
      ...storage,
      set: (key: string, text: string) => write(() => storage.set(key, text)),
      remove: (key: string) => write(() => storage.remove(key)),
    };
    await forgettingIn(ending).forgetRoomData(choir);
    isWhole = left >= 0;

    const next = forgettingIn(storage);
    next.goOn();
    await expect
      .poll(() =>
        createSharedStore(storage)
          .keys()
          .filter((name) => name.includes('forgotten')),
      )
      .toEqual([]);
    const names = storage.keys().filter((name) => name.includes(choir));
    expect(names.toSorted(), `after ${writes} writes`).toEqual(LEFT);
  }
  vi.restoreAllMocks();
});

test('a full disk keeps nothing of a room from being forgotten, and what had to be written is when there is space', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const storage = createMemoryStore();
  const store = createSharedStore(storage);
  await use(store, annSk, CHOIR);
  let isFull = true;
  const full = {
    ...storage,
    set(key: string, text: string) {
      if (isFull) throw new DOMException('The disk is full.', 'QuotaExceededError');
      storage.set(key, text);
    },
  };
  const { forgetRoomData, rest } = forgettingIn(full);
  await forgetRoomData(choir);
  const left = store.keys().filter((name) => name.includes(choir) && !LEFT.includes(name));
  expect([left, rest.archive.mock.calls]).toEqual([[`quendle.forgotten-room.v1.${choir}`], [[choir]]]);
  isFull = false;
  forgettingIn(full).goOn();
  await expect.poll(() => store.keys().some((name) => name.includes('forgotten'))).toBe(false);
  expect([...pinnedRooms(store)]).toEqual([]);
  vi.restoreAllMocks();
});

test('a window that had the room open while another one forgot it leaves nothing either', async () => {
  const storage = createMemoryStore();
  await use(createSharedStore(storage), annSk, CHOIR);
  const end = vi.fn(async () => {
    roomDeviceKey(createSharedStore(storage), choir, NOW);
  });
  await forgettingIn(storage).forgetRoomData(choir);
  const other = forgettingIn(storage, { close: end });
  await other.forgottenElsewhere(choir);
  expect(end).toHaveBeenCalledExactlyOnceWith(choir);
  expect(storage.keys().filter((name) => name.includes(choir))).toEqual(LEFT);
  expect(other.rest.archive).toHaveBeenCalledOnce();
});

test('a person who opens the link again while the room is still being forgotten keeps it', async () => {
  const storage = createMemoryStore();
  const store = createSharedStore(storage);
  await use(store, annSk, CHOIR);
  const { link } = loadSavedRoom(store, choir) as SavedRoom;
  const { forgetRoomData, rest } = forgettingIn(storage, {
    async close() {
      expect(loadSavedRoom(store, choir)).toBeNull();
      rememberRoom(store, { roomId: choir, link, openedAt: NOW });
      roomDeviceKey(store, choir, NOW);
    },
  });
  await forgetRoomData(choir);
  forgettingIn(storage).goOn();
  expect(store.keys()).toEqual(expect.arrayContaining([`quendle.room.${choir}`, `quendle.device.${choir}`]));
  expect(rest.archive).not.toHaveBeenCalled();
});
