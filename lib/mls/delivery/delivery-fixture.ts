import { createNodeKey } from '../../../testing/box.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMlsBox } from '../../../testing/mls-box.ts';
import { createMlsStore } from '../../../testing/mls-store.ts';
import { fromBase64url } from '../../crypto/bytes.ts';
import type { DeviceLink, LinkAnswer } from '../../device-link/ports.ts';
import { parseCapabilities } from '../engine/engine.ts';
import { repeated } from '../formats/formats-fixture.ts';
import { createPersonAsked, createVaults, T } from '../vault/vault-fixture.ts';
import { createMlsDeliveryClient, type DeliveryNeeds } from './client.ts';

type Send = DeviceLink['request'];

/** A device's way to its home server, as `change` lets it be. */
export async function createDelivery(change: Partial<DeliveryNeeds> = {}) {
  const node = createNodeKey(repeated(7));
  const box = createMlsBox(node);
  const clock = createFakeClock();
  const store = createMlsStore(box, () => clock.nowMs() / 1000);
  const window = (await createVaults()).openWindow();
  const context = window.context();
  await window.vault.overview(context);
  const { asked, ask } = createPersonAsked();
  const line = { request: (async (request) => store.answer(request)) as Send };
  const needs: DeliveryNeeds = {
    transport: { request: (request) => line.request(request) },
    route: {
      routeId: 'home',
      card: fromBase64url(node.signCard(T, 1).card),
      cardSerial: 1n,
      cardVerifiedAt: BigInt(T),
    },
    box: box.homeBox,
    vault: window.vault,
    context,
    consent: ask,
    current: () => true,
    clock,
    engine: { parseCapabilities },
    ...change,
  };
  return { client: createMlsDeliveryClient(needs), needs, box, store, clock, asked, line, reopen: window.reopen };
}

export const json = (status: number, value: object | string): LinkAnswer => ({
  status,
  body: new TextEncoder().encode(typeof value === 'string' ? value : JSON.stringify(value)),
});
