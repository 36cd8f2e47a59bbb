import { openOverLink } from '../../device-link/link-socket.ts';
import type { Box, DeviceLink } from '../../device-link/ports.ts';
import type { Clock } from '../../flow/clock.ts';
import { GIFT_WRAP_KIND } from '../../gift-wrap/layers.ts';
import { AuthenticatingRelaySocket } from '../../nostr/auth-socket.ts';
import { type EventSigner, isNewer, type NostrEvent } from '../../nostr/event.ts';
import { askOnce } from '../../nostr/one-time-request.ts';
import { RelayClient } from '../../nostr/relay-client.ts';
import type { KeeperInboxPermission } from '../formats/inbox-permission.ts';
import { readRequestWrap } from './request-wrap.ts';

/** A connection to the keeper's home server, which lets in only whom it knows. */
export type InboxLine = {
  readonly link: Pick<DeviceLink, 'openSocket'>;
  readonly box: Box;
  /** The keeper, or a device with their permission. */
  readonly signer: EventSigner;
  readonly clock: Clock;
  current(): boolean;
};

export type InboxPage = {
  /** The newest first. */
  readonly events: readonly NostrEvent[];
  /** Whether these are all from that time. */
  readonly complete: boolean;
};

/** A person may have to say yes meanwhile. */
const AUTHENTICATION_MS = 75_000;
const CONNECTION_MS = 30_000 + AUTHENTICATION_MS;
const PAGE_MS = 5_000;
const MOST_EVENTS = 64;

/** Leaves a request with the keeper. What fails may still have arrived. */
export async function depositToKeeperInbox(line: InboxLine, wrap: NostrEvent): Promise<void> {
  try {
    await withLine(line, (client) => client.publish(wrap));
  } catch (cause) {
    throw new Error('Private keeper deposit was not confirmed.', { cause });
  }
}

/** The keeper gives a device leave to deposit, or takes it back. */
export async function publishKeeperPermission(line: InboxLine, { event }: KeeperInboxPermission): Promise<void> {
  try {
    await withLine(line, (client) => client.publish(event));
  } catch (cause) {
    throw new Error(
      'The permission was not node-acknowledged. Exact saved material remains available for explicit retry or revocation.',
      { cause },
    );
  }
}

/** Gives a member's device leave to use the home server, or takes it back. */
export const publishMemberGrant = (line: InboxLine, event: NostrEvent): Promise<void> =>
  withLine(line, (client) => client.publish(event));

/** Requests to the keeper from a span of time, in whole seconds. */
export const readKeeperInboxPage = (line: InboxLine, since: number, until: number): Promise<InboxPage> =>
  withLine(line, async (client) => {
    const { clock, signer } = line;
    const filter = { kinds: [GIFT_WRAP_KIND], '#p': [signer.pubkey], since, until, limit: MOST_EVENTS };
    const verify = (event: NostrEvent) => readRequestWrap(event, signer.pubkey, since, until) !== null;
    const needs = { clock, verify, inSlices: (work: () => void) => work() };
    const { events, end, sent } = await askOnce(client, [filter], PAGE_MS, needs, { mostEvents: MOST_EVENTS });
    // the server gives no more at once, also when there are
    const isFull = Math.max(events.length, sent?.count ?? 0) >= MOST_EVENTS;
    return { events: [...events].sort(byTime), complete: end === 'complete' && !isFull };
  });

const byTime = (one: NostrEvent, other: NostrEvent): number => (isNewer(one, other) ? -1 : 1);

async function withLine<T>(line: InboxLine, work: (client: RelayClient) => Promise<T>): Promise<T> {
  const { link, box, signer, clock, current } = line;
  let refusal = '';
  const needs = {
    openSocket: openOverLink(link, box),
    clock,
    deadlineMs: AUTHENTICATION_MS,
    identityFor: () => signer,
    isCurrent: current,
    onFailure(_url: string, text: string) {
      refusal = text;
    },
  };
  const client = await new Promise<RelayClient>((resolve, reject) => {
    const dialled: RelayClient = new RelayClient({
      url: box.eventUrl,
      openSocket: (url) => new AuthenticatingRelaySocket(url, needs),
      clock,
      connectMs: CONNECTION_MS,
      onOpen: () => resolve(dialled),
      onEnd: (failure) => reject(refusal ? new Error(refusal) : failure),
    });
  });
  try {
    return await work(client);
  } finally {
    client.close();
  }
}
