import { WebSocket } from 'ws';
import { parseControlMessage } from '../lib/chat/control-message.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { DELETION_KIND } from '../lib/deletion/deletion-request.ts';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import { createNodeGrant } from '../lib/node-grants/sign-access.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { createRoomAgent } from '../lib/session/room-agent.ts';
import { certificate } from './tls.ts';

const GRANT_SECONDS = 30 * 24 * 60 * 60;

/** A program that has made a room, and looks after the computers on which its people keep their files. */
export async function startRoomKeeper(relay: string) {
  const transport = new RelayPool([relay], {
    clock: systemClock,
    random: Math.random,
    openSocket: (url) => new WebSocket(url, { ca: certificate().cert }) as unknown as globalThis.WebSocket,
  });
  const agent = await createRoomAgent({
    transport,
    clock: systemClock,
    random: Math.random,
    name: 'Keeper',
    link: { base: 'https://example.org/j/', relays: [relay], roomName: 'Choir' },
  });
  const { session, state } = agent;
  const { roomId, participant } = session;
  const { inviterSk } = state;
  const control = session.channel('control');

  return {
    roomId,
    authority: publicKeyOf(inviterSk),
    link: agent.url,
    says: agent.sendControl,
    participant,
    /** The conversations beside the room's own, from now on. */
    lists: (...channels: readonly string[]) => agent.list(channels),
    /** Members with these names may act for the room's owner. */
    trusts(...names: readonly string[]) {
      const isTrusted = ({ name }: { readonly name: string | null }) => names.includes(name ?? '');
      agent.trust(session.participants().flatMap((each) => (isTrusted(each) ? each.participant : [])));
    },
    keepFilesOn: (node: string) =>
      agent.sendControl(session.sign({ op: 'storage', nodes: [node], version: nowSeconds(systemClock) })),
    /** Members who have asked, or ask from now on, may use the group's computer. */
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
          void agent.sendControl({ op: 'storage-grant', event: createNodeGrant(terms, inviterSk) });
        }
      };
      control.onChange(look);
      look();
    },
    devicesOf: (name: string) => session.participants().flatMap((each) => (each.name === name ? each.devices : [])),
    /** Kinds of what the relay still has by the device. */
    async writtenBy(device: string) {
      const { events } = await transport.query(relay, [{ authors: [device] }]);
      return events.flatMap(({ kind }) => (kind === DELETION_KIND ? [] : kind));
    },
    /** All members delete what they have of the room. */
    destroys: () => agent.closeRoom(undefined, { destruct: true }),
    async close() {
      await agent.leave();
      transport.close();
    },
  };
}
