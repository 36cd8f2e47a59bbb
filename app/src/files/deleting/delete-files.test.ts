/*
 * Runs the deletion of shared files and its later retries against pretend file servers, an
 * in-memory store and a clock that the tests move on. Each call of setUp gives fresh state: who
 * owns which blob, which servers are away, and which DELETE requests were made. The tests upload,
 * delete or retry, then compare the report with the blobs that are left and with the raw journal
 * text. One test puts a storage node in place of the pretend servers, to see how a deletion is
 * confirmed.
 */
import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { fileMetadataEvent } from '../../../../lib/files/file-metadata-event.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createNodeGrant } from '../../../../lib/node-grants/sign-access.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { readAuthorisation } from '../../../../testing/blob-authorisation.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createStorageNode } from '../../../../testing/storage-node.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { deleteUploadedFiles, retryFileDeletions } from './delete-files.ts';

const [annSk, earlierSk, benSk] = [1, 2, 3].map((digit) => new Uint8Array(32).fill(digit)) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [OLD, NEW] = ['https://old.example', 'https://new.example'];
/**
 * Must equal the key that deletion-journal.ts keeps to itself; otherwise the checks for null below
 * would pass without proving anything.
 */
const JOURNAL = 'quendle.blob-deletes.v1';
/**
 * In milliseconds, as the clock is moved on, while `until` in the journal counts seconds.
 */
const DAY = 86_400_000;

/** File servers, on which each blob belongs to the key that has put it there. */
function setUp() {
  const clock = createFakeClock();
  const store = personInMemory();
  const blobs = new Map<string, string>();
  const away = new Set<string>();
  const asked: string[] = [];
  const fetch = async (address: string, { method, headers }: RequestInit) => {
    const { origin, hostname: host } = new URL(address);
    // Noted before the server can fail, so that requests to a server that is away count too.
    if (method === 'DELETE') asked.push(address);
    if (away.has(origin)) throw new TypeError('Failed to fetch');
    if (method === 'HEAD') return new Response(null, { status: blobs.has(address) ? 200 : 404 });
    const hash = address.slice(-64);
    const authorization = new Headers(headers).get('Authorization') ?? '';
    const owner = readAuthorisation(authorization, { verb: 'delete', hash, host, now: nowSeconds(clock) });
    // For a blob that is not there, `?? owner` lets any valid authorisation through, so the answer
    // is 404 below and not 403.
    if (!owner || owner !== (blobs.get(address) ?? owner)) return new Response(null, { status: 403 });
    return new Response(null, { status: blobs.delete(address) ? 204 : 404 });
  };
  return {
    clock,
    store,
    blobs,
    away,
    asked,
    needs: {
      store,
      clock,
      // Runs the work at once without keeping others out, which is enough while the tests await
      // one call after another.
      lock: <T>(_name: string, work: () => Promise<T>) => work(),
      fetch: fetch as typeof globalThis.fetch,
    },
    /** The key puts so many files on the server. */
    upload(count: number, server: string, deviceSk = annSk) {
      // Numbers go on from the blobs already there, so that hashes differ between calls: after
      // upload(3, OLD) the next file gets 4, padded to 64 digits.
      const from = blobs.size + 1;
      return Array.from({ length: count }, (_, index) => {
        const sha256 = (from + index).toString(16).padStart(64, '0');
        blobs.set(`${server}/${sha256}`, publicKeyOf(deviceSk));
        return { url: `${server}/${sha256}`, sha256, key: 'device' };
      });
    },
  };
}

test('files go from every server that took one, each by the key that had put it there', async () => {
  const { needs, clock, blobs, upload } = setUp();
  const visits = [
    { deviceSk: earlierSk, uploads: upload(1, OLD, earlierSk) },
    { deviceSk: annSk, uploads: upload(2, NEW) },
  ];
  const [unnoted, bens] = [...upload(1, NEW), ...upload(1, NEW, benSk)].map((file) =>
    fileMetadataEvent({ ...file, size: 1 }, nowSeconds(clock)),
  ) as [ReturnType<typeof fileMetadataEvent>, ReturnType<typeof fileMetadataEvent>];
  const events = [signEvent(unnoted, annSk), signEvent(bens, benSk)];
  const report = await deleteUploadedFiles(needs, visits, events);
  // Three noted files and one known only from its event make 4. The event signed by benSk matches
  // the key of no visit, so it is passed over and does not count as refused.
  expect(report).toEqual({ found: 4, deleted: 4, refused: 0, pending: 0, details: [] });
  expect([...blobs.values()]).toEqual([publicKeyOf(benSk)]);
});

