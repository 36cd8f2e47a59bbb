import { offer } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import type { RoomListNeeds } from './list/room-list.ts';

/** Projects whose rooms stand in the list of rooms as well. */
export const projectsInList = offer<Person, RoomListNeeds['projects']>('projects in the list of rooms');
