import { wipe } from '../../crypto/bytes.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import { readNotePairs } from '../notes/note-pairs.ts';
import type { BoardTurn } from '../ports.ts';
import type { BoardActivity } from '../session/activity.ts';
import type { SignedRow } from '../store/sent-rows.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { reassembleMemberNoteParts } from '../wire/whole-parts.ts';
import type { PeerNote } from './peer-standing.ts';

type KeptNote = Extract<SignedRow, { readonly origin: 'remote' }>;

/** Gives the latest note of each device. Needs the stores `device` and `signed`. */
export function createNoteReader() {
  /** Opening one takes longer than looking whether there is a newer one. */
  let opened: ReadonlyMap<string, PeerNote> = new Map();

  return async ({ rows }: Pick<BoardTurn, 'rows'>, activity: BoardActivity): Promise<readonly PeerNote[]> => {
    const notes = new Map<string, PeerNote>();
    for (const { ids } of await readNotePairs(rows, activity.boardId, activity.epoch)) {
      const parts = (await Promise.all(ids.map((id) => rows.get('signed', id)))).filter(isLatest);
      const mark = parts.map(({ eventId }) => eventId).join();
      const note = opened.get(mark) ?? openNote(parts, activity);
      if (note) notes.set(mark, note);
    }
    opened = notes;
    return [...notes.values()];
  };
}

const isLatest = (row: SignedRow | undefined): row is KeptNote =>
  row?.origin === 'remote' && row.note?.latest === true && row.note.complete;

function openNote(parts: readonly KeptNote[], { boardId, epochKeys, rekeyCreatedAt }: BoardActivity): PeerNote | null {
  const [first] = parts;
  if (!first) return null;
  const { participant: person, device, createdAt: at } = first;
  const scope = boardScope(epochKeys, boardId, 'update');
  const expected = { kind: BOARD_UPDATE_KIND, boardId, epoch: epochKeys, scope, rekeyCreatedAt, now: at } as const;
  const payloads = parts.flatMap(({ event }) => {
    const checked = checkBoardEvent(event, { ...expected, isVerified: true });
    return checked.status === 'accepted' && checked.type === 'm' ? [checked.payload] : [];
  });
  wipe(scope.key);
  const whole = reassembleMemberNoteParts(payloads);
  return whole.ok && whole.value.stateVector
    ? { person, device, at, sv: whole.value.stateVector, dg: whole.value.dg }
    : null;
}
