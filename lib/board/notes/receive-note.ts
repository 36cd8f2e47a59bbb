import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { devicePrefix } from '../encoding/client-ids.ts';
import {
  openContext,
  RECEIVE_STORES,
  type ReceiveContext,
  type ReceiveNeeds,
  type ReceiveSource,
} from '../receive/context.ts';
import { noteDevice } from '../receive/note-device.ts';
import { chargeRate } from '../receive/rates.ts';
import type { SignedRow } from '../store/sent-rows.ts';
import type { MemberNotePart } from '../wire/payloads.ts';
import { reassembleMemberNoteParts } from '../wire/whole-parts.ts';
import { type NotePair, type NotePart, readNotePairs, selectNotePair, writeNotePairs } from './note-pairs.ts';

export type NoteResult = {
  readonly status:
    | 'stored'
    /** The note was dealt with, and tells nothing that is kept. */
    | 'settled'
    | 'duplicate'
    | 'refused'
    | 'rate-dropped'
    /** The note may count later. */
    | 'deferred';
  readonly reason?: string;
};

type RemoteRow = Extract<SignedRow, { readonly origin: 'remote' }>;

/** An event with a note, and who sent it. */
type ArrivedNote = Pick<NotePair, 'participant' | 'device'> & {
  readonly event: NostrEvent;
  readonly credentialExpiresAt: number;
  readonly payload: MemberNotePart;
  readonly relay: string;
};

/** For how many devices of one person notes are kept, and for how many of all who are no listed members. */
const MOST_OF_PERSON = 4;
const MOST_UNLISTED = 256;

/** Takes in what another device says it has of the board. Throws only when nothing can be stored. */
export async function receiveMemberNote(
  needs: ReceiveNeeds,
  received: unknown,
  { epoch, relay }: ReceiveSource,
): Promise<NoteResult> {
  const event = readEvent(received);
  if (!event) return refused('event cannot be cloned for durable receiver');
  return needs.session.turn([...RECEIVE_STORES, 'device'], async (turn) => {
    const context = await openContext(needs, turn, epoch);
    if (typeof context === 'string') return deferred(context);
    const standing = await turn.rows.get('relays', relay);
    if (!standing?.receiverEpochs.includes(epoch)) {
      return deferred('relay is not in authenticated current/grace policy');
    }
    const checked = context.check(event, false);
    if (checked.status === 'refused') return refused(checked.reason);
    if (checked.type !== 'm') return refused('not a member note');
    if (checked.status === 'held') return deferred('future-dated');
    const { participant, device, credentialExpiresAt, payload } = checked;
    if (device === context.device) return refused('own note');
    return judge(context, { event, participant, device, credentialExpiresAt, payload, relay });
  });
}

async function judge(context: ReceiveContext, note: ArrivedNote): Promise<NoteResult> {
  const { turn, boardId, epoch, view } = context;
  const { event, participant, relay } = note;
  const known = await turn.rows.get('signed', event.id);
  const isSame = known?.origin === 'remote' && JSON.stringify(known.event) === JSON.stringify(event);
  if (known && !isSame) return refused('event id has conflicting signed bytes');
  if (epoch !== turn.counters.currentEpoch) return { status: 'settled' };
  if (isSame) {
    if (!known.relays.includes(relay)) await turn.rows.put('signed', { ...known, relays: [...known.relays, relay] });
    return { status: 'duplicate' };
  }
  if (!view.current) return deferred('missing-record');
  if (view.current.mode === 'approve' && !view.current.members.includes(participant)) {
    return refused('person is not approved');
  }
  if (!(await chargeRate(turn.rows, boardId, note))) {
    await turn.rows.put('signed', rowOf(context, note, 'rate-dropped'));
    return { status: 'rate-dropped' };
  }
  return keep(context, note);
}

