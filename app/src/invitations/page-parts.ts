import { personHere } from '../open/page-parts.ts';
import { keepInvitation } from '../people/host.ts';
import { privateChats } from './person-parts.ts';

export const invitationsInInbox = keepInvitation.by(
  (page) => async (rumor) => (await privateChats.of(personHere.of(page).current).current?.keep(rumor)) ?? 'later',
);
