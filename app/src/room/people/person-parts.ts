import { part } from '../../../../lib/flow/parts.ts';
import type { Person } from '../../account/person.ts';
import { createParticipantPhotos } from '../../pictures/participant-photos.ts';

/** Those that the person has set for others. */
export const photosOfOthers = part('photos of others', ({ records }: Person) => createParticipantPhotos(records));
