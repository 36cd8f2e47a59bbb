import { expect, test } from 'vitest';
import { nowSeconds } from '../flow/clock.ts';
import { requestPersistentRoomAdmission } from '../room/invitations/group-admission.ts';
import { encodePersistentInvitation } from '../room/invitations/group-invitation.ts';
import { createRoomInvitation, invitationAuthority } from '../room/invitations/invitation.ts';
import { encodeRoomLink, parseRoomLink } from '../room/links/room-link.ts';
import { generateRoomSecret } from '../room/room-keys.ts';
import { createWorld, openSession } from './session-fixture.ts';

test('a link opens a lasting room while no member is online, and a returning member finds the new one', async () => {
  const world = createWorld();
  const { clock, relay } = world;
  const made = createRoomInvitation(true);
  const secret = generateRoomSecret();
  const authority = invitationAuthority(made.invitation);
  await relay.connect().publish(encodePersistentInvitation({ ...made, secret, now: nowSeconds(clock) }));
  const link = encodeRoomLink('https://rooms.example/j/', { invitation: made.invitation, relays: [], iceUrls: [] });

  const { invitation } = parseRoomLink(link);
  if (!invitation) throw new Error('The link holds no invitation.');
  const admission = await requestPersistentRoomAdmission(invitation, { transport: relay.connect(), clock });
  const ben = openSession(world, 'Ben', {
    room: { secret: admission.secret, authority: invitationAuthority(invitation) },
  });
  await ben.join();
  await ben.chat.send('Anybody here?');
  await clock.pass(1000);

  const ann = openSession(world, 'Ann', { room: { secret, authority } });
  await ann.join();
  await ann.chat.send('I am');
  await clock.pass(2000);
  for (const session of [ann, ben]) {
    expect(session.texts()).toEqual(['Ben: Anybody here?', 'Ann: I am']);
    expect(session.participants().map(({ name }) => name)).toHaveLength(2);
  }
});
