import { expect, test } from 'vitest';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import type { PublishedInbox } from '../people/inbox/directory.ts';
import { createProjectPublisher } from './publish-copy.ts';

const [ANN, BEN] = ['a'.repeat(64), 'b'.repeat(64)] as [string, string];
const OWN = 'wss://own.example/';
const HIS = 'wss://his.example/';

const inboxAt = (...relays: readonly string[]): PublishedInbox => ({ relays, createdAt: 1 });

test.each<[string, PublishedInbox | null, string, boolean]>([
  ['on the relay where he reads', inboxAt(HIS), BEN, true],
  ['where he may read, as he names no relay', inboxAt(), BEN, true],
  ['not where he reads, as that relay is away', inboxAt('wss://away.example/'), BEN, false],
  ['perhaps not where he reads, which nobody could say', null, BEN, false],
  ['on the account’s own relay', null, ANN, true],
])('something of a project lies %s', async (_where, published, recipient, isThere) => {
  const relays = {
    configuration: () => [{ url: OWN, read: true, write: true }],
    pool: (_purpose: string, [relay]: readonly { readonly url: string }[]) => ({
      publishGuarded: async () => {
        if (relay?.url.includes('away')) throw new Error('invalid: it is away');
      },
      close() {},
    }),
  };
  const inbox = { directory: { lookUp: async () => new Map([[recipient, published]]) }, isPublicRelay: () => true };
  const publish = createProjectPublisher(ANN, relays as never, inbox as never);
  const copy = { key: '', of: '', recipient, wrap: {} as NostrEvent, isWithdrawal: false, isSent: false };
  expect(await publish(copy, () => true)).toBe(isThere);
});
