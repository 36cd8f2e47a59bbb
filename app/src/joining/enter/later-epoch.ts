import type { ArchivePort } from '../../../../lib/chat/archive-port.ts';
import { peekRekeyEvent, type RekeySource } from '../../../../lib/room/epochs/rekey-reader.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';

/** Where there are as many, the one that counts may lie behind them. */
const MAX_REKEYS = 1000;

/**
 * Whether the room, for all that this device has kept, still has the key of that epoch. Every doubt is a no: a device that joins
 * learns it from the relays.
 */
export async function archiveHasNoLaterEpoch(
  archive: Pick<ArchivePort, 'read'>,
  source: RekeySource,
  epoch: number,
): Promise<boolean> {
  let isComplete = true;
  const onIncomplete = () => {
    isComplete = false;
  };
  try {
    const wanted = { kind: KINDS.ROOM_REKEY, d: source.roomId, limit: MAX_REKEYS, checked: true, onIncomplete };
    const rekeys = await archive.read(wanted);
    if (!isComplete || rekeys.length >= MAX_REKEYS) return false;
    return rekeys.every((rekey) => (peekRekeyEvent(rekey, source) ?? 0) <= epoch);
  } catch {
    return false;
  }
}
