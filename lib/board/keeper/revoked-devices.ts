import type { BoardRows } from '../store/rows.ts';

type Device = { readonly participant: string; readonly device: string };

/** The most revoked devices in one epoch. No board has as many. */
const MOST_REVOKED = 1024;

const rowId = (boardId: string, epoch: number) => `revoked:${boardId}:${epoch}`;

/** The name of a device of one person. Revoking it says nothing of the same device in the hands of another person. */
const nameOf = ({ participant, device }: Device) => `${participant}:${device}`;

/** Which devices their owners have taken back while the board was in the epoch. */
export async function readRevokedDevices({ device }: BoardRows, boardId: string, epoch: number) {
  const targets = (await device.get(rowId(boardId, epoch)))?.targets;
  return new Set(Array.isArray(targets) ? (targets as readonly string[]) : []);
}

/** Gives null when it was known, and false when there are too many. */
export async function noteRevokedDevice(rows: BoardRows, boardId: string, epoch: number, target: Device) {
  const known = await readRevokedDevices(rows, boardId, epoch);
  if (known.has(nameOf(target))) return null;
  if (known.size >= MOST_REVOKED) return false;
  await rows.device.put({ id: rowId(boardId, epoch), targets: [...known, nameOf(target)] });
  return true;
}

export const withRevoked = <Entry extends Device>(entries: readonly Entry[], revoked: ReadonlySet<string>) =>
  entries.map((entry) => (revoked.has(nameOf(entry)) ? { ...entry, revoked: true } : entry));
