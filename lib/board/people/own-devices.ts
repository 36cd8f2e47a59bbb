import { wipe } from '../../crypto/bytes.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { boardScope } from '../encoding/scope.ts';
import { readNotePairs } from '../notes/note-pairs.ts';
import { type BoardList, THIS_DEVICE } from '../saved-list/board-list.ts';
import { listDeviceBoards } from '../store/boards-here.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { BoardRows } from '../store/rows.ts';
import type { SignedRow } from '../store/sent-rows.ts';
import { decodeBoardContent } from '../wire/seal.ts';
import { approvedDeviceOf, readRevocations } from './revocations.ts';

/** A device for which the person has vouched, as far as this one knows. */
export type ApprovedDevice = {
  readonly device: string;
  readonly label: string;
  readonly isThis: boolean;
  readonly isRevoked: boolean;
  /** Their word for it, with which they can take it back. */
  readonly credential: NostrEvent;
};

/**
 * This device comes first. The others have written on a board that is here, or stand in `labels` of the person's saved list. On each board one
 * event a device is opened: a large one has tens of thousands.
 */
export async function listApprovedDevices(
  database: PlosketDatabase,
  person: string,
  labels: BoardList['labels'] = [],
): Promise<readonly ApprovedDevice[]> {
  const { own, kept, revoked } = await database.read(['device'], async ({ device }) => {
    const own = String((await device.get('identity:key:device'))?.pubkey);
    return {
      own,
      kept: readEvent((await device.get(`identity:credential:${person}:${own}`))?.credential),
      revoked: new Set((await readRevocations(device, person)).map((each) => each.device)),
    };
  });
  const found = [kept, ...labels.map(({ credential = null }) => credential)];
  for (const { boardId } of await listDeviceBoards(database, { person, device: own })) {
    const heard = database.read(['device', 'epochs', 'registry', 'signed'], (all) =>
      readHeardCredentials(all.ofBoard(boardId), boardId, person),
    );
    found.push(...(await heard));
  }

  const latest = new Map<string, NostrEvent>();
  for (const credential of found) {
    const device = credential && approvedDeviceOf(credential, person);
    if (device && credential.created_at >= (latest.get(device)?.created_at ?? 0)) latest.set(device, credential);
  }
  function labelOf(device: string): string {
    const label = labels.find((each) => each.device === device)?.label;
    return label && label !== THIS_DEVICE ? label : `Device ${device.slice(0, 8)}`;
  }
  return [...latest]
    .map(([device, credential]) => ({
      device,
      label: device === own ? THIS_DEVICE : labelOf(device),
      isThis: device === own,
      isRevoked: revoked.has(device),
      credential,
    }))
    .sort((a, b) => Number(b.isThis) - Number(a.isThis) || (a.device < b.device ? -1 : 1));
}

async function readHeardCredentials(rows: BoardRows, boardId: string, person: string) {
  const epoch = (await rows.all('epochs')).at(-1)?.epoch ?? 0;
  const notes = await readNotePairs(rows, boardId, epoch);
  const credentials: (NostrEvent | null)[] = [];
  for (const { device } of await rows.all('registry', person)) {
    const [noteId] = notes.find((each) => each.participant === person && each.device === device)?.ids ?? [];
    const isOfDevice = (row: SignedRow) =>
      row.origin === 'remote' && row.participant === person && row.device === device;
    // what each device says of its board is found at once, and nearly all have said something
    const row = noteId ? await rows.get('signed', noteId) : (await rows.all('signed')).find(isOfDevice);
    credentials.push(row ? await readSenderCredential(rows, row) : null);
  }
  return credentials;
}

/** Reads the person's credential for a device, which comes with each of its events. */
async function readSenderCredential(rows: BoardRows, row: SignedRow): Promise<NostrEvent | null> {
  const epoch = await rows.get('epochs', row.epoch);
  if (!epoch || row.origin !== 'remote') return null;
  const { key } = boardScope(epoch.keys, row.boardId, 'update');
  const content = decodeBoardContent(row.event.content, key, row.event.kind);
  wipe(key);
  return content.ok ? readEvent(content.value.cred) : null;
}
