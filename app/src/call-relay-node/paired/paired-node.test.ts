import { expect, test, vi } from 'vitest';
import type { AskNode } from '../../../../lib/call-relay-node/node-request.ts';
import { WirrelRequestError } from '../../../../lib/call-relay-node/request-error.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import type { Owner } from '../../../../lib/flow/attempt.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import { createNodeAnswers } from '../../../../testing/call-relay-node.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { type Account, createAccountContext } from '../../account/account-context.ts';
import { createAccountMemory } from '../../account/remembered-account.ts';
import { CALL_RELAY_PAIRING, pairingSyncState } from '../../records/call-relay-pairing.ts';
import { deviceInMemory, personInMemory } from '../../records/records-fixture.ts';
import { createPairedNode, type PairedNodeNeeds } from './paired-node.ts';

const ANN = publicKeyOf(new Uint8Array(32).fill(1));
const endpoint = 'https://node.example';
/** An account whose signer only tells the person's key. */
const annsAccount = { pubkey: ANN, method: 'redirect', signer: {} } as unknown as Account;

function world() {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const clock = createFakeClock();
  const records = personInMemory();
  const account = createAccountContext(createAccountMemory(deviceInMemory(), createMemoryStore()));
  const codes = new Set<string>();
  const answer = createNodeAnswers({
    secretKey: new Uint8Array(32).fill(3),
    endpoint,
    codes,
    turn: { urls: [], secret: '' },
    now: () => nowSeconds(clock),
  });
  const asked: string[] = [];
  const line = { isCut: false };
  const ask: AskNode = async (_, path, body, key) => {
    asked.push(path);
    if (line.isCut) throw new WirrelRequestError(0);
    const { status, body: given } = answer(path, body as Record<string, unknown>, publicKeyOf(key));
    if (status !== 200) throw new WirrelRequestError(status);
    return given as Record<string, unknown>;
  };
  const said: string[] = [];
  const questions: { readonly question: Question; answer(agrees: boolean): void }[] = [];
  const node = createPairedNode({
    window: { addEventListener() {} },
    clock,
    ask,
    people: { account, current: { records, signerRestored: Promise.resolve() } },
    network: { nostr: true, listen() {} },
    dialogs: {
      confirmInRoom: (owner: Owner, question: Question) =>
        new Promise<boolean>((resolve) =>
          questions.push({ question, answer: (agrees) => resolve(agrees && owner.current()) }),
        ),
    },
    showStatus: ({ text }: { text: string }) => void said.push(text),
  } as unknown as PairedNodeNeeds);
  return {
    account,
    records,
    node,
    line,
    asked,
    said,
    questions,
    link(seconds = 360) {
      const code = String(codes.size).padEnd(43, 'c');
      codes.add(code);
      const fields = { v: 1, code, expiresAt: nowSeconds(clock) + seconds, endpoint };
      return `#wirrel=${Buffer.from(JSON.stringify(fields)).toString('base64url')}`;
    },
  };
}

test('a guest pairs a node for themselves, and is asked about one link at a time', async () => {
  const { node, said, questions, link } = world();
  const paired = node.pair(link());
  await node.pair(link());
  await expect.poll(() => questions.length).toBe(1);
  expect(questions[0]?.question.message).toMatch(/^node\.example will help .* This pairing stays on this device\.$/);
  questions[0]?.answer(true);
  await paired;
  expect([node.state, node.endpoint, node.pairingOf(ANN)]).toEqual(['paired', endpoint, null]);
  expect(said).toEqual([expect.stringContaining('Wirrel paired on this device. Your calls use it')]);

  await node.unpair();
  expect([node.state, said.at(-1)]).toEqual(['none', expect.stringContaining('Wirrel unpaired.')]);
});

test('a node that is gone for good can be forgotten, after a question', async () => {
  const { node, line, said, questions, link } = world();
  const answerNext = async (agrees: boolean) => {
    await expect.poll(() => questions.length).toBe(1);
    questions.pop()?.answer(agrees);
  };
  await Promise.all([node.pair(link()), answerNext(true)]);
  line.isCut = true;
  await Promise.all([node.unpair(), answerNext(false)]);
  expect([node.state, node.status]).toEqual(['paired', expect.stringContaining('could not be unpaired')]);
  await Promise.all([node.unpair(), answerNext(true)]);
  expect([node.state, said.at(-1)]).toEqual(['none', expect.stringContaining('pairing forgotten')]);
});

test('a person who changes the account while they are asked has agreed to nothing', async () => {
  const { account, node, asked, said, questions, link } = world();
  const paired = node.pair(link());
  await expect.poll(() => questions.length).toBe(1);
  await account.replace(annsAccount);
  questions[0]?.answer(true);
  await paired;
  expect([asked, said, node.state, node.status]).toEqual([[], [], 'none', '']);
});

test('a link that has run out pairs nothing, and says what to do', async () => {
  const { node, questions, link } = world();
  await node.pair(link(361));
  expect([questions.length, node.state]).toEqual([0, 'none']);
  expect(node.status).toContain('Copy a fresh pairing link');
});

test('a pairing that cannot be read can be removed, and the account hears of that once its signer is back', async () => {
  const { account, records, node } = world();
  await account.replace(annsAccount);
  records.set(CALL_RELAY_PAIRING, '{');
  expect([node.state, node.pairingOf(ANN)]).toEqual(['unreadable', null]);
  await node.unpair();
  expect([node.state, pairingSyncState(records, ANN).removalAt]).toEqual(['none', expect.any(Number)]);
});
