/*
 * Plays the group storage out in memory, against two simulated nodes whose faults a test can
 * choose. createRoom wires a grant ledger, a fake clock and a routing fetch into
 * createGroupStorage, and hands back the request logs and reported troubles, so a test can check
 * what was asked of whom and not just the result. Nodes, grants and uptime follow the true clock,
 * while the device reads it through an offset that a test may change midway. The deletion tests
 * send deleteBlob through the same fetch, and the last test saves the ledger and opens it again.
 */
import { describe, expect, test } from 'vitest';
import { fromUtf8, toHex, utf8 } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { deleteAuthorisation, deleteBlob } from '../../../../lib/files/blossom-delete.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createGrantLedger } from '../../../../lib/node-grants/grant-ledger.ts';
import { createNodeGrant, type GrantTerms } from '../../../../lib/node-grants/sign-access.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createStorageNode, type StorageNodeOptions } from '../../../../testing/storage-node.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { createGroupStorage } from './group-storage.ts';
import { openStorageGrants, saveStorageGrants } from './group-storage-grants.ts';

const authoritySk = new Uint8Array(32).fill(1);
const deviceSk = new Uint8Array(32).fill(2);
const roomId = 'ab'.repeat(32);
const identity = { authority: publicKeyOf(authoritySk), roomId, device: publicKeyOf(deviceSk) };
/**
 * One address has a path and the other a port. A grant names just the hostname, but faults,
 * routing and the stored address go by the whole base.
 */
const [one, two] = ['https://one.example/group', 'https://two.example:8443'];

const envelope = new Blob(['an envelope']);
const hash = toHex(sha256(utf8('an envelope')));
const WAITING = 'Waiting for the group’s storage.';

/**
 * A fault sees the request before the node does: a response it returns is the answer, undefined
 * leaves the node to answer, and a throw is a failed connection.
 */
type Fault = StorageNodeOptions['fault'];

/** A room with two nodes; the device has a grant for each of them, which the nodes have not heard of. */
function createRoom(faults: { readonly [base: string]: Fault } = {}, granted = [one, two]) {
  const clock = createFakeClock();
  /** How far the device's clock is off. */
  const device = { offMs: 0 };
  // Only the device's clock is shifted. The offset is read at each call, so a test can set the
  // clock wrong, or right again, after the storage was made.
  const wrongClock = { ...clock, nowMs: () => clock.nowMs() + device.offMs };
  const grants = createGrantLedger(identity);
  // Valid from a minute ago until ten days from now (864,000 seconds). The changes are spread
  // last, so they replace these terms before the authority signs.
  const grant = (base: string, changes: Partial<GrantTerms> = {}) =>
    createNodeGrant(
      {
        roomId,
        device: identity.device,
        server: new URL(base).hostname,
        bytes: 1_000_000n,
        scopes: ['get', 'upload', 'delete'],
        grantId: 'cd'.repeat(16),
        createdAt: nowSeconds(clock) - 60,
        expiration: nowSeconds(clock) + 864_000,
        ...changes,
      },
      authoritySk,
    );
  // The index gives each grant an id of its own: 00 sixteen times for the first, 01 sixteen times
  // for the second. An empty list leaves the ledger without grants.
  for (const [index, base] of granted.entries()) grants.offer(grant(base, { grantId: `0${index}`.repeat(16) }));
  const nodes = [one, two].map((base) => {
    const fault = faults[base];
    return createStorageNode({ base, ...identity, now: () => nowSeconds(clock), ...(fault && { fault }) });
  });
  const fetch = async (url: string, init: RequestInit) => {
    // The slash keeps a longer name that merely begins with a base from matching. An unknown
    // address throws the TypeError that a real fetch gives when it cannot connect.
    const node = nodes.find(({ base }) => url.startsWith(`${base}/`));
    if (!node) throw new TypeError('Failed to fetch');
    return node.fetch(url, init);
  };
  const troubles: string[] = [];
  const closing = new AbortController();
  const storage = createGroupStorage({
    grants,
    deviceSk,
    clock: wrongClock,
    signal: closing.signal,
    // Both nodes are listed whatever was granted, so a missing grant is found in the ledger and
    // not in the list.
    nodes: () => [one, two],
    fetch: fetch as typeof globalThis.fetch,
    // Uptime leaves the offset out: changing it moves the device's time against uptime, as when a
    // person sets the clock, while passing time moves both.
    uptimeMs: () => clock.nowMs(),
    onAcknowledged() {},
    onTrouble: (reason) => troubles.push(reason),
  });
  // The nodes' own logs, taken before the first request and filled as requests arrive. The first
  // belongs to one, the second to two.
  const asked = nodes.map(({ requests }) => requests);
  return {
    storage,
    grants,
    grant,
    clock,
    device,
    nodes,
    asked,
    troubles,
    closing,
    fetch: fetch as typeof globalThis.fetch,
  };
}

