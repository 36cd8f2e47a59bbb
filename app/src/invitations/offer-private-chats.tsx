import { messageOf } from '../../../lib/message-of.ts';
import { formatShortTime } from '../../../lib/ui/dates.ts';
import type { SignedInPerson } from '../account/while-signed-in.ts';
import type { JoinChoices } from '../calls/join-choices.ts';
import type { WaysIn } from '../joining/ways-in.ts';
import type { Page } from '../open/page.ts';
import { type ChosenPerson, NO_TITLE, type PeopleOffers } from '../people/pane/host.ts';
import type { PersonPicture } from '../pictures/people-pictures.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { rememberRoom } from '../records/saved-rooms.ts';
import type { PrivateChat } from './find-chats.ts';
import { ChatInvitationsList, type ShownInvitation } from './invitations-list.tsx';
import { type MetInRoomNeeds, metInRoom } from './met-in-room.ts';
import type { PrivateChats } from './private-chats.ts';
import { type RoomsToShareNeeds, type RoomToShare, roomsToShare } from './rooms-to-share.ts';

/** What is done in the room on screen. */
export type InShownRoom = {
  joinCall(choices: JoinChoices): void;
  /** Has the person and somebody else read words to each other. */
  compareWords(participant: string, name: string): void;
  /** Lets the person choose one of their rooms for somebody. */
  inviteToRoom(participant: string, name: string): void;
};

export type ChatOfferNeeds = {
  readonly offers: PeopleOffers;
  readonly chats: PrivateChats;
  readonly ways: Pick<WaysIn, 'open'>;
  readonly list: RoomsToShareNeeds['list'];
  /** The listener is told when there may be other people in the rooms of the list. */
  onRooms(listener: () => void): () => void;
  readonly known: MetInRoomNeeds['known'];
  showChats(): void;
  readonly inShownRoom: InShownRoom;
  /** Null for strangers: they do not choose what stands here. */
  looksOf(pubkey: string): { readonly name: string | null; readonly picture: PersonPicture | null } | null;
  block(pubkey: string): Promise<void>;
};

const NOT_OPEN = 'The private chat did not open. Try again.';
const STILL_OPENING = 'The private chat is still opening. Try Check words together again in a moment.';
/** A signer may have to be asked. */
const LONGEST_ENTRY_MS = 15_000;

