import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import type { ZapTallyNeeds } from './zap-tally.ts';

const keyOf = (byte: number) => new Uint8Array(32).fill(byte);
export const [annSk, benSk, serverSk, otherSk] = [keyOf(1), keyOf(2), keyOf(3), keyOf(4)];
export const [ann, ben, server] = [publicKeyOf(annSk), publicKeyOf(benSk), publicKeyOf(serverSk)];
export const maker = publicKeyOf(keyOf(5));

/** What stands after the amount: the receiver's signature and more. */
export const REST = `1${'q'.repeat(110)}`;
export const tagged = (kind: number, tags: string[][], by: Uint8Array) =>
  signEvent({ kind, created_at: 1, tags, content: '' }, by);

/** What the server of the address says when somebody has paid. */
export function zap(by: Uint8Array, amount: string, { to = maker, request = {}, signer = serverSk } = {}) {
  const asked = { ...tagged(9734, [['p', to]], by), ...request };
  const tags = [
    ['p', maker],
    ['bolt11', amount + REST],
    ['description', JSON.stringify(asked)],
  ];
  return tagged(9735, tags, signer);
}

/** A relay that has these receipts, and the server of the address. */
export const zapServices = (receipts: readonly NostrEvent[]) => ({
  address: 'maker@example.org',
  recipient: maker,
  load: async () => Response.json({ allowsNostr: true, nostrPubkey: server.toUpperCase() }),
  openPool: (): ReturnType<ZapTallyNeeds['openPool']> => ({
    subscribe(_filters, onEvent) {
      for (const each of receipts) onEvent(each, '', true);
      return () => {};
    },
    close() {},
  }),
});
