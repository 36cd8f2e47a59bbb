/*
 * Tests how a device answers a keeper's challenge with a signed event, given a permission that
 * names the device. The signing object is created beside the vault but shares its coordinator, so
 * an overview call on the vault confirms the state for both. The first test shows that each
 * signature needs a fresh yes; the second that unsuitable requests fail before the prompt.
 */
import { expect, test } from 'vitest';
import { signEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { createMemoryStore } from '../../storage/memory-store.ts';
import { createRevisionSignal } from '../../storage/rendezvous-vault.ts';
import { device } from '../formats/formats-fixture.ts';
import { box, id, kay, node, permissionWith, repeated, T, WEEK } from '../revocation/revocation-fixture.ts';
import { createInboxSigning, type InboxPrompt, type KeeperInboxAuthRequest } from './sign-inbox-auth.ts';
import { createVaults } from './vault-fixture.ts';

const refused = (refusal: string) => ({ ok: false, refusal });
const permission = permissionWith({ device });
const request: KeeperInboxAuthRequest = {
  v: 1,
  box: node,
  keeper: kay,
  permission,
  challenge: id(9),
  expires_at: T + 120,
};

async function setUp() {
  const { openWindow, world } = await createVaults();
  const { context, coordinator, vault } = openWindow();
  const signal = createRevisionSignal(createMemoryStore(), 'revision');
  const signing = createInboxSigning({ coordinator, signal, now: () => world.now });
  const asked: InboxPrompt[] = [];
  const sign = (given = request, answer: 'approve' | 'deny' = 'approve') =>
    signing.signKeeperInboxAuthV1(context(), given, async (prompt) => {
      asked.push(prompt);
      return answer;
    });
  const confirm = () => vault.overview(context());
  return { signing, sign, asked, confirm, world };
}

test('the person is asked each time before their device says who it is', async () => {
  const { signing, sign, asked, confirm } = await setUp();
  // Refused before the person is asked: the list of prompts checked at the end has no entry for
  // this call.
  expect(await sign()).toEqual(refused('witness-pending'));
  await confirm();
  const signed = await sign();
  if (!signed.ok) throw new Error(signed.refusal);
  const { event } = signed.value;
  expect([event.pubkey, event.created_at, verifyEventUncached(event)]).toEqual([device, T, true]);
  expect(event.tags).toEqual([
    ['relay', box.eventUrl],
    ['challenge', id(9)],
  ]);
  expect(signing.acceptKeeperInboxAuthReply(request, signed.value)).toEqual(signed);
  const other = { ...request, challenge: id(8) };
  // A reply belongs to the request it was signed for; another challenge alone is enough to make it
  // a replay.
  expect(signing.acceptKeeperInboxAuthReply(other, signed.value)).toEqual(refused('replay'));
  expect(await sign(request, 'deny')).toEqual(refused('denied'));
  // Two prompts for two identical requests: the earlier approval does not carry over.
  expect(asked).toMatchObject([1, 2].map(() => ({ keeper: kay, destination: box.eventUrl, device })));
});

test('the device signs nothing without a permission that counts now, for this device and that server', async () => {
  const { sign, asked, confirm, world } = await setUp();
  await confirm();
  // 2,592,000 seconds are 30 days, so this permission runs one second longer than that.
  const longer = permissionWith({ device, expiration: String(T + 2_592_001) });
  // Signed afresh over the longer tag list, so the signature fits the event and the extra tag is
  // what differs.
  const more = signEvent({ ...permission, tags: [...permission.tags, ['more', '1']] }, repeated(3));
  const cases: [string, Partial<KeeperInboxAuthRequest>][] = [
    ['malformed', { box: id(7) }],
    ['malformed', { permission: more }],
    ['malformed', { permission: { ...permission, created_at: T + 1 } }],
    ['unauthorised', { permission: permissionWith() }],
    ['expired', { permission: longer }],
    ['expired', { expires_at: T + 121 }],
  ];
  // Each case changes one field of a request that is otherwise signed. The last one passes the
  // limit by a second, since T + 120 is accepted.
  for (const [refusal, change] of cases) expect(await sign({ ...request, ...change })).toEqual(refused(refusal));
  world.now = T + WEEK;
  // The request's own expiry moves along with the clock and stays 120 seconds ahead, so it cannot
  // be the cause of this refusal.
  expect(await sign({ ...request, expires_at: T + WEEK + 120 })).toEqual(refused('expired'));
  expect(asked).toEqual([]);
});