/**
 * The body has to be null, because Response throws when a 204 is given one.
 */
const status = (code: number, headers: HeadersInit = {}) => new Response(null, { status: code, headers });
/**
 * A HEAD without Authorization is what a stranger could send; the storage uses it to learn whether
 * a node gives files to anyone.
 */
const isProbe = (method: string, init: RequestInit) =>
  method === 'HEAD' && !new Headers(init.headers).has('Authorization');
const nobody: Fault = () => {
  throw new TypeError('Failed to fetch');
};

describe('a file', () => {
  test('goes to the first node that takes it, which hears of the grant by then, and comes back', async () => {
    const { storage, asked } = createRoom();
    const stored = { status: 'stored', url: `${one}/${hash}`, base: one, size: envelope.size };
    expect(await storage.upload(envelope, hash)).toEqual(stored);
    expect(await (await storage.get(hash)).text()).toBe('an envelope');
    // The 401 shows that the node is closed to strangers, and only then is the grant posted. The
    // read needs neither step again, and the second node is not asked at all.
    expect(asked).toEqual([
      [`HEAD /${hash} 401`, 'POST /groups/v1/events 201', 'PUT /upload 201', `GET /${hash} 200`],
      [],
    ]);
  });

  test('can be read in part, and no node gives more or less than that', async () => {
    const { storage } = createRoom();
    await storage.upload(envelope, hash);
    const read = async (first: number, last: number) => fromUtf8(await storage.getRange(hash, { first, last }));
    // Both ends count: places 3 to 6 are 6 - 3 + 1 = 4 bytes. Places 3 to 60 would be 58, but the
    // envelope has 11 bytes, so 8 are left from there.
    expect(await read(3, 6)).toBe('enve');
    await expect(read(3, 60)).rejects.toThrow('A node answered a range with the wrong number of bytes.');
    await expect(read(3, 2)).rejects.toThrow('A range needs a start and an end, in order.');

    // A node that ignores the range answers 200 with all 11 bytes. That status is accepted, but
    // reading stops at the cap of 4.
    const whole: Fault = (method) => (method === 'GET' ? new Response(envelope) : undefined);
    const other = createRoom({ [one]: whole }, [one]);
    await expect(other.storage.getRange(hash, { first: 3, last: 6 })).rejects.toThrow('the wrong number of bytes');
  });

  test('goes to another node when the first gives files to strangers, which is never asked again', async () => {
    const redirect: Fault = (method, _, init) => (isProbe(method, init) ? status(302) : undefined);
    const { storage, asked, troubles } = createRoom({ [one]: redirect });
    // Two uploads, yet the first node's log holds a single probe and the trouble is reported once:
    // the verdict on an open node is remembered.
    for (const _ of 'ab') expect(await storage.upload(envelope, hash)).toMatchObject({ status: 'stored', base: two });
    expect([asked[0], troubles]).toEqual([[`HEAD /${hash} 302`], ['node-open']]);

    const open = createRoom({ [one]: redirect, [two]: () => status(200) });
    const detail = expect.stringContaining('giving files to anyone who asks');
    expect(await open.storage.upload(envelope, hash)).toEqual({ status: 'held', reason: 'node-open', detail });
    await expect(open.storage.get(hash)).rejects.toMatchObject({ name: 'GroupStorageError', reason: 'node-open' });
  });

  test('is held while no node answers, and goes once one does', async () => {
    let isDown = true;
    const down: Fault = (...request) => (isDown ? nobody(...request) : undefined);
    const { storage } = createRoom({ [one]: down, [two]: () => status(503) });
    expect(await storage.upload(envelope, hash)).toEqual({ status: 'held', reason: 'unreachable', detail: WAITING });
    // For a read the same silence means absent: there is no file, the answers are not all 403, and
    // not every node is open.
    await expect(storage.get(hash)).rejects.toMatchObject({ reason: 'absent' });
    isDown = false;
    expect(await storage.upload(envelope, hash)).toMatchObject({ status: 'stored' });
  });

  test('is not taken for another one that a node hands out', async () => {
    // Same length, other last letter: the size gives nothing away, so only the hash can tell.
    const other: Fault = (method) => (method === 'GET' ? new Response('an envelopf') : undefined);
    const { storage, nodes } = createRoom({ [one]: other });
    await expect(storage.get(hash)).rejects.toThrow('The download is not the file the message named.');
    // Put straight into the second node. The first still answers with the wrong file, and the read
    // has to go on past it.
    nodes[1]?.blobs.set(hash, envelope);
    expect(await (await storage.get(hash)).text()).toBe('an envelope');
    // Both nodes send 11 bytes against a cap of 3, so the size is the complaint whichever is asked
    // last.
    await expect(storage.get(hash, { prefer: two, maxBytes: 3 })).rejects.toThrow('bigger than this app will take');
  });

  test.each<[string, object]>([
    ['elsewhere', { url: `https://two.example/${hash}` }],
    ['outside its group', { url: `https://one.example/other/${hash}` }],
    ['in another size', { size: 1 }],
  ])('is not called stored when a node says it has it %s', async (_, changes) => {
    // A reply that would be accepted, but for the one field each case replaces. Only the first
    // node has a grant, so no other can take the file instead.
    const reply = { url: `${one}/${hash}`, sha256: hash, size: envelope.size, ...changes };
    const lie: Fault = (method) => (method === 'PUT' ? Response.json(reply) : undefined);
    const { storage } = createRoom({ [one]: lie }, [one]);
    expect(await storage.upload(envelope, hash)).toMatchObject({ status: 'held', reason: 'refused' });
  });

  test('can be cancelled, also while the node keeps all members waiting', async () => {
    const { storage, closing } = createRoom({ [one]: () => new Promise(() => {}) });
    const stop = new AbortController();
    const upload = storage.upload(envelope, hash, { signal: stop.signal });
    // Has no signal of its own: aborting the upload leaves it waiting, and only the end of the
    // whole storage stops it.
    const read = storage.get(hash);
    stop.abort();
    await expect(upload).rejects.toThrow('The upload was cancelled.');
    closing.abort();
    await expect(read).rejects.toThrow('The read was cancelled.');
  });
});

