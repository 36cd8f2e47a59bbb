import { nowSeconds } from '../../../lib/flow/clock.ts';
import { conversationRelays } from '../../../lib/nostr/inbox-relays.ts';
import type { Person } from '../account/person.ts';
import { sealingSigner } from '../account/sealing-signer.ts';
import type { SignedInPerson } from '../account/while-signed-in.ts';
import { ownsNode } from '../home-node/own-pairing.ts';
import { createRoomFlow } from '../joining/create/create-room.ts';
import type { Page } from '../open/page.ts';
import type { PageInbox } from '../people/inbox/connect-inbox.ts';
import type { KnownPeople } from '../people/known-people.ts';
import { NO_TITLE } from '../people/pane/host.ts';
import { createSealing } from '../people/write/seal-message.ts';
import { createKeptMap } from '../records/kept-map.ts';
import { listRoomRecords } from '../records/saved-room.ts';
import { forgetSavedRoom } from '../records/saved-rooms.ts';
import { publishToPublicRelays } from '../relays/public-publish.ts';
import type { RoomList } from '../rooms/list/room-list.ts';
import { isForgottenByAccount } from '../rooms/of-account/bookmark-store.ts';
import { privateChatPolicy } from './chat-invitation.ts';
import { chatRecordReader, writeChatRecord } from './chat-record.ts';
import { inboxesOf } from './inboxes-of.ts';
import { createPrivateChats, type PrivateChats } from './private-chats.ts';

export type PrivateChatNeeds = {
  readonly inbox: PageInbox;
  readonly known: KnownPeople;
  readonly list: Pick<RoomList, 'rooms'>;
};

/** Only an account can be written to. */
export function connectPrivateChats(
  person: SignedInPerson,
  page: Page,
  { inbox, known, list }: PrivateChatNeeds,
): PrivateChats {
  const { pubkey: me, records, account, reconnect } = person;
  const { clock, random, relays, largeRecords, window, linkBase } = page;
  const now = () => nowSeconds(clock);
  const signer = sealingSigner(me, { clock, account, reconnect });
  const createRoom = createRoomFlow({ store: records, clock, relays, participant: () => me, base: linkBase });

  const defaults = () => relays.configuration('default').flatMap(({ url, write }) => (write ? [url] : []));

  const channel = new BroadcastChannel(`quendle.private-chats.${me}`);
  person.onClose(() => channel.close());
  const chats = createPrivateChats(person, {
    account: me,
    clock,
    lock: page.lock,
    people: {
      ready: known.current?.opened ?? Promise.resolve(),
      isBlocked: known.isBlocked,
      isKnown: (pubkey) => inbox.current?.isKnown(pubkey) ?? false,
    },
    records: createKeptMap({
      records: largeRecords.of(me, 'private-chats'),
      channel,
      read: chatRecordReader(me, now),
      write: writeChatRecord,
    }),
    rooms: {
      saved: () => listRoomRecords(records),
      listed: () => list.rooms,
      isForgotten: (roomId) => isForgottenByAccount(records, roomId, me),
      async create(peer, called) {
        const name = known.nameOf(peer) ?? called ?? NO_TITLE;
        // where neither follows the other, nobody else's relay carries what they say
        if (!known.isContact(peer) && ownsNode(person)) {
          const { startChatOnNode } = await import('./chat-on-node.ts');
          return startChatOnNode(person, page, { peer, name });
        }
        const [theirs = [], mine = []] = await inboxesOf(inbox, peer, me);
        const chat = {
          policy: privateChatPolicy(me, peer),
          relays: conversationRelays({ theirs, mine, fallback: defaults() }),
        };
        const { access, link } = await createRoom({ name, asks: false, lifetime: null, chat }, person.signal);
        return { roomId: access.roomId, link };
      },
      discard(roomId) {
        forgetSavedRoom(records, roomId);
        relays.choices.forgetRoom(roomId);
      },
    },
    async seal(rumor, peer) {
      const sealed = await createSealing(rumor, peer)(
        { signer: sealing(signer, person), now: now(), random },
        () => {},
      );
      inbox.current?.skip(sealed.mine);
      return sealed;
    },
    async publish(event, reader) {
      const [found = []] = await inboxesOf(inbox, reader);
      await publishToPublicRelays({
        event,
        relays: found.length > 0 ? found : defaults(),
        isCurrent: person.current,
        openPool: (url) => relays.pool('nostr-message', [{ url, read: false, write: true }]),
      });
    },
  });
  window.addEventListener('online', chats.wake, { signal: person.signal });
  return chats;
}

/** Nothing is sealed any more for somebody who has gone. */
const sealing = (signer: ReturnType<typeof sealingSigner>, { current }: Pick<Person, 'current'>) => ({
  pubkey: signer.pubkey,
  encrypt: (peer: string, text: string) => signer.encrypt(peer, text, current),
  signEvent: (event: Parameters<typeof signer.signEvent>[0]) => signer.signEvent(event, current),
});
