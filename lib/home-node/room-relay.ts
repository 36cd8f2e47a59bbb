import { nowSeconds } from '../flow/clock.ts';
import { GIFT_WRAP_KIND } from '../gift-wrap/layers.ts';
import { NODE_ACCESS_KIND } from '../node-grants/access-event.ts';
import type { EventSigner, NostrEvent } from '../nostr/event.ts';
import type { RelayPoolNeeds } from '../nostr/pool-needs.ts';
import type { Published } from '../nostr/pool-publisher.ts';
import { type GuardedOptions, RelayPool } from '../nostr/relay-pool.ts';
import { NoRelayReachedError } from '../nostr/relay-publisher.ts';
import { guardSends } from '../nostr/socket-wrappers.ts';
import type { Transport } from '../nostr/transport.ts';
import { currentNodeDescriptor, type NodeRoomDescriptor } from './descriptor.ts';
import { CLOSURE_KIND, DESCRIPTOR_KIND, MONTH_SECONDS, RECEIPT_KIND, readSeconds, soleTag } from './node-event.ts';
import { NodeRequestError, sound } from './request-error.ts';

/** `ask`: to be let in, or for the authority to let others in. */
export type NodeRelayMode = 'room' | 'ask';

export type NodeRelayNeeds = Omit<RelayPoolNeeds, 'authentication' | 'probeQuietMs'> & {
  /** Whether the device still belongs to the room now. */
  allowed(): boolean;
};

/** Identifies the room and device for which a transport was opened. Rooms on a node accept no other transport. */
export type Pinned = { readonly pin: string };

const PROBE_QUIET_MS = 5000;
/** These events are sent to the node by separate requests. */
const NODE_KINDS: readonly number[] = [NODE_ACCESS_KIND, DESCRIPTOR_KIND, CLOSURE_KIND, RECEIPT_KIND];
const OTHER_RELAY = 'This room uses its Quendle node relay.';
const OTHER_IDENTITY = 'This room uses its pinned device authentication.';
const UNPINNED = 'A node room needs its pinned, authenticated relay transport.';

const pinOf = (node: NodeRoomDescriptor, device: string) => `${node.event.id}:${device}`;

/** Throws for any transport but the room's own. */
export function requireNodeRelay(transport: Transport & Partial<Pinned>, node: NodeRoomDescriptor, device: string) {
  if (transport.pin !== pinOf(node, device)) throw new Error(UNPINNED);
}

/** Throws a `NodeRequestError` when the device has no access. */
export function openNodeRoomRelay(
  node: NodeRoomDescriptor,
  identity: EventSigner,
  mode: NodeRelayMode,
  needs: NodeRelayNeeds,
): NodeRoomRelay {
  const { clock, allowed } = needs;
  sound(currentNodeDescriptor(node, nowSeconds(clock)));
  sound(mode === 'ask' || ![node.authority, node.serviceKey].includes(identity.pubkey));
  const holds = () => nowSeconds(clock) < (node.endsAt ?? Number.POSITIVE_INFINITY) && allowed();
  return new NodeRoomRelay({ node, identity, mode, needs, holds });
}

type Parts = {
  readonly node: NodeRoomDescriptor;
  readonly identity: EventSigner;
  readonly mode: NodeRelayMode;
  readonly needs: NodeRelayNeeds;
  readonly holds: () => boolean;
};

/** The only relay of a room on a home node. Its address cannot be changed, and it sends nothing while the device has no access. */
export class NodeRoomRelay extends RelayPool implements Pinned {
  readonly pin: string;
  readonly #parts: Parts;

  constructor(parts: Parts) {
    const { node, identity, mode, needs, holds } = parts;
    super([node.relay], {
      ...needs,
      openSocket: guardSends(needs.openSocket, holds),
      authentication: [{ url: node.relay, identity, node: { room: node.room, mode } }],
      probeQuietMs: PROBE_QUIET_MS,
    });
    this.pin = pinOf(node, identity.pubkey);
    this.#parts = parts;
  }

  override async publish(event: NostrEvent): Promise<Published> {
    this.#check(event);
    return super.publish(event);
  }

  override async publishQuietly(url: string, event: NostrEvent): Promise<void> {
    this.#check(event);
    return super.publishQuietly(url, event);
  }

  override async publishGuarded(event: NostrEvent, authorised: () => boolean, options?: GuardedOptions): Promise<void> {
    this.#check(event);
    return super.publishGuarded(event, authorised, options);
  }

  override subscribe(...[filters, onEvent, onStoredEnd, ...more]: Parameters<RelayPool['subscribe']>): () => void {
    const { holds } = this.#parts;
    return super.subscribe(
      filters,
      (...arrived) => holds() && onEvent(...arrived),
      onStoredEnd && ((...whole) => holds() && onStoredEnd(...whole)),
      ...more,
    );
  }

  override setRelays(relays: readonly unknown[]): void {
    const same = JSON.stringify(this.describe());
    if (JSON.stringify(relays) !== same) throw new Error(OTHER_RELAY);
    super.setRelays(relays);
  }

  override setAuthentication(): never {
    throw new Error(OTHER_IDENTITY);
  }

  #check(event: NostrEvent): void {
    const { node, mode, needs, holds } = this.#parts;
    if (NODE_KINDS.includes(event.kind)) throw new NodeRequestError('refused', 403);
    // the event was not sent, and may be sent later
    if (!holds()) throw new NoRelayReachedError('This device waits for the node.', true);
    sound(mode === 'room' || event.kind === GIFT_WRAP_KIND);
    const isExisting = mode === 'room' && node.existing !== undefined;
    if (isExisting && !event.tags.some(([name]) => name === 'expiration')) return;
    const now = nowSeconds(needs.clock);
    const longest = isExisting ? Number.POSITIVE_INFINITY : now + MONTH_SECONDS;
    const end = sound(readSeconds(soleTag(event, 'expiration')));
    sound(end > now && end <= Math.min(longest, node.endsAt ?? Number.POSITIVE_INFINITY));
  }
}
