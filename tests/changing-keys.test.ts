import { expect, test } from 'vitest';
import WebSocket from 'ws';
import { PUBLIC_WEB_HOST } from '../lib/config/endpoints.ts';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { generateDeviceKeys, localIdentity } from '../lib/room/credentials/local-identity.ts';
import { encodePersistentInvitation } from '../lib/room/invitations/group-invitation.ts';
import { createRoomInvitation } from '../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../lib/room/links/room-link.ts';
import { generateRoomSecret } from '../lib/room/room-keys.ts';
import { createRoomSession } from '../lib/session/room-session.ts';
import { keepProfiles } from '../testing/kept-profiles.ts';
import { certificate } from '../testing/tls.ts';

const { relay, start } = await keepProfiles();

/** The room's keeper, on a device elsewhere: the program knows the room only by its link. */
async function keepRoom() {
  const secret = generateRoomSecret();
  const { invitation, inviterSk } = createRoomInvitation(true);
  const openSocket = (url: string) => new WebSocket(url, { ca: certificate().cert }) as unknown as globalThis.WebSocket;
  const transport = new RelayPool([relay.url], { clock: systemClock, random: Math.random, openSocket });
  await transport.publish(encodePersistentInvitation({ invitation, inviterSk, secret, now: nowSeconds(systemClock) }));
  const session = createRoomSession({
    room: { secret, authority: invitation.inviter, authoritySk: inviterSk },
    device: { transport, clock: systemClock, random: Math.random, deviceSk: generateDeviceKeys().secretKey },
    person: { name: 'Ada', identity: localIdentity(generateDeviceKeys().secretKey) },
  });
  await session.join();
  const link = encodeRoomLink(`https://${PUBLIC_WEB_HOST}/j/`, { invitation, relays: [relay.url], iceUrls: [] });
  return { session, link, close: () => session.leave().then(() => transport.close()) };
}

test('a member goes on writing when the room changes its key, also after a restart, until they are removed', async () => {
  const keeper = await keepRoom();
  const heard = () => keeper.session.chat.messages().map(({ text }) => text);
  let ann = await start('ann', keeper.link);
  await ann.fills('Your name', 'Ann');
  await ann.clicks('Join');
  await ann.write('Under the first key');
  await expect.poll(heard).toEqual(['Under the first key']);

  await keeper.session.rekey({ removed: ['ee'.repeat(32)] });
  await keeper.session.chat.send('Under the second key');
  await ann.sees('Under the second key');
  await ann.write('And on it goes');
  await expect.poll(heard).toContain('And on it goes');
  await ann.close();

  // no other member has to help: the device has kept the keys that it needs
  ann = await start('ann');
  await ann.clicks('Untitled room');
  await ann.sees('And on it goes');
  await ann.sees('Under the first key');
  await ann.write('Back again');
  await expect.poll(heard).toContain('Back again');

  const self = keeper.session.participants().find(({ name }) => name === 'Ann');
  await keeper.session.rekey({ removed: [self?.participant ?? ''], by: keeper.session.participant });
  await ann.sees('You were removed from this room by Ada.');
  await ann.close();
  await keeper.close();
});

test('a member who only reads is known to the keeper after a restart, and reads on when another one is removed', async () => {
  const [before, lena, paul] = await Promise.all([start('tom'), start('lena'), start('paul')]);
  await before.startsRoom('Tom', 'Reading circle');
  const link = await before.invites();
  await lena.joins(link, 'Lena');
  await paul.joins(link, 'Paul');
  await before.sees('3 here');
  for (const reader of [lena, paul]) await reader.clicks('Close this room');
  await before.sees('1 here');
  await before.close();

  const tom = await start('tom');
  await tom.clicks('Reading circle');
  await tom.clicks('Room info');
  await tom.sees('Lena');
  await tom.clicks('Remove Paul');
  await tom.clicks('Remove from room');
  await tom.sees('Paul was removed from this room.');
  await tom.clicks('Close');
  await tom.write('Chapter 5 for Thursday');
  // her program cannot ask for a key while the room is not open there
  const rooms = () => lena.evaluate<string>(`document.getElementById('rooms').innerText`);
  await expect.poll(rooms).toContain('Chapter 5 for Thursday');
  await Promise.all([tom, lena, paul].map((person) => person.close()));
});