describe('access', () => {
  test('is shown once more to a node that has forgotten it', async () => {
    let refusals = 1;
    // The method is tested first, so only a PUT uses up the refusal: the first gets 403 and the
    // second reaches the node.
    const forgetful: Fault = (method) =>
      method === 'PUT' && refusals-- > 0 ? status(403, { 'X-Reason': 'not-granted' }) : undefined;
    const { storage, asked } = createRoom({ [one]: forgetful });
    expect(await storage.upload(envelope, hash)).toMatchObject({ status: 'stored', base: one });
    const retry = ['PUT /upload 403', 'POST /groups/v1/events 409', 'PUT /upload 201'];
    // The first two entries, probe and first showing of the grant, are cut off. A 409 on the
    // second showing does not stop the upload from being tried again.
    expect(asked[0]?.slice(2)).toEqual(retry);
  });

  test('that was not granted yet, or was taken back, is told apart', async () => {
    const { storage, grants, grant, clock, troubles } = createRoom({}, []);
    expect(await storage.upload(envelope, hash)).toMatchObject({ status: 'held', reason: 'no-grant' });
    const at = nowSeconds(clock);
    // A revocation is offered like a grant, which lets the ledger tell leave taken back from leave
    // never given. Each id is 32 characters of the address's hash.
    for (const base of [one, two])
      grants.offer(grant(base, { createdAt: at, status: 'revoked', grantId: toHex(sha256(base)).slice(0, 32) }));
    await expect(storage.get(hash)).rejects.toThrow('This device is no longer let in to the group’s storage.');
    expect(troubles).toEqual(['no-grant', 'locked-out']);
  });

  test('waits while the clock is wrong, until the person has set it', async () => {
    const { storage, device, clock, asked, troubles } = createRoom({}, [one]);
    device.offMs = -600_000;
    const held = { status: 'held', reason: 'clock' };
    expect(await storage.upload(envelope, hash)).toMatchObject(held);
    const before = asked[0]?.length;
    // An hour passes for device and nodes alike, so the device stays ten minutes behind. Waiting
    // alone must not lead to another request or a second report.
    await clock.pass(3_600_000);
    expect(await storage.upload(envelope, hash)).toMatchObject(held);
    await expect(storage.get(hash)).rejects.toThrow('This device’s clock is wrong');
    expect([asked[0]?.length, troubles]).toEqual([before, ['clock']]);

    device.offMs = 0;
    expect(await storage.upload(envelope, hash)).toMatchObject({ status: 'stored' });
  });
});

