import { createSocket } from 'node:dgram';
import { networkInterfaces } from 'node:os';
import type { Clock } from '../../../lib/flow/clock.ts';
import { isPrivateAddress, isPublicAddress } from './ipv4.ts';
import { ADDRESS_REPLY_BYTES, addressRequest, NAT_PMP_PORT, readAddressReply } from './port-mapping/packets.ts';

/** How other members can reach a relay on this computer. */
export type NetworkKind =
  /** Members reach the relay through the router of its network. */
  | { readonly kind: 'direct' }
  /** Members reach the relay through a VPN that forwards ports. */
  | { readonly kind: 'vpn-forwarding'; readonly gateway: string; readonly publicAddress: string }
  /** Members cannot reach the relay, because a VPN is in the way. */
  | { readonly kind: 'vpn' };

type Interfaces = Readonly<Record<string, readonly { readonly address: string }[] | undefined>>;

/** Names of network interfaces that belong to tunnels. The node program has the same list. */
const TUNNELS = ['utun', 'ipsec', 'ppp', 'tun', 'wg', 'tap'];
const ANSWERS_WITHIN_MS = 1000;
const TRIES = 2;

export async function classifyNetwork(
  bind: string,
  probe: (gateway: string, bind: string) => Promise<string | null>,
  interfaces: Interfaces = networkInterfaces(),
): Promise<NetworkKind> {
  const [name = ''] = Object.entries(interfaces).find(([, all]) => all?.some(({ address }) => address === bind)) ?? [];
  if (!TUNNELS.some((prefix) => name.startsWith(prefix))) return { kind: 'direct' };
  const gateway = likelyGateway(bind);
  const publicAddress = gateway && (await probe(gateway, bind));
  return gateway && publicAddress ? { kind: 'vpn-forwarding', gateway, publicAddress } : { kind: 'vpn' };
}

/** Null for a public address, such as a modem has that dials by itself: its neighbour belongs to another customer. */
function likelyGateway(bind: string): string | null {
  const gateway = bind.replace(/\d+$/, '1');
  return isPrivateAddress(bind) && gateway !== bind ? gateway : null;
}

/** Asks a gateway for its public address, through the tunnel. Null when it has none or does not answer. */
export function probeNatPmp(gateway: string, bind: string, clock: Clock, port = NAT_PMP_PORT): Promise<string | null> {
  return new Promise((resolve) => {
    const socket = createSocket('udp4');
    let tries = 0;
    let stopWaiting = () => {};
    let isOver = false;

    function send(): void {
      if (tries++ === TRIES) {
        finish(null);
        return;
      }
      socket.send(addressRequest(), port, gateway, (error) => error && finish(null));
      stopWaiting = clock.later(send, ANSWERS_WITHIN_MS);
    }

    function finish(address: string | null): void {
      if (isOver) return;
      isOver = true;
      stopWaiting();
      socket.close();
      resolve(address);
    }

    socket.on('error', () => finish(null));
    socket.on('message', (reply, from) => {
      const isAnswer = from.address === gateway && from.port === port;
      if (!isAnswer || reply.length < ADDRESS_REPLY_BYTES || reply[0] !== 0 || reply[1] !== 128) return;
      finish(readPublicAddress(reply));
    });
    socket.bind(0, bind, send);
  });
}

function readPublicAddress(reply: Uint8Array): string | null {
  try {
    const { externalAddress } = readAddressReply(reply.subarray(0, ADDRESS_REPLY_BYTES));
    return isPublicAddress(externalAddress) ? externalAddress : null;
  } catch {
    return null; // the gateway refuses
  }
}
