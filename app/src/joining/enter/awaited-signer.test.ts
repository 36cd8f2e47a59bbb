import { expect, test } from 'vitest';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import type { NostrEvent, UnsignedEvent } from '../../../../lib/nostr/event.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import type { Account } from '../../account/account-context.ts';
import { openWindow } from '../ways-in-fixture.ts';

test('a person who has to find their signer is told so, and can stop the wait without losing the room', async () => {
  const clock = createFakeClock();
  const { ways, stage, person } = openWindow({ clock, relay: createMemoryRelay() });
  const { pubkey, signEvent } = localIdentity(newSecretKey());
  const approved: (() => void)[] = [];
  const onPhone = (event: UnsignedEvent) =>
    new Promise<NostrEvent>((resolve) => approved.push(() => resolve(signEvent(event))));
  await person.account.resume({
    pubkey,
    method: 'bunker',
    signer: { pubkey, signEvent: onPhone },
  } as unknown as Account);
  await ways.start({ name: 'Choir', lifetime: null, asks: false }, new AbortController().signal);
  const room = stage.shown;
  const stopSigner = () => (room?.phase.at === 'joining' ? room.phase.stopSigner : undefined);
  await clock.pass(2000);
  expect([room?.phase.at, stopSigner()]).toEqual(['joining', undefined]);
  await clock.pass(2000);
  stopSigner()?.();
  expect(room?.phase).toEqual({ at: 'door', problem: null });

  if (room) void ways.join(room, { byNameAlone: false });
  await clock.pass(4000);
  approved[0]?.();
  await clock.pass(1000);
  expect(stopSigner(), 'the first request is of no use any more').toBeDefined();
  approved[1]?.();
  await clock.pass(1000);
  expect([stage.shown === room, room?.phase.at]).toEqual([true, 'joined']);
});
