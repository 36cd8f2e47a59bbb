import { expect, onTestFinished, test, vi } from 'vitest';
import { runAttempt } from '../../../../lib/flow/attempt.ts';
import { systemClock as clock } from '../../../../lib/flow/clock.ts';
import { RelayPool } from '../../../../lib/nostr/relay-pool.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { startRelay } from '../../../../testing/relay.ts';
import { deviceInMemory, personInMemory } from '../../records/records-fixture.ts';
import { RelayConnections } from '../../relays/relay-connections.ts';
import { createLoadLink } from './load-link.ts';
import { createLookupRelays } from './lookup-relays.ts';
import { publishGroupInvitation } from './publish-group-invitation.ts';

type Name = 'box' | 'club' | 'own' | 'builtIn';

/** Bob's program with four relays on this computer, which note who dials them. */
async function setUp() {
  const dialled = new Set<Name>();
  const start = async (name: Name) => {
    const relay = await startRelay({
      addressOf() {
        dialled.add(name);
        return name;
      },
    });
    onTestFinished(relay.close);
    return relay.url;
  };
  const url = {
    box: await start('box'),
    club: await start('club'),
    own: await start('own'),
    builtIn: await start('builtIn'),
  };
  const openSocket = (address: string) => new WebSocket(address);
  const needs = { clock, openSocket, random: Math.random };
  const relays = new RelayConnections(deviceInMemory(), [url.builtIn], needs);
  const defaults = [url.own, url.box].map((each) => ({ url: each, read: true, write: true }));
  relays.choices.save('default', defaults);
  relays.circle.mark(url.box, true);
  const loadLink = createLoadLink({
    store: personInMemory(),
    clock,
    participant: () => '',
    known: () => null,
    say() {},
    ended() {},
    lookup: createLookupRelays(relays, [url.builtIn]),
    openPool: (named) => relays.pool('lookup', named),
    askToJoin: () => Promise.reject(new Error('This test has no such links.')),
    askOwner: () => Promise.reject(new Error('This test has no such links.')),
    loadNodeLink: () => Promise.reject(new Error('This test has no such links.')),
  });
  const secret = generateRoomSecret();
  const { invitation, inviterSk } = createRoomInvitation(true);

  return {
    url,
    dialled,
    roomId: deriveRoom(secret).roomId,
    async publish(name: Name) {
      const transport = new RelayPool([url[name]], needs);
      await publishGroupInvitation({ invitation, inviterSk, secret }, { transport, clock });
      transport.close();
      dialled.clear();
    },
    opens(...named: readonly Name[]) {
      const parts = { invitation, relays: named.map((name) => url[name]), iceUrls: [] };
      const link = encodeRoomLink('https://rooms.example/j/', parts);
      return runAttempt({ current: () => true }, (attempt) => loadLink(attempt, { link, show() {} }));
    },
  };
}

test('a room of the person’s circle is looked for on its own relays alone', async () => {
  const { dialled, opens, publish } = await setUp();
  await publish('builtIn');
  await expect(opens('box')).rejects.toThrow('Only windows on the computer that made this link');
  expect([...dialled]).toEqual(['box']);
});

test('any other is looked for on the person’s relays too, and on those of the program, but not in the circle', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  const { url, dialled, roomId, opens, publish } = await setUp();
  await publish('own');
  // from now on the room is there as well, and on no relay that never had it
  expect(await opens('club')).toMatchObject({ roomId, relays: [url.club, url.own] });
  expect([...dialled].sort()).toEqual(['builtIn', 'club', 'own']);
});

test('a link that names no relay is looked for where the person is', async () => {
  const { dialled, roomId, opens, publish } = await setUp();
  await publish('own');
  expect(await opens()).toMatchObject({ roomId });
  expect([...dialled].sort()).toEqual(['box', 'own']);
});
