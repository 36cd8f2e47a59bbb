import { part } from '../../../../lib/flow/parts.ts';
import type { Person } from '../../account/person.ts';
import { pageAround } from '../../open/person-parts.ts';
import { addKeptRelays } from './room-relays.ts';

/** The relays that rooms have got since their links were made. */
export const keptRelays = part('kept relays of rooms', (person: Person) =>
  addKeptRelays(person.records, pageAround.of(person).relays.choices),
);
