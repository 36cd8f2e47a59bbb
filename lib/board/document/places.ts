import type { Place } from '../commands.ts';
import { isOrderKey, makeRoom, makeRoomAtEnd, type Ordered, type Room } from './order-keys.ts';
import { entriesOf, requireEntry, type SharedMap, textOf } from './shared-map.ts';
import type { Put } from './undo.ts';

/** Whatever else another program wrote there counts as the very first place, where it can be moved from. */
export function orderOf(entry: SharedMap): string {
  const order = textOf(entry, 'order');
  return isOrderKey(order) ? order : '';
}

export const isLive = (entry: SharedMap): boolean => entry.get('archived') !== true;

export const placesIn = (map: unknown, belongs: (entry: SharedMap) => boolean = () => true): readonly Ordered[] =>
  entriesOf(map).flatMap(([id, entry]) => (belongs(entry) ? [{ id, order: orderOf(entry) }] : []));

/** Makes room at a place in the list, or at its end where no neighbour is named. */
export const roomFor = (list: readonly Ordered[], place: Partial<Place>): Room =>
  (place.before ?? place.after ?? null) === null ? makeRoomAtEnd(list) : roomBetween(list, place);

/** A neighbour that is not in the list counts as none. */
export const roomBetween = (list: readonly Ordered[], { before, after }: Partial<Place>): Room =>
  makeRoom(
    list,
    list.find(({ id }) => id === before),
    list.find(({ id }) => id === after),
  );

/** Moves those on that left no room. */
export function putMoved(put: Put, map: SharedMap, { moved }: Room): void {
  for (const { id, order } of moved) put(requireEntry(map, id, 'place'), 'order', order);
}