async function keep(context: ReceiveContext, note: ArrivedNote): Promise<NoteResult> {
  const { boardId, epoch, turn } = context;
  const { rows } = turn;
  const { event, participant, device } = note;
  const pairs = await readNotePairs(rows, boardId, epoch);
  const isOfSender = (pair: NotePair) => pair.participant === participant && pair.device === device;
  const pair = pairs.find(isOfSender);
  if (!pair && !(await hasRoom(context, pairs, note))) return { status: 'settled' };
  await noteDevice(context, note);

  const arrived = rowOf(context, note, 'note');
  const stored = await Promise.all((pair?.ids ?? []).map((id) => rows.get('signed', id)));
  const before = stored.filter((row): row is RemoteRow => row?.origin === 'remote' && row.status === 'note');
  const { sh, dg, i, of } = note.payload;
  const candidate = { ...placeOf(arrived), sh, dg, i, of, first: false };
  const selection = selectNotePair(before.flatMap(toPart), candidate);
  const { first, isComplete } = selection;
  const isWhole = isComplete && areOneNote(context, selection.latest, before, note);
  const latest = isComplete && !isWhole ? [] : selection.latest;

  const kept: string[] = [];
  for (const row of [...before, arrived]) {
    const { eventId } = row;
    const [isFirst, isLatest] = [eventId === first, latest.includes(eventId)];
    const said = row === arrived ? { sh, dg, i, of } : row.note;
    if (said && (isFirst || isLatest)) {
      const flags = { first: isFirst, latest: isLatest, complete: isLatest && isWhole };
      await rows.put('signed', { ...row, note: { ...said, ...flags } });
      kept.push(eventId);
    } else if (row !== arrived) await rows.delete('signed', eventId);
  }
  const others = pairs.filter((each) => !isOfSender(each));
  await writeNotePairs(rows, boardId, epoch, [...others, { participant, device, ids: kept }]);
  return { status: kept.includes(event.id) ? 'stored' : 'settled' };
}

/**
 * Whether there is room for a note. A member can make any number of devices; those that came along from the epoch before have places of
 * their own.
 */
async function hasRoom(
  { turn, boardId, epoch, view }: ReceiveContext,
  pairs: readonly NotePair[],
  { participant, device }: ArrivedNote,
): Promise<boolean> {
  const members = view.current?.members ?? [];
  if (!members.includes(participant)) {
    return pairs.filter((pair) => !members.includes(pair.participant)).length < MOST_UNLISTED;
  }
  const prefix = devicePrefix(device);
  const carried = view.priorClosings?.find((cut) => cut.epoch === epoch - 1)?.keep ?? [];
  const row = await turn.rows.device.get(`keeper:carried-owners:${boardId}:${epoch}`);
  const owners = new Map((row?.owners ?? []) as readonly (readonly [prefix: string, people: readonly string[]])[]);
  const isCarried = carried.includes(prefix) && (owners.get(prefix)?.includes(participant) ?? true);
  const isRival = isCarried
    ? (pair: NotePair) => devicePrefix(pair.device) === prefix
    : (pair: NotePair) => pair.participant === participant;
  return pairs.filter(isRival).length < MOST_OF_PERSON;
}

/** Whether the parts that say to be one note fit together. */
function areOneNote(
  context: ReceiveContext,
  latest: readonly string[],
  before: readonly RemoteRow[],
  { event, payload }: ArrivedNote,
): boolean {
  const parts = latest.flatMap((id) => {
    if (id === event.id) return [payload];
    const row = before.find(({ eventId }) => eventId === id);
    const checked = row && context.check(row.event, true);
    return checked?.status === 'accepted' && checked.type === 'm' ? [checked.payload] : [];
  });
  return parts.length === latest.length && reassembleMemberNoteParts(parts).ok;
}

function rowOf(
  { boardId, epoch, now }: ReceiveContext,
  { event, participant, device, relay }: ArrivedNote,
  status: 'note' | 'rate-dropped',
): RemoteRow {
  return {
    boardId,
    eventId: event.id,
    epoch,
    origin: 'remote',
    event,
    participant,
    device,
    status,
    relays: [relay],
    createdAt: event.created_at,
    receivedAt: Math.floor(now / 1000),
  };
}

const placeOf = ({ eventId, createdAt, receivedAt }: RemoteRow) => ({ eventId, createdAt, receivedAt });

const toPart = (row: RemoteRow): readonly NotePart[] => (row.note ? [{ ...placeOf(row), ...row.note }] : []);

const refused = (reason: string): NoteResult => ({ status: 'refused', reason });
const deferred = (reason: string): NoteResult => ({ status: 'deferred', reason });
