import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { systemClock } from '../lib/flow/clock.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { createRoomInvitation } from '../lib/room/invitations/invitation.ts';
import { hostRoomInvitation } from '../lib/room/invitations/invitation-host.ts';
import { encodeRoomLink } from '../lib/room/links/room-link.ts';
import { generateRoomSecret } from '../lib/room/room-keys.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** A link by which nobody comes in whom nobody in the room has let in. */

let folder: string;
let relay: Awaited<ReturnType<typeof startPublicRelay>>;
beforeAll(async () => {
  [folder, relay] = await Promise.all([mkdtemp(join(tmpdir(), 'quendle-letting-in-')), startPublicRelay()]);
});
afterAll(async () => {
  await relay.close();
  await rm(folder, { recursive: true, force: true });
});

async function start(name: string, link: string) {
  const person = await startPerson({ relay: relay.url, profile: join(folder, name) });
  return {
    ...person,
    asks: async () => {
      await person.opens(link);
      await person.fills('Your name', name);
      await person.clicks('Request to join');
    },
  };
}

test('whoever was let in decides about the next guest', async () => {
  const { invitation, inviterSk } = createRoomInvitation();
  const link = encodeRoomLink('https://example.org/j/', {
    invitation,
    relays: [relay.url],
    iceUrls: [],
    name: 'Choir',
  });
  const transport = new RelayPool([relay.url], {
    openSocket: (url) => new WebSocket(url),
    clock: systemClock,
    random: Math.random,
  });
  const host = hostRoomInvitation({
    ...{ transport, clock: systemClock, invitation, responderSk: inviterSk },
    roomSecret: generateRoomSecret(),
  });
  const ada = await start('Ada', link);
  await ada.asks();
  await ada.sees('Nothing has been said here yet');
  host.close();
  transport.close();

  // half a day later, with the window open all the while
  await ada.evaluate(`Object.keys(localStorage)
    .filter((name) => name.startsWith('quendle.admission-kept.'))
    .forEach((name) => localStorage.removeItem(name))`);
  await ada.clicks('Close this room');
  await ada.clicks('Choir');
  await ada.sees('Nothing has been said here yet');

  const [ann, bob] = await Promise.all([start('Ann', link), start('Bob', link)]);
  await bob.asks();
  await ada.sees('Bob wants to join.');
  await ada.clicks('Decline');
  await bob.sees('Someone in the room declined your request to join.');

  await ann.asks();
  await ann.sees('Waiting for a member who can admit guests.');
  await ada.sees('Ann wants to join.');
  await ada.clicks('Let in');
  await ann.write('Thank you');
  await ada.sees('Thank you');
  expect(await ada.screen()).not.toContain('wants to join');
  await Promise.all([ada.close(), ann.close(), bob.close()]);
});
