/*
 * Exercises the life of an encrypted file on a file server: sealing, the signed upload, the
 * checked reply, the download and the deletion. One test runs the whole path against a server
 * started for it; the tests after it stub fetch, or call helpers directly, to pin down single
 * rules and error messages. The stubbed tests share one small blob, its hash and a matching
 * descriptor, and the failure cases mostly spoil one part of an otherwise valid exchange. Expected
 * times are worked out from a fixed clock, so a change to the authorisation lifetimes shows up
 * here as a changed number.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { startFiles } from '../../testing/files.ts';
import { toHex, utf8 } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { type NostrEvent, signEvent, type UnsignedEvent } from '../nostr/event.ts';
import { type UploadOptions, uploadAuthorisationLifetime, uploadEnvelopeBlob } from './blossom.ts';
import { blossomOrigin, canonicalBlobUrl } from './blossom-address.ts';
import { checkDeleteAuthorisation, deleteAuthorisation, deleteBlob } from './blossom-delete.ts';
import { sealEnvelope } from './envelope.ts';
import { fetchAttachment } from './fetch-attachment.ts';
import { fileMetadataEvent } from './file-metadata-event.ts';

const NOW = 1_767_225_600;
const SERVER = 'https://files.example';
const KEY = new Uint8Array(32).fill(0x22);
/**
 * Signs for real, because the upload verifies the signature before it sends anything; a made-up
 * event would be refused.
 */
const sign = async (event: UnsignedEvent) => signEvent(event, KEY);
const bytes = utf8('an envelope');
const envelope = new Blob([bytes]);
const hash = toHex(sha256(bytes));
/**
 * The mixed case of the type is deliberate: the upload is expected to give it back in lower case.
 * The size is 11, the byte length of the text above.
 */
const descriptor = { url: `${SERVER}/${hash}`, sha256: hash, size: bytes.length, type: 'Application/X' };

/**
 * A string goes out as it stands and anything else as JSON, so a case can also send a body that is
 * no JSON. The response is built anew on each call, since a body can be read only once.
 */
const answering = (body: unknown, init: ResponseInit = {}) =>
  vi.fn<typeof fetch>(async () => new Response(typeof body === 'string' ? body : JSON.stringify(body), init));

/**
 * The hash goes in as upper case while the expectations use lower case, so each successful upload
 * also shows that it is normalised. Options given by a test replace the defaults.
 */
const upload = (options: Partial<UploadOptions>) =>
  uploadEnvelopeBlob(SERVER, envelope, hash.toUpperCase(), {
    fetch: answering(descriptor),
    sign,
    now: NOW,
    ...options,
  });

const sentAuthorisation = (request: ReturnType<typeof answering>): NostrEvent => {
  // Only the first request is looked at, so a test that wants to see a second upload needs a new
  // stub. Without the header the text is empty and JSON.parse throws.
  const header = new Headers(request.mock.calls[0]?.[1]?.headers).get('Authorization') ?? '';
  return JSON.parse(atob(header.replace('Nostr ', '')));
};

test('a file goes to a server, comes back by what a message says of it, and is gone after its deletion', async () => {
  const files = await startFiles();
  // Registered before the first expectation, so that the server is closed even when the test fails
  // halfway.
  onTestFinished(files.close);
  const now = Math.floor(Date.now() / 1000);
  const sealed = sealEnvelope(utf8('hello'), { name: 'a.txt', type: 'text/plain' });
  const { url } = await uploadEnvelopeBlob(files.url, new Blob([sealed.envelope]), sealed.sha256, { fetch, sign, now });
  const progress: unknown[] = [];
  const opened = await fetchAttachment(
    { url, sha256: sealed.sha256, key: sealed.key },
    { fetch, onProgress: (...step) => progress.push(step) },
  );
  expect([opened.name, await opened.source.text()]).toEqual(['a.txt', 'hello']);
  // Progress counts bytes of the padded envelope, not the five bytes of the text inside.
  expect(progress.at(-1)).toEqual([sealed.envelope.length, sealed.envelope.length]);

  const authorisation = await sign(deleteAuthorisation({ hash: sealed.sha256, server: files.url, now }));
  expect(await deleteBlob(url, authorisation, { fetch })).toEqual({ status: 'deleted' });
  expect(files.blobs.size).toBe(0);
});

