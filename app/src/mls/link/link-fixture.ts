import { fromHex, toBase64, toBase64url, utf8 } from '../../../../lib/crypto/bytes.ts';
import type { TovrelEngine } from '../../../../lib/device-link/engine.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { LockIfFree } from '../../../../lib/flow/lock.ts';

/** As the browser's, for all windows of a test. */
export function createLockIfFree(): LockIfFree {
  const held = new Set<string>();
  return async (name, work) => {
    if (held.has(name)) return null;
    held.add(name);
    return work().finally(() => held.delete(name));
  };
}

/** What the test lets go on when it likes. */
export function createGate<T>() {
  let open: (value: T) => void = () => {};
  const passed = new Promise<T>((resolve) => {
    open = resolve;
  });
  return { open, passed };
}

/** Of the home server with this key. */
export function cardOf(key: string): Uint8Array {
  const card = new Uint8Array(126);
  card.set(utf8('TVT1'));
  card[4] = 1;
  card.set(fromHex(key), 5);
  return card;
}

/** What its keeper reads out for ten minutes, so that another browser can be paired with it. */
export function pairingCodeOf(key: string, clock: Clock): string {
  const told = { v: 2, yarnel: key, secret: '07'.repeat(16), role: 'box', name: 'Home', card: toBase64(cardOf(key)) };
  return `yarnel:${toBase64url(utf8(JSON.stringify({ ...told, exp: nowSeconds(clock) + 600 })))}`;
}

export const pairRoute: TovrelEngine['pairRoute'] = async ({ routeId, serverCard }) => ({
  routeId,
  card: serverCard,
  pairedRouteSecret: new Uint8Array(32).fill(2),
  cardSerial: 7n,
  cardVerifiedAt: 1n,
});
