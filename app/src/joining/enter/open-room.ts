import { type Attempt, runAttempt } from '../../../../lib/flow/attempt.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { type InvitationRetirement, RetiredInvitationError } from '../../../../lib/room/invitations/retirement.ts';
import { problemText } from '../../../../obrin-login/src/dialog/problem-text.ts';
import { createRoomContext, type RoomAccess, type RoomContext, type RoomPhase } from '../../open/room-context.ts';
import type { RoomStage } from '../../open/room-stage.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import { AdmissionCancelledError } from '../asking/join-request-model.ts';
import type { PairThisDevice } from '../asking/pair-this-device.ts';
import { asSentence } from '../door/door-model.ts';
import { keepAccessWhileOpen } from '../link/keep-access.ts';
import { type Pairing, takePairing } from '../link/pairing-link.ts';
import { type OpenedLink, UselessLinkError } from '../link/useless-link.ts';
import type { JoinHow } from './join-room.ts';
import type { createSavedCopies, SavedCopy } from './open-saved-copy.ts';

/** Trying again, or waiting, changes nothing. */
const isFinal = (error: unknown): boolean =>
  error instanceof UselessLinkError || error instanceof RetiredInvitationError;

const LINK_REPLACED = 'This room’s link has been replaced. Ask somebody in the room for the new one.';

export type OpenNeeds = {
  readonly stage: Pick<RoomStage, 'show' | 'bringBack' | 'close'>;
  readonly store: PersonStore;
  readonly clock: Clock;
  /** Gives the link by which this device knows the room already, or the same one back. */
  knownLink(link: string): string;
  loadLink(attempt: Attempt, room: OpenedLink, pairing: Pairing | null): Promise<RoomAccess>;
  /** For links that say that this is another device of a member. */
  readonly pairThisDevice: PairThisDevice;
  join(room: RoomContext, how: JoinHow): Promise<void>;
  /** How the person goes in without being asked. Null when they have to choose. */
  wayBackIn(room: RoomAccess, joinedAs: string | undefined): JoinHow | null;
  /** How it stands with a room that is over, or null for any other. */
  endedRoom(room: RoomContext): RoomPhase | null;
  /** For a member who was there before and cannot go straight back in. */
  readonly savedCopies: ReturnType<typeof createSavedCopies>;
  /** Whether the person waits at the door of the room to which this link leads. */
  isAskedFor(link: string): boolean;
  /** Its link says that the room was ended. */
  linkEnded(link: string, how: InvitationRetirement): void;
};

/**
 * Opens a link, also one of the room list, in place of what is on screen. A room that is still connecting gives way at once.
 * A member who was in the room before goes straight in; guests choose at the door.
 */
export function createOpenFlow(needs: OpenNeeds) {
  const { stage, store, loadLink, pairThisDevice, join, wayBackIn, savedCopies } = needs;
  /** What remains to be done in rooms that were opened with such a link. */
  const pairings = new WeakMap<RoomContext, Pairing>();
  /** Rooms whose people have said already that they want to go in. */
  const wanted = new WeakSet<RoomContext>();
  /** What people read while they ask to be let in again. */
  const copies = new WeakMap<RoomContext, SavedCopy>();

  function show(link: string, title: string): RoomContext {
    const room = createRoomContext(link, title);
    stage.show(room);
    return room;
  }

  async function load(room: RoomContext): Promise<void> {
    room.show({ at: 'opening' });
    try {
      const over = needs.endedRoom(room);
      if (over) return room.show(over);
      // a member who has to ask again reads what this device has kept, and asks from there
      const isNewCopy = !room.access && !pairings.has(room) && (await showCopy(room));
      if (isNewCopy && !wanted.has(room) && !needs.isAskedFor(room.link)) return;
      await runAttempt(room, async (attempt) => {
        // when only the pairing failed, this device need not be let in a second time
        const pairing = pairings.get(room) ?? null;
        const access = room.access ?? (await loadLink(attempt, room, pairing));
        if (!room.access) {
          room.load(access);
          room.onClose(keepAccessWhileOpen(needs, room));
        }
        const isPaired = pairing !== null && (await pairThisDevice(attempt, room, access, pairing));
        pairings.delete(room);
        if (isPaired) await join(room, { byNameAlone: false });
        else await enterOrAsk(room, access);
      });
    } catch (error) {
      if (error instanceof AdmissionCancelledError) {
        // a person who gives up keeps the saved copy
        const copy = copies.get(room);
        if (copy) room.show(copy);
        else stage.close(room);
        return;
      }
      console.error('room link failed:', error);
      const isRetired = error instanceof RetiredInvitationError;
      if (isRetired) needs.linkEnded(room.link, error.retirement);
      room.show((isRetired && needs.endedRoom(room)) || failed(room, error));
    }
  }

  /** Returns whether there is one that the person did not see yet. */
  async function showCopy(room: RoomContext): Promise<boolean> {
    const known = copies.get(room);
    const copy = known ?? (await savedCopies.whileAsking(room).catch(cannotRead));
    if (!copy) return false;
    copies.set(room, copy);
    room.show(copy);
    return !known;
  }

  function failed(room: RoomContext, error: unknown): RoomPhase {
    const copy = copies.get(room);
    if (!copy) return { at: 'failed', problem: problemText(error), isFinal: isFinal(error) };
    const problem = error instanceof RetiredInvitationError ? LINK_REPLACED : asSentence(problemText(error));
    return { ...copy, note: `${problem} ${copy.note}`, goOn: isFinal(error) ? null : 'asking' };
  }

  async function enterOrAsk(room: RoomContext, access: RoomAccess): Promise<void> {
    const joinedAs = loadSavedRoom(store, access.roomId)?.joinedAs;
    const wayBack = wayBackIn(access, joinedAs);
    const how = wayBack ?? (access.asked || wanted.has(room) ? { byNameAlone: false } : null);
    if (how) await join(room, how);
    else room.show((await savedCopies.withoutSigner(room, access)) ?? { at: 'door', problem: null });
  }

  return {
    /** Gives the room, unless it was open already. */
    async open(address: string, title: string, isWanted = false): Promise<RoomContext | null> {
      const { link: sent, pairing } = takePairing(address);
      const link = needs.knownLink(sent);
      if (!pairing && stage.bringBack(link)) return null;
      const room = show(link, title);
      if (pairing) pairings.set(room, pairing);
      if (isWanted) wanted.add(room);
      await load(room);
      return room;
    },
    /** A room that was just made here: the person is asked nothing. */
    async enterNew(link: string, access: RoomAccess, title: string): Promise<void> {
      const room = show(link, title);
      room.load(access);
      await join(room, { byNameAlone: false });
    },
    retry: load,
    /** For a member who reads a saved copy, once going back in takes no choice of theirs. */
    async comeBack(room: RoomContext): Promise<void> {
      if (room.phase.at !== 'saved' || !room.access) return;
      const how = wayBackIn(room.access, room.phase.participant);
      if (how) await join(room, how);
    },
  };
}

function cannotRead(error: unknown): null {
  console.warn('What this device has kept of a room could not be opened:', error);
  return null;
}