test.each([
  ['a device that may still read there sees', ['get', 'upload', 'delete'], []],
  [
    'a device that may not is told so',
    ['upload', 'delete'],
    ['deleted on group.example, not confirmed (this device can no longer read there)'],
  ],
] as const)('whether a file of the group is gone: %s', async (_, scopes, details) => {
  const { needs, clock } = setUp();
  const [base, roomId, sha256] = ['https://group.example', 'ab'.repeat(32), 'cd'.repeat(32)];
  const now = () => nowSeconds(clock);
  const node = createStorageNode({ base, authority: publicKeyOf(benSk), roomId, now });
  const terms = { roomId, device: publicKeyOf(annSk), server: 'group.example', bytes: 1000n, grantId: 'ef'.repeat(16) };
  const grant = createNodeGrant({ ...terms, scopes, createdAt: now() - 60, expiration: now() + 3600 }, benSk);
  await node.fetch(`${base}/groups/v1/events`, { method: 'POST', body: JSON.stringify(grant) });
  node.blobs.set(sha256, new Blob(['a file']));
  const visit = { deviceSk: annSk, uploads: [{ url: `${base}/${sha256}`, sha256 }] };
  const fetch = node.fetch as typeof globalThis.fetch;
  expect(await deleteUploadedFiles({ ...needs, fetch }, [visit], [])).toMatchObject({
    deleted: 1,
    pending: 0,
    details,
  });
  // Gone in both cases: the scopes change only what the device can confirm, not whether the file
  // is deleted.
  expect(node.blobs.size).toBe(0);
});

test('a server that is away is asked again for a week', async () => {
  const { needs, clock, store, blobs, away, asked, upload } = setUp();
  away.add(OLD);
  const uploads = [...upload(3, OLD), ...upload(1, NEW)];
  // All three count, even those for which no request went out: once a server is silent, the rest
  // fail with the same words.
  const details = ['3 on old.example: Could not reach old.example.'];
  const report = await deleteUploadedFiles(needs, [{ deviceSk: annSk, uploads }], []);
  expect(report).toEqual({ found: 4, deleted: 1, refused: 0, pending: 3, details });
  // those that had begun, and none after the first had failed
  expect(asked.filter((address) => address.startsWith(OLD)).length).toBeLessThanOrEqual(3);

  await clock.pass(6 * DAY);
  // Leave lasts a week, so after six days the entries are still live and stay in the journal.
  expect(await retryFileDeletions(needs)).toBe(3);
  away.clear();
  // The items are worked out from left to right, so the retry has ended before the blobs and the
  // journal are read. An empty journal is removed, hence null.
  expect([await retryFileDeletions(needs), blobs.size, store.get(JOURNAL)]).toEqual([0, 0, null]);
});

test('leave that has run out is not used, and goes', async () => {
  const { needs, clock, store, away, asked, upload } = setUp();
  away.add(OLD);
  await deleteUploadedFiles(needs, [{ deviceSk: annSk, uploads: upload(1, OLD) }], []);
  await clock.pass(7 * DAY);
  asked.length = 0;
  // Entries that have run out are dropped before anything is asked, so 0 means that none are left
  // to try, not that the file is gone.
  expect([await retryFileDeletions(needs), asked, store.get(JOURNAL)]).toEqual([0, [], null]);
});

test('a damaged journal stays as it is, and nothing is deleted by it', async () => {
  const { needs, store, away, asked, upload } = setUp();
  away.add(OLD);
  await deleteUploadedFiles(needs, [{ deviceSk: annSk, uploads: upload(1, OLD) }], []);
  asked.length = 0;
  const journal = store.get(JOURNAL) ?? '';
  // The first parses well but differs from its own JSON by a space, the second lacks fields, and
  // the third is not JSON.
  for (const damaged of [`${journal} `, '[{"url":1}]', '{']) {
    store.set(JOURNAL, damaged);
    await expect(retryFileDeletions(needs)).rejects.toThrow('could not be verified; the journal was retained');
    expect(store.get(JOURNAL)).toBe(damaged);
  }
  // Well formed, so it can be read, but the leave was signed for the old address. The entry stays,
  // and no DELETE goes out although the new server is up.
  store.set(JOURNAL, journal.replaceAll('old.example', 'new.example'));
  expect([await retryFileDeletions(needs), asked]).toEqual([1, []]);
});

test('files are also deleted while the journal is full', async () => {
  const { needs, store, away, upload } = setUp();
  // More than one portion of 50, so the journal is written for 50 files and then for 10.
  const visit = { deviceSk: annSk, uploads: upload(60, OLD) };
  away.add(OLD);
  await deleteUploadedFiles(needs, [visit], []);
  const [entry] = JSON.parse(store.get(JOURNAL) ?? '');
  const others = Array.from({ length: 1990 }, (_, index) => ({ ...entry, url: `${NEW}/${index}` }));
  store.set(JOURNAL, JSON.stringify(others));
  expect(await deleteUploadedFiles(needs, [visit], [])).toMatchObject({ deleted: 0, pending: 60 });
  // Beside the 1990 others there is room for 10 of the 60. The rest are cut off, yet the report
  // still counts them as pending.
  expect(JSON.parse(store.get(JOURNAL) ?? '')).toHaveLength(2000);
  away.clear();
  expect(await deleteUploadedFiles(needs, [visit], [])).toMatchObject({ deleted: 60, pending: 0 });
  // Requests are made from the entries in hand, not from the journal, so all 60 go and the others
  // are neither asked for nor lost.
  expect(JSON.parse(store.get(JOURNAL) ?? '')).toEqual(others);
});
