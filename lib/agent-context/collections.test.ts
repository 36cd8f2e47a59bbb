import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { startFiles } from '../../testing/files.ts';
import { toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../crypto/nip44.ts';
import { publicKeyOf, signDigest } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
import { signEvent } from '../nostr/event.ts';
import { LABELS } from '../room/labels.ts';
import { createContextCollections } from './collections.ts';
import { type ContextIdentity, writeContextEvent } from './context-event.ts';
import { type ContextGrant, createContextPolicy } from './policy.ts';

const DAY_ONE = 1_767_225_600;
const DAY = 24 * 60 * 60;
const ROOM = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
const keyOf = (seed: number) => new Uint8Array(32).fill(seed);
const fact = { kind: 'fact', source: 'Plan of January', observedAt: DAY_ONE } as const;

function identityOf(seed: number): ContextIdentity {
  const key = keyOf(seed);
  return {
    pubkey: publicKeyOf(key),
    signEvent: async (event) => signEvent(event, key, keyOf(0)),
    encrypt: async (peer, text) => encryptNip44(text, conversationKey(key, peer)),
    decrypt: async (peer, payload) => decryptNip44(payload, conversationKey(key, peer)),
  };
}
const [ann, ben] = [identityOf(1), identityOf(5)];

/** Ann vouches for a program, for the longest allowed time. */
function agentOfAnn(seed: number): ContextGrant {
  const [agent, issuedAt, expiresAt] = [publicKeyOf(keyOf(seed)), DAY_ONE, DAY_ONE + 30 * DAY];
  const text = [LABELS.agentOwner, agent, ann.pubkey, issuedAt, expiresAt, ''].join(':');
  const proof = { agent, principal: ann.pubkey, issuedAt, expiresAt, sig: signDigest(sha256(text), keyOf(1)) };
  return { subject: agent, role: 'read', expiresAt: DAY_ONE + 90 * DAY, agent: proof };
}

async function twoDevices() {
  const clock = createFakeClock();
  const files = await startFiles({ now: () => nowSeconds(clock) });
  onTestFinished(files.close);
  const open = (identity: ContextIdentity) =>
    createContextCollections({ identity, servers: [files.url], fetch, clock });
  return { clock, files, open, anns: open(ann), bens: open(ben) };
}

test('policy and snapshot have the same ids as in other programs', async () => {
  const collection = toHex(Uint8Array.from({ length: 32 }, (_, index) => index));
  const terms = { v: 1, collection, owner: ann.pubkey, title: 'Garden', scope: 'kith', room: ROOM, epoch: 1 };
  const policy = await writeContextEvent(ann, 'policy', { ...terms, grants: [] }, DAY_ONE);
  expect(policy.id).toBe('a19abfd03c89534ec7218fb4042822dccb2d030cf066b2fa9b41cbff5d68c2f1');
  const body = { v: 1, collection, policy, revision: 1, parent: null, ancestors: [], records: [] };
  const snapshot = await writeContextEvent(ann, 'snapshot', body, DAY_ONE);
  expect(snapshot.id).toBe('6af7c9fbf29ebee5399bce11bc15789bc52067e8c9fd3412105bd1e1300c953b');
  expect(createContextPolicy().snapshot(snapshot).policy.body).toEqual({ ...terms, grants: [] });
});

test('a person with access reads and writes, and can open no revision after access was revoked', async () => {
  const { anns, bens, files, clock } = await twoDevices();
  const { id, head } = await anns.create({ title: 'Garden', scope: 'kith', room: ROOM });
  await expect(anns.upload(id, 'https://elsewhere.example')).rejects.toThrow('not enabled on this device');
  const mayWrite = { subject: ben.pubkey, role: 'write', expiresAt: DAY_ONE + DAY } as const;
  const shared = await anns.setGrants(id, head, [mayWrite]);
  await expect(anns.access(id, ben.pubkey)).rejects.toThrow('Upload this context revision before sharing access.');
  await anns.upload(id, files.url);
  const access = await anns.access(id, ben.pubkey);
  expect(await bens.previewAccess(access)).toMatchObject({ title: 'Garden', owner: ann.pubkey, server: files.url });
  expect(await bens.importAccess(access)).toMatchObject({ role: 'write', head: shared.head });

  const written = await bens.append(id, shared.head, { ...fact, text: 'The beans go south' });
  const corrected = { ...fact, text: 'The beans go north', supersedes: written.records[0]?.id ?? '' };
  const { head: latest } = await bens.append(id, written.head, corrected);
  expect(bens.read(id).records.map(({ text }) => text)).toEqual(['The beans go north']);
  await expect(bens.append(id, written.head, corrected)).rejects.toThrow('Context changed');
  await expect(bens.setGrants(id, latest, [])).rejects.toThrow('Only the collection owner can change grants.');

  await bens.upload(id, files.url);
  const fromBen = await bens.access(id, ann.pubkey);
  await anns.importAccess(fromBen);
  const closed = await anns.setGrants(id, latest, []);
  await anns.upload(id, files.url);
  expect(closed.records).toHaveLength(1);
  await expect(anns.access(id, ben.pubkey)).rejects.toThrow('recipient grant');
  await expect(anns.importAccess(fromBen)).rejects.toThrow('Context policy rollback refused.');
  await clock.pass(2 * DAY * 1000);
  expect(bens.list()).toEqual([]);
});

test('a collection stays stored while this person may not read it, and is available again later', async () => {
  const { anns, bens, files, open, clock } = await twoDevices();
  const { id, head } = await anns.create({ title: 'Garden', scope: 'kith', room: ROOM });
  const until = (expiresAt: number) => [{ subject: ben.pubkey, role: 'read', expiresAt } as const];
  await anns.setGrants(id, head, until(DAY_ONE + DAY));
  await anns.upload(id, files.url);
  await bens.importAccess(await anns.access(id, ben.pubkey));
  await clock.pass(2 * DAY * 1000);
  expect(bens.list()).toEqual([]);

  const again = open(ben);
  await again.restore(await bens.save());
  expect(again.list()).toEqual([]);
  expect(() => again.read(id)).toThrow('Context collection not available.');
  // as with a wrong clock
  clock.setBack(2 * DAY * 1000);
  expect(again.list()).toMatchObject([{ title: 'Garden' }]);
});

test('access can be changed after the proofs of agents have expired', async () => {
  const { anns, clock } = await twoDevices();
  const { id, head } = await anns.create({ title: 'Garden', scope: 'personal' });
  const agents = [agentOfAnn(7), agentOfAnn(9)];
  await expect(
    anns.setGrants(id, head, [{ subject: ben.pubkey, role: 'read', expiresAt: DAY_ONE + DAY }]),
  ).rejects.toThrow('Personal context can only grant access to its owner’s agents.');
  const open = await anns.setGrants(id, head, agents);
  await clock.pass(31 * DAY * 1000);
  await anns.setGrants(id, open.head, agents.slice(1));
  expect(anns.grants(id)).toEqual([]);
});

test('only its owner can open a copy, also when a clock was ahead, and the signer seals each revision once', async () => {
  const { anns, bens, open, clock } = await twoDevices();
  clock.setBack(-365 * DAY * 1000);
  const { id, head } = await anns.create({ title: 'Garden', scope: 'personal' });
  clock.setBack(365 * DAY * 1000);
  const before = await anns.append(id, head, { ...fact, text: 'Water is off' });
  const encrypt = vi.spyOn(ann, 'encrypt');
  const copy = await anns.save();
  expect(await anns.save()).toBe(copy);
  expect(encrypt).toHaveBeenCalledTimes(1);

  const again = open(ann);
  await again.restore(copy);
  expect(again.read(id)).toEqual(before);
  await expect(bens.restore(copy)).rejects.toThrow('Invalid encrypted context cache.');
  const damaged = JSON.parse(copy);
  damaged.collections.push({ ...damaged.collections[0], envelope: `${damaged.collections[0].envelope}\n` });
  const fresh = open(ann);
  await expect(fresh.restore(JSON.stringify(damaged))).rejects.toThrow('not canonical Base64');
  expect(fresh.list()).toEqual([]);
});