test('an upload is authorised for this blob, this server and a short while', async () => {
  const request = answering(descriptor, { status: 201 });
  expect(await upload({ fetch: request })).toEqual({ ...descriptor, type: 'application/x' });
  expect(request.mock.calls[0]?.[0]).toBe(`${SERVER}/upload`);
  // The event is dated one second before NOW, and the 90 seconds of a small upload run from there:
  // 1767225599 + 90 = 1767225689.
  expect(sentAuthorisation(request)).toMatchObject({
    kind: 24242,
    created_at: 1_767_225_599,
    tags: [
      ['t', 'upload'],
      ['expiration', '1767225689'],
      ['server', 'files.example'],
      ['x', hash],
    ],
    content: `Upload blob ${hash} to files.example`,
  });

  const ending = answering(descriptor);
  // The deadline can only shorten the authorisation: the smaller of NOW + 89 and NOW + 10 is
  // taken. A deadline equal to NOW is already over and rejects.
  await upload({ fetch: ending, expiresAt: NOW + 10 });
  expect(sentAuthorisation(ending).tags[1]).toEqual(['expiration', String(NOW + 10)]);
  await expect(upload({ expiresAt: NOW })).rejects.toThrow('The upload deadline has passed or is invalid.');
  // a slow line needs longer for a large file than a server gives a small one
  expect([1, 64, 256].map((mebibytes) => uploadAuthorisationLifetime(mebibytes * 1_048_576))).toEqual([90, 1129, 3600]);
});

test('a server that stores no type which it does not know gets the file once more, as plain bytes', async () => {
  const types: unknown[] = [];
  const stores = (known: string) => async (_url: unknown, init?: RequestInit) => {
    const type = new Headers(init?.headers).get('Content-Type');
    types.push(type);
    return type === known ? Response.json(descriptor) : new Response('', { status: 415 });
  };
  expect(await upload({ fetch: stores('application/octet-stream') })).toMatchObject({ sha256: hash });
  expect(types).toEqual(['application/vnd.tavrick.encrypted', 'application/octet-stream']);
  await expect(upload({ fetch: stores('image/png') })).rejects.toMatchObject({ status: 415 });
  // The second upload also asked twice and then gave up: the plain type is the last attempt, so
  // its 415 reaches the caller.
  expect(types).toHaveLength(4);
});

test.each<[string, (event: UnsignedEvent) => UnsignedEvent]>([
  ['adds a tag', (event) => ({ ...event, tags: [...event.tags, ['t', 'delete']] })],
  ['changes the time', (event) => ({ ...event, created_at: event.created_at + 1 })],
])('nothing is sent when the signer %s', async (_, change) => {
  const request = answering(descriptor);
  // The event is changed before it is signed, so its signature is valid. Only the comparison with
  // the wanted terms can catch the difference.
  const options = { fetch: request, sign: (event: UnsignedEvent) => sign(change(event)) };
  await expect(upload(options)).rejects.toThrow('The signer did not sign the upload authorisation as written.');
  expect(request).not.toHaveBeenCalled();
});

const elsewhere = 'The server put the blob somewhere other than itself.';
// Expected messages are matched as substrings. The wrong hash is well formed and the oversized
// body is one byte above the limit of 65,536, so each case reaches the check that it is meant for.
test.each<[string, unknown, ResponseInit?]>([
  [elsewhere, { ...descriptor, url: `https://other.example/${hash}` }],
  [elsewhere, { ...descriptor, url: `${SERVER}/${hash}?for=you` }],
  ['The server did not address the blob by its hash.', { ...descriptor, url: `${SERVER}/${hash.toUpperCase()}` }],
  ['The server did not say where the blob is.', { ...descriptor, url: 'here' }],
  ['The server stored different bytes from the ones it was sent.', { ...descriptor, sha256: 'ab'.repeat(32) }],
  ['The server stored a different size from the one it was sent.', { ...descriptor, size: 1 }],
  ['The server did not answer with a blob descriptor.', 'Thank you'],
  ['The server answered with more than a blob descriptor.', ' '.repeat(65_537)],
  ['The server will not take a file this big (413).', '', { status: 413 }],
  ['The server refused the upload authorisation (401).', '', { status: 401 }],
  [
    'The server refused the upload authorisation (403: Not you).',
    '',
    { status: 403, headers: { 'X-Reason': 'Not you' } },
  ],
  ['The server answered 507: Full.', '', { status: 507, headers: { 'X-Reason': 'Full\t' } }],
])('%s', async (message, body, init) => {
  await expect(upload({ fetch: answering(body, init) })).rejects.toThrow(message);
});

