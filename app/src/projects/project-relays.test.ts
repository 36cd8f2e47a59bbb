/*
 * Reads projects from a relay that really runs, over real sockets and the system clock, to see
 * that a refusal is not taken for an empty history. A wrap is published first; then the reading
 * asks, has to say who it is, and reports each wrap by its id. The test notes how much was found
 * each time the reading called itself through, and compares that at the end.
 */
import { expect, onTestFinished, test } from 'vitest';
import { nowSeconds, systemClock } from '../../../lib/flow/clock.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { startRelay } from '../../../testing/relay.ts';
import { type Account, createAccountContext } from '../account/account-context.ts';
import { createAccountMemory } from '../account/remembered-account.ts';
import type { Page } from '../open/page.ts';
import { createMessageRelays } from '../people/inbox/message-relays.ts';
import { deviceInMemory } from '../records/records-fixture.ts';
import { RelayConnections } from '../relays/relay-connections.ts';
import { emptyProjectWrap } from './directory/projects-fixture.ts';
import { createProjectReading } from './directory/read-projects.ts';
import { createProjectRelays } from './project-relays.ts';

test('an account without published inbox relays finds its projects on a relay that gives private wraps to their reader alone', async () => {
  const relay = await startRelay({ auth: 'private-messages' });
  onTestFinished(relay.close);
  const device = deviceInMemory();
  const account = createAccountContext(createAccountMemory(device, createMemoryStore()));
  const { pubkey, signEvent } = localIdentity(new Uint8Array(32).fill(1));
  const signer = { pubkey, signEvent, capabilities: { canSignEvents: true } };
  await account.replace({ pubkey, method: 'nsec', signer } as unknown as Account);
  const openSocket = (url: string) => new WebSocket(url);
  // The one relay comes from the general configuration. As the account has published none,
  // `lookUp` in the project relays has only this one to offer.
  const relays = new RelayConnections(device, [relay.url], { clock: systemClock, openSocket, random: () => 0.5 });
  const page = { clock: systemClock, relays, profileRelays: [] } as unknown as Page;

  // The content is filler, since `take` below keeps only the id. The label has to be one that the
  // reading asks for.
  const invitation = emptyProjectWrap(pubkey, 'quendle.projects.v1', nowSeconds(systemClock), Math.random);
  relay.publish(invitation as Parameters<typeof relay.publish>[0]);
  const found: string[] = [];
  /** How much was found whenever all history seemed to be read. */
  const foundWhenThrough = new Set<number>();
  const reading = createProjectReading({
    account: pubkey,
    clock: systemClock,
    lock: (_name, work) => work(),
    relays: createProjectRelays(page, createMessageRelays(page, account)),
    isNew: ({ id }) => !found.includes(id),
    take: ({ id }) => void found.push(id),
    opened: async () => {},
    isKeyHere: () => true,
    spanOf: () => null,
    prepare: async () => {},
    // Refers to `reading` inside its own creation, which works only because this is called after
    // the constant is set. Had the reading been through before the wrap came, the set would hold 0
    // as well as 1.
    onChange: () => void (reading.isThrough && foundWhenThrough.add(found.length)),
  });
  reading.start();
  onTestFinished(reading.stop);
  await expect.poll(() => found).toEqual([invitation.id]);
  // The wrap can be here before the relay has told that this was all. Waiting for this as well
  // makes sure that the relay counts as read before the set is compared.
  await expect.poll(() => reading.isInTouch).toBe(true);
  // a relay that refuses is none that was read: a project made then would stand beside one that is there already
  expect([...foundWhenThrough]).toEqual([1]);
});
