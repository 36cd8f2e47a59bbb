import { expect, onTestFinished, test } from 'vitest';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds, systemClock } from '../../../../lib/flow/clock.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { inboxRelayListTemplate } from '../../../../lib/nostr/inbox-relays.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { startRelay } from '../../../../testing/relay.ts';
import { type Account, createAccountContext } from '../../account/account-context.ts';
import { createAccountNetwork } from '../../account/network/account-network.ts';
import { createAccountMemory } from '../../account/remembered-account.ts';
import type { Page } from '../../open/page.ts';
import { createMessageRelays } from '../../people/inbox/message-relays.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import { RelayConnections } from '../../relays/relay-connections.ts';
import { createRequestWay } from './request-way.ts';

const kay = newSecretKey();
const tags = [['p', publicKeyOf(kay)]];
const event = signEvent({ kind: 1059, created_at: nowSeconds(systemClock), tags, content: 'sealed' }, newSecretKey());

const idsOn = ({ events }: Awaited<ReturnType<typeof startRelay>>) => [...events.values()].map(({ id }) => id);

/** Ann's window, and the relay on which Kay reads private messages. */
async function setUp() {
  const relay = await startRelay();
  onTestFinished(relay.close);
  relay.publish(signEvent(inboxRelayListTemplate([relay.url], nowSeconds(systemClock)), kay) as never);
  const device = deviceInMemory();
  const account = createAccountContext(createAccountMemory(device, createMemoryStore()));
  const identity = localIdentity(newSecretKey());
  const signInWith = (hasNip44: boolean) => {
    const signer = { ...identity, capabilities: { canSignEvents: true, hasNip44 } };
    return account.replace({ pubkey: signer.pubkey, method: 'nsec', signer } as unknown as Account);
  };
  await signInWith(true);
  const network = createAccountNetwork({ store: device, load: fetch });
  const openSocket = (url: string) => new WebSocket(url);
  const world = { clock: systemClock, random: () => 0.5 };
  const relays = new RelayConnections(device, [relay.url], { ...world, openSocket, network });
  const page = { ...world, network, relays, profileRelays: [] };
  const inbox = createMessageRelays(page as unknown as Page, account);
  const people = { account, current: { reconnect: async () => false } };
  return { relay, inbox, network, signInWith, way: createRequestWay({ page, people, inbox }) };
}

test('a request comes to the relay on which the keeper reads', async () => {
  const { relay, way } = await setUp();
  const { relaysOf, publish } = way.open();
  const relays = await relaysOf(publicKeyOf(kay));
  expect(relays).toEqual([relay.url]);
  await publish({ event, relays, authenticate: false });
  expect(idsOn(relay)).toContain(event.id);
});

test('no request goes out when relays are silent, or the account may not use them', async () => {
  const { relay, way, inbox, network, signInWith } = await setUp();
  const { publish } = way.open();
  network.choose('private-invitations');
  await expect(publish({ event, relays: [relay.url], authenticate: false })).rejects.toThrow('cancelled');
  expect(() => way.open()).toThrow('Enable Nostr');
  expect(idsOn(relay)).not.toContain(event.id);

  network.choose('nostr');
  inbox.directory.lookUp = async () => new Map([[publicKeyOf(kay), null]]);
  await expect(way.open().relaysOf(publicKeyOf(kay))).rejects.toThrow('No revocation request was sent.');

  await signInWith(false);
  expect(way.isPossible).toBe(false);
  expect(() => way.open()).toThrow('needs a signer with private-message encryption');
});
