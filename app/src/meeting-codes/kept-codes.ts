import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import { invitationOf } from '../../../lib/home-node/any-link.ts';
import { deriveInvitationId } from '../../../lib/room/invitations/invitation-keys.ts';
import { normaliseMeetingCode } from '../../../lib/words/meeting-code.ts';
import { generatePasswordWords, normalisePasswordWords } from '../../../lib/words/password-words.ts';
import type { Page } from '../open/page.ts';
import { readAllRecords, readRecord, unlessSealed, writeRecord } from '../records/records.ts';
import { isRoomOver, loadSavedRoom } from '../records/saved-room.ts';
import { allPersonStores } from '../records/stores.ts';
import type { GivenCode, MeetingCodeService } from './code-service.ts';
import { isToken } from './http-service.ts';
import { sealMeetingLink } from './sealed-link.ts';
import { meetingCodeExpiry } from './short-link.ts';

/** A code for a room that was started on this device. */
export type KeptCode = GivenCode & {
  readonly roomId: string;
  /** Open its link. Null where the service can read that. */
  readonly words: string | null;
};

export type MeetingCodes = {
  /** For the link with this invitation, while it is good. */
  of(invitationId: string): KeptCode | null;
  /** Gets one. `isCurrent` says at its end whether the room still has the link. */
  get(wanted: WantedCode, isCurrent: () => boolean): Promise<void>;
  /** Lets codes end whose room has ended, was forgotten, or has another link. What the service does not hear waits. */
  endOld(): Promise<void>;
};

export type WantedCode = {
  readonly link: string;
  readonly invitationId: string;
  readonly roomId: string;
  /** Null where the room lasts. */
  readonly endsAt: Seconds | null;
  readonly hasPassword: boolean;
};

export type MeetingCodesNeeds = Pick<Page, 'storage' | 'store' | 'clock' | 'lock'> & {
  readonly service: MeetingCodeService;
};

const KEPT = 'quendle.meeting-code.v1.';
const ENDING = 'quendle.meeting-code-retire.v1';
const LOCK = 'quendle.meeting-codes';

/**
 * The program may be killed at any moment, and no code may go on leading to a room that nobody can find it for. So a new one
 * stands among those that are to end until its record is written, and an old one does before its record goes. Of those, only the
 * codes end that no living room has.
 */
export function createMeetingCodes({ storage, store, clock, lock, service }: MeetingCodesNeeds): MeetingCodes {
  const isGood = ({ expires }: GivenCode) => expires > nowSeconds(clock);

  const ending = () => (readRecord(store, ENDING, readList) ?? []).filter(isGood);
  function writeEnding(codes: readonly KeptCode[]): void {
    if (codes.length > 0) writeRecord(store, ENDING, codes);
    else if (store.get(ENDING) !== null) store.remove(ENDING);
  }
  const without = (code: string) => ending().filter((each) => each.code !== code);

  /** Also for a room whose record cannot be read now. */
  const isLiving = (roomId: string, invitationId: string) =>
    [...allPersonStores(storage).values()].some((records) =>
      unlessSealed(() => {
        const room = loadSavedRoom(records, roomId);
        const invitation = room && !isRoomOver(room, nowSeconds(clock)) ? invitationOf(room.link) : null;
        return invitation !== null && deriveInvitationId(invitation) === invitationId;
      }, true),
    );

  async function endOld(): Promise<void> {
    const living = new Set<string>();
    for (const { id, value } of readAllRecords(store, KEPT, readKept)) {
      // another version may know what it says
      if (!value) continue;
      if (isGood(value) && isLiving(value.roomId, id)) {
        living.add(value.code);
        continue;
      }
      if (isGood(value)) writeEnding([...without(value.code), { ...value, words: null }]);
      store.remove(KEPT + id);
    }
    for (const { code, deleteToken } of ending()) {
      const isOver = living.has(code) || (await service.remove(code, deleteToken).catch(() => false));
      if (isOver) writeEnding(without(code));
    }
    // what has run out goes as well
    writeEnding(ending());
  }

  const of = (invitationId: string) => {
    const kept = readRecord(store, KEPT + invitationId, readKept);
    return kept && isGood(kept) ? kept : null;
  };

  async function get(wanted: WantedCode, isCurrent: () => boolean): Promise<void> {
    const { link, invitationId, roomId, endsAt, hasPassword } = wanted;
    // another window was faster
    if (of(invitationId)) return;
    const until = meetingCodeExpiry(endsAt, nowSeconds(clock));
    const reserved = hasPassword ? await service.allocate(until) : null;
    const { code, expires, deleteToken } = reserved ?? (await service.create(link, until));
    const words = reserved && generatePasswordWords();
    const made: KeptCode = { code, expires, deleteToken, roomId, words };
    try {
      writeEnding([...without(code), { ...made, words: null }]);
    } catch (error) {
      // nobody would find it again
      await service.remove(code, deleteToken).catch(() => false);
      throw error;
    }
    if (reserved && words) {
      await service.upload(code, reserved.uploadToken, await sealMeetingLink({ link, words, code, expires }));
    }
    if (!isCurrent()) throw new Error('The room link changed. Get a new code for the new link.');
    writeRecord(store, KEPT + invitationId, made);
    writeEnding(without(code));
  }

  return {
    of,
    get: (wanted, isCurrent) => lock(LOCK, () => get(wanted, isCurrent)),
    endOld: () => lock(LOCK, endOld),
  };
}

function readKept(value: unknown): KeptCode | null {
  if (!isRecord(value) || !isHexKey(value.roomId) || !isWholeNumber(value.expires)) return null;
  const { roomId, expires, deleteToken } = value;
  const code = typeof value.code === 'string' ? normaliseMeetingCode(value.code) : null;
  const words = typeof value.words === 'string' ? normalisePasswordWords(value.words) : null;
  if (!code || !isToken(deleteToken) || (words === null && typeof value.words === 'string')) return null;
  return { code, expires, deleteToken, roomId, words };
}

const readList = (value: unknown): readonly KeptCode[] | null =>
  Array.isArray(value) ? value.map(readKept).filter((each) => each !== null) : null;