test('an upload says whether nobody answered or the person stopped it', async () => {
  const request = async () => Promise.reject(new TypeError('Failed to fetch'));
  const lost = { message: 'Could not reach files.example.', unreachable: true, status: null };
  await expect(upload({ fetch: request })).rejects.toMatchObject(lost);
  // The stub fails in the same way as before; the aborted signal alone decides which message comes
  // out.
  const signal = AbortSignal.abort();
  await expect(upload({ fetch: request, signal })).rejects.toThrow('The upload was cancelled.');
});

test('a deletion counts only when the server stops serving the file', async () => {
  const target = `${SERVER}/${hash}`;
  const terms = { hash, server: SERVER, now: NOW };
  const authorisation = await sign(deleteAuthorisation(terms));
  const kept = { status: 'kept', detail: 'files.example still serves the file.' };
  // The stub answers 200 to every request, so the file still appears to be there and the deletion
  // is not counted.
  expect(await deleteBlob(target, authorisation, { fetch: answering('') })).toEqual(kept);

  const request = answering('');
  // The same tags in reverse order, signed properly: the order is part of what is verified.
  const swapped = { ...deleteAuthorisation(terms), tags: deleteAuthorisation(terms).tags.toReversed() };
  const failed = { status: 'failed', detail: 'File deletion authorisation could not be verified.' };
  expect(await deleteBlob(target, await sign(swapped), { fetch: request })).toEqual(failed);
  expect(await deleteBlob(`${target}.png`, authorisation, { fetch: request })).toEqual(failed);
  expect(request).not.toHaveBeenCalled();
  expect(checkDeleteAuthorisation({ ...authorisation, more: 1 }, hash, target)).toBe(false);
  expect(() => deleteAuthorisation({ ...terms, target: `${target}/` })).toThrow('must be a canonical hash URL');
});

test.each([
  ['http://files.example', 'must be an https URL'],
  ['files.example', 'must be an https URL'],
  ['https://me@files.example', 'must not carry credentials'],
  ['https://files.example/blobs', 'must be an origin only'],
  ['https://files.example/?a', 'must be an origin only'],
])('%s is no file server', (address, message) => expect(() => blossomOrigin(address)).toThrow(message));

test('a blob has one address on its server', () => {
  // An entry that is no address must be passed over without spoiling the match with the next one.
  const servers = ['nonsense', `${SERVER}/`];
  expect(canonicalBlobUrl(`${SERVER}/a/${hash}.png/`, hash.toUpperCase(), servers)).toBe(`${SERVER}/a/${hash}`);
  expect(canonicalBlobUrl(`https://other.example/${hash}`, hash, servers)).toBeNull();
  expect(canonicalBlobUrl(`${SERVER}/a`, hash, servers)).toBeNull();
});

test('the announcement of a file names the envelope alone', () => {
  // Both hash tags carry the hash of the envelope, so the announcement gives away no hash of the
  // plain file.
  const { kind, tags } = fileMetadataEvent({ url: descriptor.url, sha256: hash, size: 11 }, NOW);
  expect([kind, tags.filter(([name]) => name === 'x' || name === 'ox')]).toEqual([
    1063,
    [
      ['x', hash],
      ['ox', hash],
    ],
  ]);
});

test.each([
  ['http://files.example/a', {}, 'An attachment can only be fetched over https.'],
  [descriptor.url, { status: 410 }, 'The server answered 410.'],
  [descriptor.url, { headers: { 'Content-Length': '301' } }, 'The attachment is larger than this room will fetch.'],
])('a download from %s can fail before its first byte', async (url, init, message) => {
  const source = { url, sha256: hash, key: 'ab'.repeat(32) };
  await expect(fetchAttachment(source, { fetch: answering('x', init), maxBytes: 300 })).rejects.toThrow(message);
});

test('a download stops at the first byte too many, and is opened only when it is the file of the message', async () => {
  const { envelope, sha256, key } = sealEnvelope(utf8('hello'), { name: 'a', type: '' });
  const source = { url: descriptor.url, sha256, key };
  // These responses announce no length, so the limit has to be enforced by counting the bytes as
  // they arrive.
  const fetchOf = (body: BodyInit) => async () => new Response(body);
  await expect(fetchAttachment(source, { fetch: fetchOf('x'.repeat(301)), maxBytes: 300 })).rejects.toThrow(
    'The attachment is larger than this room will fetch.',
  );
  // The envelope and key belong together and only the expected hash differs. No small limit is set
  // here, because padding makes even this envelope longer than 65,536 bytes.
  await expect(fetchAttachment({ ...source, sha256: hash }, { fetch: fetchOf(envelope) })).rejects.toThrow(
    'The download is not the file the message named.',
  );
});
