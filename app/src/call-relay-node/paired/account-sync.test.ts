import { expect, test, vi } from 'vitest';
import type { NodePairing } from '../../../../lib/call-relay-node/call-access.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { noteUnpaired } from '../../records/call-relay-pairing.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { createAccountCopies } from '../../rooms/of-account/account-copies.ts';
import { BookmarkStore } from '../../rooms/of-account/bookmark-store.ts';
import { createPairingSync } from './account-sync.ts';

const SECRET = new Uint8Array(32).fill(1);
const ANN = publicKeyOf(SECRET);
const key = conversationKey(SECRET, ANN);
const pairing = (letter: string): NodePairing => ({
  v: 1,
  endpoint: 'https://node.example',
  id: letter.repeat(43),
  secretKey: 'a'.repeat(64),
});

function account() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const settled = () => clock.pass(0);

  /** One of Ann's devices. */
  function device() {
    const records = personInMemory();
    const decrypt = vi.fn(async (_peer: string, text: string) => decryptNip44(text, key));
    const own = { pairing: null as NodePairing | null, said: [] as string[], signs: true, decrypt };
    const start = () =>
      createPairingSync({
        signer: {
          pubkey: ANN,
          nip44: { decrypt, encrypt: async (_peer, text) => encryptNip44(text, key) },
          async signEvent(event) {
            if (!own.signs) throw new Error('The signer is away.');
            return signEvent(event, SECRET);
          },
        },
        transport: relay.connect(),
        records,
        clock,
        current: () => own.pairing,
        adopt(next) {
          own.pairing = next;
        },
        say: (text) => void own.said.push(text),
      });
    return Object.assign(own, {
      start,
      /** The device is on, and looks after what its account has on relays. */
      copies() {
        const bookmarks = new BookmarkStore(records, ANN);
        createAccountCopies({ account: ANN, records, bookmarks, transport: relay.connect(), clock }).renew();
      },
      unpair() {
        own.pairing = null;
        noteUnpaired(records, ANN, nowSeconds(clock));
      },
    });
  }
  return { clock, relay, settled, device };
}

test('a node that the person pairs or unpairs on one device is paired or unpaired on all', async () => {
  const { relay, settled, device } = account();
  const [laptop, phone] = [device(), device()];
  const [onLaptop] = [laptop.start(), phone.start()];
  laptop.pairing = pairing('a');
  expect(await onLaptop.save(laptop.pairing)).toBe(true);
  await settled();
  expect(phone.pairing).toEqual(pairing('a'));
  expect(phone.said).toEqual([expect.stringContaining('Wirrel loaded')]);
  expect(relay.events[0]?.content).not.toContain('node.example');
  // a device asks the signer to open no copy that it wrote or has taken over itself
  laptop.start();
  phone.start();
  await settled();
  expect([laptop.decrypt.mock.calls.length, phone.decrypt.mock.calls.length]).toEqual([0, 1]);

  laptop.unpair();
  await onLaptop.retry();
  await settled();
  expect([laptop.pairing, phone.pairing]).toEqual([null, null]);
});

test('an unpaired node does not come back from the account, however long signer and relays are away', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { clock, relay, settled, device } = account();
  const [laptop, phone] = [device(), device()];
  laptop.pairing = pairing('a');
  await laptop.start().save(laptop.pairing);
  await clock.pass(5000);
  laptop.unpair();
  laptop.signs = false;
  laptop.start();
  await settled();
  expect(laptop.pairing).toBeNull();
  laptop.signs = true;
  relay.refuse = () => ({ error: new Error('away') });
  laptop.start();
  await settled();
  expect(laptop.said.at(-1)).toContain('waiting for your relays');
  relay.refuse = () => null;
  laptop.start();
  await settled();
  phone.start();
  await settled();
  expect([laptop.pairing, phone.pairing, relay.events.length]).toEqual([null, null, 2]);
});

test('the later change of two devices holds, also against a change that waited to be sent', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { clock, relay, settled, device } = account();
  const [laptop, phone] = [device(), device()];
  relay.refuse = () => ({ error: new Error('away') });
  laptop.pairing = pairing('a');
  const first = laptop.start();
  expect(await first.save(laptop.pairing)).toBe(false);
  first.close();
  relay.refuse = () => null;
  await clock.pass(5000);
  phone.pairing = pairing('b');
  await phone.start().save(phone.pairing);
  laptop.start();
  await settled();
  expect([laptop.pairing, phone.pairing]).toEqual([pairing('b'), pairing('b')]);
});

test('relays that delete and refuse what is 30 days old still bring the node, or its end, to the other devices', async () => {
  const DAY_MS = 86_400_000;
  const { clock, relay, settled, device } = account();
  const isOld = (event: NostrEvent) => nowSeconds(clock) - event.created_at > 30 * 86_400;
  relay.refuse = (event) => (isOld(event) ? { error: new Error('created_at too early') } : null);
  async function months() {
    for (let day = 0; day < 100; day++) {
      await clock.pass(DAY_MS);
      for (const event of relay.events.filter(isOld)) relay.lose(event.id);
    }
  }
  const [laptop, phone] = [device(), device()];
  laptop.pairing = pairing('a');
  const onLaptop = laptop.start();
  await onLaptop.save(laptop.pairing);
  laptop.copies();
  await months();
  const onPhone = phone.start();
  await settled();
  expect(phone.pairing).toEqual(pairing('a'));

  onPhone.close();
  laptop.unpair();
  await onLaptop.retry();
  await months();
  phone.start();
  await settled();
  expect(phone.pairing).toBeNull();
});
