import type { ComponentChild } from 'preact';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';

/** Whom the person has chosen in People. */
export type ChosenPerson = {
  readonly pubkey: string;
  /** The name in the list: for a stranger, the short npub. */
  readonly name: string;
};

/** Gives the sentence to show, or null when all went well. */
export type Outcome = Promise<string | null>;

/** Tells a person in a Nostr message that they were invited. */
export type TellThem = () => void;

export type ChatWithPerson = {
  readonly title: string;
  /** What the other one was called there, whatever the person calls the chat. */
  readonly called?: string | null;
  open(): void;
};

/** The title of a private chat that tells nothing of who is there. */
export const NO_TITLE = 'Private chat';

/** What a person calls themselves in a room of the acting person’s, with the key where the name is another one’s as well. */
export type MetInRoom = { readonly name: string; readonly room: string };

export type SharedRoom = { readonly roomId: string; readonly title: string; open(): void };

/** A room to which the person has invited another one. */
export type SentInvitation = SharedRoom & {
  /** They are there, or have written. */
  readonly joined: boolean;
  /** Null when it is not known. */
  readonly at: Seconds | null;
};

/**
 * What can be done with people besides writing to them. Each subject of the program offers its own, and what no subject offers
 * has no control on screen.
 */
export type PeoplePaneHost = {
  /** All private chats of the account, by the other person's key. */
  privateChats(): ReadonlyMap<string, ChatWithPerson>;
  /** Opens the private chat with a person, or starts one. */
  invitePrivateChat(person: ChosenPerson, tellThem: TellThem): Outcome;
  /** Invites a person to one of the acting person’s rooms. */
  invite(person: ChosenPerson, tellThem: TellThem): Outcome;
  call(person: ChosenPerson, video: boolean): Outcome;
  sharedRooms(pubkey: string): readonly SharedRoom[];
  sentInvitations(pubkey: string): readonly SentInvitation[];
  /** How the acting person knows a stranger. Null for one whom they have met in no room. */
  metInRoom(pubkey: string): MetInRoom | null;
  /** The private chats to which others have invited the person: what stands below the list. */
  invitations(): ComponentChild;
  /** How many of them come from people whom the person knows, or has met in a room. They wait as unread messages do. */
  invitationsWaiting(): number;
  checkWords(person: ChosenPerson): Outcome;
  pasteCard(): void;
  showMyCard(): void;
  linkObrin(): void;
};

/** What is offered at the moment. */
export interface PeopleOffers {
  readonly current: Partial<PeoplePaneHost>;
  /** Its private chats, which are asked for often. */
  readonly chats: ReadonlyMap<string, ChatWithPerson>;
  /** Holds as long as the life lasts. */
  add(life: Pick<Life, 'onClose'>, offers: Partial<PeoplePaneHost>): void;
  /** To be called when an offer would answer something else than before. */
  changed(): void;
  onChange(listener: () => void): () => void;
}

export function createPeopleOffers(): PeopleOffers {
  const changes = createListeners('people offers');
  const all = new Set<Partial<PeoplePaneHost>>();
  let current: Partial<PeoplePaneHost> = {};
  let chats: ReadonlyMap<string, ChatWithPerson> | null = null;

  function changed(): void {
    chats = null;
    changes.tell();
  }

  function update(): void {
    current = Object.assign({}, ...all);
    changed();
  }

  return {
    get current() {
      return current;
    },
    get chats() {
      chats ??= current.privateChats?.() ?? new Map();
      return chats;
    },
    add(life, offers) {
      all.add(offers);
      life.onClose(() => {
        all.delete(offers);
        update();
      });
      update();
    },
    changed,
    onChange: changes.add,
  };
}
