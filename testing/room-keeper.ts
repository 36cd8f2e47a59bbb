import { WebSocket } from 'ws';
import { encodeControlMessage, parseControlMessage } from '../lib/chat/control-message.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import { createNodeGrant } from '../lib/node-grants/sign-access.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { generateDeviceKeys, localIdentity } from '../lib/room/credentials/local-identity.ts';
import { encodePersistentInvitation } from '../lib/room/invitations/group-invitation.ts';
import { createRoomInvitation } from '../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../lib/room/room-keys.ts';
import { createRoomSession } from '../lib/session/room-session.ts';
import { certificate } from './tls.ts';

const GRANT_SECONDS = 30 * 24 * 60 * 60;

/** A program that has made a room, and looks after the computers on which its people keep their files. */
export async function startRoomKeeper(relay: string) {
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  const { invitation, inviterSk } = createRoomInvitation(true);
  const transport = new RelayPool([relay], {
    clock: systemClock,
    random: Math.random,
    openSocket: (url) => new WebSocket(url, { ca: certificate().cert }) as unknown as globalThis.WebSocket,
  });
  const now = nowSeconds(systemClock);
  await transport.publish(encodePersistentInvitation({ invitation, inviterSk, secret, now }));
  const session = createRoomSession({
    room: { secret, authority: invitation.inviter, authoritySk: inviterSk },
    device: {
      transport,
      clock: systemClock,
      random: Math.random,
      deviceSk: generateDeviceKeys().secretKey,
    },
    person: { name: 'Keeper', identity: localIdentity(generateDeviceKeys().secretKey) },
  });
  await session.join();
  const control = session.channel('control');
  const say = (operation: Parameters<typeof encodeControlMessage>[0]) => control.send(encodeControlMessage(operation));

  return {
    roomId,
    authority: invitation.inviter,
    link: encodeRoomLink('https://example.org/j/', { invitation, relays: [relay], iceUrls: [], name: 'Choir' }),
    says: say,
    participant: session.participant,
    /** The conversations beside the room's own, from now on. */
    lists: (...channels: readonly string[]) =>
      say(session.sign({ op: 'channels', host: session.participant, channels, epoch: session.epoch })),
    /** Whoever goes by these names may act for the room's owner. */
    trusts: (...names: readonly string[]) => {
      const admins = session
        .participants()
        .flatMap(({ name, participant }) => (names.includes(name ?? '') ? participant : []));
      return say(session.sign({ op: 'admins', host: session.participant, admins, epoch: session.epoch }));
    },
    keepFilesOn: (node: string) => say(session.sign({ op: 'storage', nodes: [node], version: now })),
    /** Whoever has asked, or asks from now on, may use the group's computer. */
    letIn(node: string) {
      const known = new Set<string>();
      const look = () => {
        for (const { text, device } of control.messages()) {
          if (known.has(device) || parseControlMessage(text)?.op !== 'storage-grant?') continue;
          known.add(device);
          const at = nowSeconds(systemClock);
          const terms = {
            roomId,
            device,
            server: new URL(node).hostname,
            scopes: ['get', 'upload'] as const,
            bytes: 10_000_000n,
            grantId: toHex(randomBytes(16)),
            createdAt: at,
            expiration: at + GRANT_SECONDS,
          };
          void say({ op: 'storage-grant', event: createNodeGrant(terms, inviterSk) });
        }
      };
      control.onChange(look);
      look();
    },
    async close() {
      await session.leave();
      transport.close();
    },
  };
}
