import { afterEach, expect, test, vi } from 'vitest';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { inboxRelayListTemplate } from '../../../../lib/nostr/inbox-relays.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createNostrDirectory } from './directory.ts';
import { openInboxRelaySettings } from './inbox-relays-dialog.tsx';

const annSk = new Uint8Array(32).fill(1);
const A = 'wss://a.example/';
const field = () => document.querySelector<HTMLTextAreaElement>('#dmRelayList') as HTMLTextAreaElement;
const save = () => document.querySelector<HTMLButtonElement>('#dmRelaySave') as HTMLButtonElement;
const status = () => document.querySelector('#dmRelayStatus')?.textContent;

afterEach(() => document.querySelector('dialog')?.remove());

function open(signedBy = annSk, setsTime = 0) {
  const clock = createFakeClock();
  const now = clock.nowMs() / 1000;
  const known = (relay: string, createdAt: number) => signEvent(inboxRelayListTemplate([relay], createdAt), annSk);
  const account = known(A, now).pubkey;
  let [give, end, isAnswering] = [(_list: NostrEvent) => {}, () => {}, false];
  const directory = createNostrDirectory({
    clock,
    openPool: () => ({
      subscribe(_filters, onEvent, onStoredEnd) {
        give = (list) => onEvent(list, '', true);
        end = () => onStoredEnd?.();
        return () => {};
      },
      query: async () => ({ events: [], complete: true }),
      health: () => [{ readEvidence: isAnswering ? 'confirmed' : undefined }] as never,
      close() {},
    }),
  });
  const publish = vi.fn(async (_list: NostrEvent, _relays: readonly string[]) => {});
  openInboxRelaySettings({
    document,
    clock,
    account,
    directory,
    publish,
    life: { signal: new AbortController().signal },
    defaults: ['wss://default.example/'],
    signer: {
      pubkey: account,
      signEvent: async (list) => signEvent({ ...list, created_at: list.created_at + setsTime }, signedBy),
    },
  });
  const answer = (...lists: readonly NostrEvent[]) => {
    isAnswering = true;
    for (const list of lists) give(list);
    end();
  };
  return { clock, now, known, publish, answer };
}

test('nothing can be replaced before it is known what that is, and a new list is newer than the one before', async () => {
  const { clock, now, known, publish, answer } = open();
  await clock.pass(8_000);
  expect([field().value, field().disabled, save().disabled]).toEqual(['', true, true]);
  expect(status()).toContain('could not be checked');

  answer(known(A, now + 30));
  await clock.pass(0);
  expect([field().value, save().disabled, status()]).toEqual([A, false, '']);

  field().value = 'https://a.example';
  save().click();
  await expect.poll(status).toBe('Not saved: every relay must be a wss:// address.');
  field().value = `${A}, wss://b.example`;
  save().click();
  await expect.poll(status).toBe('Your Nostr inbox relays were published.');
  const [list] = publish.mock.lastCall ?? [];
  expect(list).toMatchObject({
    kind: 10050,
    created_at: now + 31,
    tags: [
      ['relay', A],
      ['relay', 'wss://b.example/'],
    ],
  });
});

test('a person without inbox relays is offered the defaults', async () => {
  const { clock, answer } = open();
  await clock.pass(0);
  answer();
  await clock.pass(0);
  expect([field().value, save().disabled]).toEqual(['wss://default.example/', false]);
  expect(status()).toContain('Public defaults are ready');
});

test('a list that the extension signed for another account replaces nothing', async () => {
  const { clock, now, known, publish, answer } = open(new Uint8Array(32).fill(2));
  await clock.pass(0);
  answer(known(A, now));
  await clock.pass(0);
  save().click();
  await expect.poll(status).toBe('Not saved: your signer signed for another account, or changed the list.');
  expect(publish).not.toHaveBeenCalled();
});

test('a list is saved also when the signer sets its own time', async () => {
  const { clock, now, known, publish, answer } = open(annSk, 2);
  await clock.pass(0);
  answer(known(A, now));
  await clock.pass(0);
  save().click();
  await expect.poll(status).toBe('Your Nostr inbox relays were published.');
  expect(publish).toHaveBeenCalledOnce();
});
