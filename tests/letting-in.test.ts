import { setTimeout } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { shortNpub } from '../app/src/account/short-npub.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { createRoomInvitation } from '../lib/room/invitations/invitation.ts';
import { hostRoomInvitation } from '../lib/room/invitations/invitation-host.ts';
import { encodeRoomLink } from '../lib/room/links/room-link.ts';
import { generateRoomSecret } from '../lib/room/room-keys.ts';
import { keepProfiles } from '../testing/kept-profiles.ts';
import { RemoteSigner } from '../testing/remote-signer.ts';

/** With this link, a guest comes in only when a member lets them in. */

const profiles = await keepProfiles();
const { relay } = profiles;

async function start(name: string, link: string) {
  const person = await profiles.start(name);
  return {
    ...person,
    asks: async () => {
      await person.opens(link);
      await person.fills('Your name', name);
      await person.clicks('Request to join');
    },
  };
}

test('a member who was let in decides about the next guest, and reads the guest’s account while the guest’s signer is still slow', async () => {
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
    transport,
    clock: systemClock,
    invitation,
    responderSk: inviterSk,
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

  const bob = await start('Bob', link);
  await bob.asks();
  await ada.sees('Bob wants to join.');
  await ada.clicks('Decline');
  // she did not make the link, and another member may still say yes
  await bob.sees('Waiting for a member who can admit guests.');

  let delayMs = 0;
  const signer = await new RemoteSigner({
    relays: [relay.url],
    personKey: `${'0'.repeat(63)}1`,
    play: ({ method }) => (method === 'get_public_key' ? setTimeout(delayMs) : undefined),
  }).start();
  let ann = await start('Ann', link);
  for (const name of ['Sign in', 'Connect a Nostr signer']) await ann.clicks(name);
  await ann.sees('Waiting for signer approval...');
  await signer.scan(await ann.evaluate(`document.getElementById('obrin-login-nc-uri').value`));
  await ann.sees('Signed in.');
  await ann.close();

  delayMs = 5000;
  ann = await start('Ann', link);
  await ann.asks();
  await ann.sees('Waiting for a member who can admit guests.');
  await ada.sees('Ann wants to join.');
  await ada.sees(shortNpub(signer.personPubkey));
  await ada.sees('Account verified by a signature for this request.');
  await ada.clicks('Let in');
  await ann.write('Thank you');
  await ada.sees('Thank you');
  await expect.poll(ada.screen).not.toContain('wants to join');
  await Promise.all([ada.close(), ann.close(), bob.close(), signer.close()]);
});
