import { encodeRoomLink } from '../lib/room/links/room-link.ts';
import { generateRoomSecret } from '../lib/room/room-keys.ts';

/** The program itself makes quiet rooms for two alone. Gives the link to one for all of these people, which nobody keeps. */
export const quietRoomLink = (members: readonly string[], relay: string): string =>
  encodeRoomLink('https://rooms.example/j/', {
    secret: generateRoomSecret(),
    policy: { tier: 'open', members, quiet: true },
    relays: [relay],
    iceUrls: [],
  });
