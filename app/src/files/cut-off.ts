import { areElsewhere, areOnThisComputer } from '../../../lib/nostr/relay-url.ts';
import type { Page } from '../open/page.ts';
import type { RoomAccess } from '../open/room-context.ts';
import { fileStoragePlan } from './storage-plan.ts';

type CutOffPage = Pick<Page, 'defaultRelays' | 'fileServers' | 'store'>;
type PlaceOfRoom = Pick<RoomAccess, 'relays' | 'node'> | null;

/** Whether the program was started for this computer alone, with servers that only it finds, and the room is on others. */
export const isCutOff = ({ defaultRelays }: Pick<Page, 'defaultRelays'>, room: PlaceOfRoom): boolean =>
  areOnThisComputer(defaultRelays) && areElsewhere(room?.relays ?? []);

/** Says that this person's files or calls do not reach the others in the room, and what helps. Null where both do. */
export function cutOffText(page: CutOffPage, room: PlaceOfRoom): string | null {
  if (!isCutOff(page, room)) return null;
  const plan = fileStoragePlan({
    store: page.store,
    deployerDefault: page.fileServers[0],
    roomUsesYarnel: false,
    isCutOff: true,
  });
  const lost = [
    ...(plan.kind === 'off' && plan.reason === 'cut-off' ? ['files'] : []),
    // a home node carries the calls of its rooms
    ...(room?.node ? [] : ['calls']),
  ];
  if (lost.length === 0) return null;
  return `Your ${lost.join(' and ')} reach nobody here until you start Quendle with “npm start -- --online”.`;
}