/** What private chats add to somebody in People. */
export function offerPrivateChats(person: SignedInPerson, page: Page, needs: ChatOfferNeeds): void {
  const { offers, chats, ways, list, onRooms, known, showChats, inShownRoom, looksOf, block } = needs;
  const { records } = person;
  const { clock, stage } = page;

  function show({ roomId, link, sentAt, isSaved }: PrivateChat, name: string): void {
    if (!isSaved) rememberRoom(records, { roomId, link, name, openedAt: sentAt, startsAt: sentAt, invited: true });
    showChats();
    ways.open(link, name, true);
  }

  /** Resolves when the person is in the room, and gives false when they are not for a while. */
  function entered(roomId: string): Promise<boolean> {
    const isIn = () => stage.shown?.joined != null && stage.shown.access?.roomId === roomId;
    if (isIn()) return Promise.resolve(true);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const stopWaiting = clock.later(() => resolve(false), LONGEST_ENTRY_MS);
    // behind the parts of the room, which listen too
    const stopListening = stage.onEntered(() => queueMicrotask(() => isIn() && resolve(true)));
    return promise.finally(() => {
      stopWaiting();
      stopListening();
    });
  }

  async function open({ pubkey, name }: ChosenPerson): Promise<PrivateChat> {
    const chat = await chats.start(pubkey, name);
    show(chat, name);
    return chat;
  }

  const roomsWith = (pubkey: string) =>
    roomsToShare(
      { list, records, clock },
      { own: person.pubkey, other: pubkey, place: chats.with(pubkey)?.roomId ?? null },
    ).toSorted((a, b) => a.title.localeCompare(b.title));

  function leadTo({ room: { roomId, link }, title }: RoomToShare) {
    const open = () => {
      showChats();
      ways.open(link, title);
    };
    return { roomId, title, open };
  }

  /** What fails is said beside the button. */
  const outcome = async (work: () => Promise<string | null>): Promise<string | null> => {
    try {
      return await work();
    } catch (error) {
      console.warn('A private chat did not open:', error);
      return messageOf(error) || NOT_OPEN;
    }
  };

  const met = (pubkey: string) => metInRoom({ list, known, own: person.pubkey }, pubkey);

  const shown = (): readonly ShownInvitation[] =>
    chats.invitations.map(({ roomId, sender, sentAt }) => {
      const { name = null, picture = null } = looksOf(sender) ?? {};
      const time = formatShortTime(sentAt, clock.nowMs());
      return { roomId, sender, name, picture, time, met: name === null ? met(sender) : null };
    });

  const isStranger = (pubkey: string) => !chats.isKnown(pubkey) && met(pubkey) === null;
  /** People who invite the person, and are strangers until the rooms have told who is there. */
  let strangers: readonly string[] = [];
  function changed(): void {
    strangers = chats.invitations.map(({ sender }) => sender).filter(isStranger);
    offers.changed();
  }

  offers.add(person, {
    privateChats() {
      const people = chats.people();
      return new Map(
        people.map(([pubkey, chat]) => {
          const { name: called = null, chatLabel } = loadSavedRoom(records, chat.roomId) ?? {};
          const title = chatLabel ?? called ?? NO_TITLE;
          return [pubkey, { title, called, open: () => show(chat, title) }];
        }),
      );
    },
    invitePrivateChat: (who, tellThem) =>
      outcome(async () => {
        const isNew = chats.with(who.pubkey) === null;
        await open(who);
        if (isNew) tellThem();
        return null;
      }),
    invite: (who, tellThem) =>
      outcome(async () => {
        const isNew = chats.with(who.pubkey) === null;
        const { roomId } = await open(who);
        if (!(await entered(roomId))) return NOT_OPEN;
        if (isNew) tellThem();
        inShownRoom.inviteToRoom(who.pubkey, who.name);
        return null;
      }),
    sharedRooms: (pubkey) =>
      roomsWith(pubkey)
        .filter(({ isThere }) => isThere)
        .map(leadTo),
    metInRoom: met,
    sentInvitations: (pubkey) =>
      roomsWith(pubkey)
        .filter(({ isInvited }) => isInvited)
        .map((each) => ({ ...leadTo(each), joined: each.isThere, at: each.invitedAt })),
    call: (who, video) =>
      outcome(async () => {
        const { roomId } = await open(who);
        if (!(await entered(roomId))) return NOT_OPEN;
        inShownRoom.joinCall({ mic: true, camera: video, relayOnly: false });
        return null;
      }),
    checkWords: (who) =>
      outcome(async () => {
        const { roomId } = await open(who);
        if (!(await entered(roomId))) return STILL_OPENING;
        inShownRoom.compareWords(who.pubkey, who.name);
        return null;
      }),
    invitationsWaiting: () => chats.invitations.filter(({ sender }) => !isStranger(sender)).length,
    invitations: () => (
      <ChatInvitationsList
        invitations={shown()}
        retry={chats.isLate ? chats.wake : null}
        actions={{
          accept: async ({ sender, name, met }) =>
            void (await open({ pubkey: sender, name: name ?? met?.name ?? NO_TITLE })),
          decline: ({ roomId }) => chats.decline(roomId),
          async declineAndBlock({ roomId, sender }) {
            await chats.decline(roomId);
            await block(sender);
          },
        }}
      />
    ),
  });
  person.onClose(chats.onChange(changed));
  person.onClose(onRooms(() => strangers.some((pubkey) => !isStranger(pubkey)) && changed()));
  void chats.opened.then(() => person.current() && changed());
}
