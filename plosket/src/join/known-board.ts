import { inspectInviteLink, isSameInvitation } from '../../../lib/board/keeper/invite-link.ts';
import { joinedLinkKey } from '../../../lib/board/link/joined.ts';
import { type DeviceBoard, listDeviceBoards } from '../../../lib/board/store/boards-here.ts';
import type { PersonBoards } from '../boards/person-boards.ts';

type Needs = Pick<PersonBoards, 'database' | 'device' | 'person'>;

export type KnownBoard = DeviceBoard & {
  /** Whether the link may still lead onto it after it has ended here. */
  readonly mayComeBack: boolean;
};

/** The board on this device onto which a link leads: the person's own one, or one that they have entered by it. */
export async function findKnownBoard({ database, device, person }: Needs, link: string): Promise<KnownBoard | null> {
  const { pubkey } = person;
  const [here, marker] = await Promise.all([
    listDeviceBoards(database, { person: pubkey, device }),
    database.read(['device'], (all) => all.device.get(joinedLinkKey(pubkey, link))),
  ]);
  for (const board of here) {
    if (board.boardId === marker?.boardId) {
      return { ...board, mayComeBack: Number(marker.epoch) >= (board.ended?.epoch ?? 0) };
    }
    if (board.kind === 'joined') continue;
    const own = await inspectInviteLink(database, board.boardId, pubkey);
    if (own && isSameInvitation(own.link, link)) return { ...board, mayComeBack: false };
  }
  return null;
}
