import { isRecord, isWholeNumber } from '../../check.ts';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { DeviceRows } from '../store/rows.ts';

/** The key of the row that remembers by which link a person came onto a board. The link itself is not kept: it opens the board. */
export const joinedLinkKey = (person: string, link: string): string =>
  `ui:joined-link:${person}:${toHex(sha256(link))}`;

/** For when the link has done its work. Nothing is left then with which the board could be joined. */
export async function markInvitationJoined(device: DeviceRows, person: string, boardId: string): Promise<void> {
  const pendingKey = `identity:pending-invitation:${person}:${boardId}`;
  const pending = await device.get(pendingKey);
  if (typeof pending?.link === 'string') {
    const epoch = isRecord(pending.current) ? pending.current.epoch : undefined;
    await device.put({ id: joinedLinkKey(person, pending.link), boardId, ...(isWholeNumber(epoch) && { epoch }) });
  }
  await device.delete(pendingKey);
  await device.delete(`identity:join-rekeys:${person}:${boardId}`);
}