describe('a stored file', () => {
  const authorise = (target: string, now: number) =>
    signEvent(deleteAuthorisation({ hash, server: new URL(target).origin, now, target }), deviceSk);

  test('is deleted by a device that can no longer see whether it is gone', async () => {
    const { storage, nodes, clock, fetch, closing } = createRoom();
    await storage.upload(envelope, hash);
    const url = `${one}/${hash}`;
    const authorisation = authorise(url, nowSeconds(clock));
    const options = { fetch, signal: closing.signal };
    const unseen = 'deleted on one.example, not confirmed (this device can no longer read there)';
    expect(await deleteBlob(url, authorisation, options)).toEqual({ status: 'deleted', detail: unseen });
    expect(nodes[0]?.blobs.size).toBe(0);
  });

  // First the answer to the DELETE, then to any other request. The 0 marks rows that need no
  // second answer: Response throws on a status below 200.
  test.each<[number, number, string, string]>([
    [409, 0, 'failed', 'one.example holds the file again.'],
    [500, 0, 'failed', 'one.example answered 500: disk <b>full</b>.'],
    [204, 200, 'kept', 'one.example still serves the file.'],
    [204, 503, 'failed', 'one.example answered 503 when asked whether the file is gone.'],
  ])('answers %i, then %i: %s', async (first, then, outcome, detail) => {
    const { clock, fetch, closing } = createRoom({
      [one]: (method) => status(method === 'DELETE' ? first : then, { 'X-Reason': 'disk <b>full</b>' }),
    });
    const url = `${one}/${hash}`;
    const authorisation = authorise(url, nowSeconds(clock));
    const result = await deleteBlob(url, authorisation, { fetch, signal: closing.signal });
    expect(result).toEqual({ status: outcome, detail });
  });
});

test('a device keeps its leave to use the storage of a room', () => {
  const store = personInMemory();
  const { grants } = createRoom();
  saveStorageGrants(store, roomId, grants);
  expect(openStorageGrants(store, identity).snapshot()).toEqual(grants.snapshot());
  // Saving an empty ledger removes the record instead of keeping an empty one.
  saveStorageGrants(store, roomId, createGrantLedger(identity));
  expect(store.keys()).toEqual([]);
});
