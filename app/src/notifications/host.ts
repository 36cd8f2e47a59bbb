import { offer } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import type { Page } from '../open/page.ts';

/** The call that this window is on. */
export const callGoingOn = offer<Page, { readonly isOn: boolean }>('call of the window');

/** Whether the person sees what comes into a room's conversation now, and so reads it. */
export const readsNow = offer<Page, (roomId: string, channel?: string) => boolean>('what is being read');

/** Shows the number of unread messages in all rooms that are not muted. */
export const unreadBadge = offer<Page, (count: number) => void>('number of unread messages');

/** The keys of the projects that have a room. */
export const projectKeys = offer<Person, (roomId: string) => readonly string[]>('projects that have a room');
