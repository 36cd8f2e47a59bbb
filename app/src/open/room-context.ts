import type { ConversationLog } from '../../../lib/chat/conversation-log.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners, type Listeners } from '../../../lib/flow/listeners.ts';
import type { NodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import type { RoomPolicy } from '../../../lib/room/access/room-policy.ts';
import type { AskingDevice } from '../../../lib/room/epochs/introduction.ts';
import type { DelegatedAdmission } from '../../../lib/room/invitations/grant.ts';
import type { RoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import type { NodeRoom } from '../home-node/node-room.ts';
import type { SharedDesk } from '../home-node/shared-desk.ts';
import type { OwnerApproval } from '../records/approved-rooms.ts';
import type { PoolView } from '../relays/pool-view.ts';
import type { JoinRequest } from './join-request.ts';

/** What this device knows of a room before it is in: from its link, or from having made it. */
export type RoomAccess = {
  readonly roomId: string;
  readonly secret: Uint8Array;
  /** The key of the room's keeper. Null for a room without one: its old link carries the secret itself. */
  readonly authority: string | null;
  /** The invitation in the link, or null. */
  readonly invitation: RoomInvitation | null;
  /** The home node on which the room lives. */
  readonly node?: NodeRoomDescriptor | undefined;
  /** The key that signs for the invitation. A device that holds it keeps the link working. */
  readonly inviterSk: Uint8Array | null;
  /** A guest whom a member has let in may let others in for a while. This is their right to do so. */
  readonly delegate?: DelegatedAdmission['delegate'] | undefined;
  /** The link lets no guest in any more, and another device has the new one. */
  readonly isLinkOver?: boolean | undefined;
  readonly policy: RoomPolicy | null;
  readonly relays: readonly string[];
  readonly iceUrls: readonly string[];
  readonly name: string | null;
  readonly endsAt: Seconds | null;
  readonly destruct: boolean;
  readonly startedHere: boolean;
  /** The access that the owner gave to this device, in a room where they let each device in by hand. */
  readonly approved?: OwnerApproval | undefined;
  /** The epoch that the room had reached when a member let this device in. */
  readonly reached?: number | undefined;
  /** The person has just asked to be let in, and need not say once more that they want to. */
  readonly asked?: boolean;
};

/** What a room on a home node has beside its session. */
export type JoinedHome = {
  readonly room: NodeRoom;
  /** The desk at which one window of the program keeps the room. */
  readonly desk: SharedDesk;
};

export type JoinedRoom = {
  readonly session: RoomSession;
  readonly transport: PoolView;
  readonly home?: JoinedHome | null;
};

/** Where the person stands with the room; the main pane shows one screen for each. */
export type RoomPhase =
  | {
      readonly at: 'opening';
      /** The person's other device asks whether to add the one that shows these. */
      readonly pairingDigits?: string;
    }
  /** The person chooses how to go in. */
  | { readonly at: 'door'; readonly problem: string | null }
  /** A person who was in the room before stands at its door. Meanwhile they read what this device has kept. */
  | {
      readonly at: 'saved';
      readonly note: string;
      readonly roomId: string;
      readonly chat: ConversationLog;
      readonly participant: string;
      /** The person's key in the room from before they signed in. */
      readonly guest?: string | null;
      /** Whether the person comes back in by themselves, or has to be let in. Null when this link leads there no more. */
      readonly goOn: 'atDoor' | 'asking' | null;
    }
  /** The person waits for a member to let them in. */
  | { readonly at: 'asking'; readonly request: JoinRequest }
  | {
      readonly at: 'joining';
      readonly note: string;
      /** Ends the wait for the person's signer, in which they have to approve something. */
      readonly stopSigner?: () => void;
    }
  | { readonly at: 'joined' }
  /** The room has ended. What was said there can still be read. */
  | {
      readonly at: 'over';
      readonly note: string;
      readonly roomId: string;
      readonly chat: ConversationLog;
      readonly participant: string;
      readonly guest?: string | null;
    }
  /** The link could not be opened. `isFinal`: trying again will not help. */
  | { readonly at: 'failed'; readonly problem: string; readonly isFinal: boolean };

/** `owner`: of what the person knows as the room's keeper, such as who was removed. */
export type RoomChange = 'phase' | 'title' | 'logo' | 'link' | 'owner';

/** The link by which others come into a room, and what this device may do with it. */
export type LinkRights = Pick<RoomAccess, 'invitation' | 'inviterSk' | 'delegate' | 'isLinkOver'>;

/** What a device says of its owner when it asks for the room's keys. */
export type UnknownGuest = Pick<AskingDevice, 'participant' | 'device' | 'name'>;

/**
 * One opened room, from the click on it until it closes, on screen or off it. Everything that belongs to the room lives here,
 * with the way to undo it.
 */
export interface RoomContext extends Life {
  /** The link by which the room stands in the list. */
  readonly link: string;
  /** Null until the link has been read. */
  readonly access: RoomAccess | null;
  readonly joined: JoinedRoom | null;
  readonly phase: RoomPhase;
  readonly title: string;
  /** The room's logo. Null for none, and until its people are heard. */
  readonly logo: StillImage | null;

  load(access: RoomAccess): void;
  /** Gives the room another link, and wipes the keys of the one before. */
  changeLink(link: string, rights: LinkRights): void;
  /** Calls the room by another name than its link does, since its people have given it one. */
  rename(name: string): void;
  changeLogo(logo: StillImage | null): void;
  /** The record by which the person's account keeps the room has changed. */
  ownerChanged(): void;
  enter(joined: JoinedRoom): void;
  show(phase: RoomPhase): void;
  on(change: RoomChange, listener: () => void): () => void;
  /** Told of each device that has the room's secret although no member has let its owner in. */
  readonly unknownGuests: Listeners<[UnknownGuest]>;
}

/** Null until its link has been read. A room that can only be read has an id, too, and may have no access. */
export const roomIdOf = ({ access, phase }: Pick<RoomContext, 'access' | 'phase'>): string | null =>
  access?.roomId ?? ('roomId' in phase ? phase.roomId : null);

export function createRoomContext(openedWith: string, title: string): RoomContext {
  const life = createLife();
  const changes = {
    phase: createListeners(),
    title: createListeners(),
    logo: createListeners(),
    link: createListeners(),
    owner: createListeners(),
  };
  let link = openedWith;
  let access: RoomAccess | null = null;
  let name: string | null = null;
  let logo: StillImage | null = null;
  let joined: JoinedRoom | null = null;
  let phase: RoomPhase = { at: 'opening' };

  /** A room that has closed tells its listeners nothing more. */
  const tell = (change: RoomChange) => life.current() && changes[change].tell();

  function wipeLinkKeys(): void {
    wipe(access?.inviterSk);
    wipe(access?.delegate?.delegateSk);
  }

  life.onClose(() => {
    wipeLinkKeys();
    wipe(access?.secret);
    wipe(access?.approved?.epoch.secret);
  });

  const room: RoomContext = {
    ...life,
    get link() {
      return link;
    },
    get access() {
      return access;
    },
    get joined() {
      return joined;
    },
    get phase() {
      return phase;
    },
    get title() {
      return name ?? access?.name ?? title;
    },
    get logo() {
      return logo;
    },
    load(next) {
      access = next;
      tell('title');
    },
    changeLink(next, { invitation, inviterSk, delegate, isLinkOver }) {
      if (!access) return;
      wipeLinkKeys();
      link = next;
      access = { ...access, invitation, inviterSk, delegate, isLinkOver };
      tell('link');
    },
    rename(next) {
      if (next === room.title) return;
      name = next;
      tell('title');
    },
    changeLogo(next) {
      if (next?.sha256 === logo?.sha256) return;
      logo = next;
      tell('logo');
    },
    ownerChanged: () => tell('owner'),
    enter(next) {
      joined = next;
      room.show({ at: 'joined' });
    },
    show(next) {
      phase = next;
      tell('phase');
    },
    on: (change, listener) => changes[change].add(listener),
    unknownGuests: createListeners(),
  };
  return room;
}
