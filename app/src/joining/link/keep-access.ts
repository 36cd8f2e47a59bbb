import { type Clock, every, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { RoomAccess, RoomContext } from '../../open/room-context.ts';
import { keepAdmission, keepAdmissionInWindow } from '../../records/kept-admissions.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';

type Needs = { readonly store: PersonStore; readonly clock: Clock };

const AGAIN_MS = 60 * 60 * 1000;

/**
 * So that the room opens again without asking a member: in this window always, and later as the person chose. Where they chose
 * nothing, only being let in counts, and not each visit.
 */
export function keepAccess({ store, clock }: Needs, access: RoomAccess): void {
  const { roomId, invitation, secret, endsAt, destruct, delegate, reached, asked } = access;
  // an old link carries the secret itself, and what a room's owner approved has a record of its own
  if (!invitation || !(invitation.persistent || delegate)) return;
  const saved = loadSavedRoom(store, roomId);
  // forgotten meanwhile, perhaps on another device
  if (!saved) return;
  const ends = endsAt ?? undefined;
  const admission = { roomSecret: secret, ends, destruct: destruct || undefined, delegate, reached };
  keepAdmissionInWindow(store, invitation, admission);
  const isKept = saved.endedAt === undefined && (saved.keep ?? asked);
  if (isKept) keepAdmission(store, invitation, admission, nowSeconds(clock));
}

/** For a room that stays open longer than an admission holds. Gives the end of that. */
export const keepAccessWhileOpen = (needs: Needs, room: Pick<RoomContext, 'access'>): (() => void) =>
  every(needs.clock, AGAIN_MS, () => {
    try {
      if (room.access) keepAccess(needs, { ...room.access, asked: false });
    } catch (error) {
      console.warn('The way back into a room could not be kept anew:', error);
    }
  });
