import { offer } from '../../../lib/flow/parts.ts';
import type { Page } from '../open/page.ts';
import type { PictureRing } from '../pictures/people-pictures.ts';
import type { PeopleInboxNeeds } from './inbox/people-inbox.ts';

/** Takes the invitations to private chats that come among private messages. */
export const keepInvitation = offer<Page, PeopleInboxNeeds['keepInvitation']>('invitations to private chats');

/** What lies around the pictures of some people. Undefined where nothing does. */
export const ringOfPictures = offer<Page, PictureRing | undefined>('rings around pictures');
