import { describe, expect, it, test } from 'vitest';
import { sealAesGcm } from '../crypto/aes-gcm.ts';
import { concatBytes, fromHex, toHex, utf8 } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { openEnvelope, sealEnvelope } from './envelope.ts';
import { openEnvelopeBlob, type StreamSealOptions, sealEnvelopeStream } from './envelope-blob.ts';
import { describeEnvelope, ENVELOPE_RECORD_BYTES, paddedEnvelopeLength, sealedLength } from './envelope-format.ts';
import { createWholeSpool } from './upload-spool.ts';

type Bytes = Uint8Array<ArrayBuffer>;

const range = (from: number, length: number) => Uint8Array.from({ length }, (_, index) => from + index);
const KEY = range(0, 32);
const FIXED = { key: KEY, salt: range(0x20, 32), noncePrefix: range(0x40, 8), padding: (offset: number) => offset };
const HELLO = { name: 'a.txt', type: 'text/plain' };
const inMemory: StreamSealOptions = { createSpool: async () => null };
const flip = (bytes: Bytes, at: number) => bytes.with(at, (bytes.at(at) ?? 0) ^ 1);

/** An envelope that says and holds whatever a hostile or an older program may write. */
function handMade(metadata: string, { format = 'TVRKENC1', padded = 65_536, file = 'hello' } = {}): Bytes {
  const number = (value: number) => fromHex(value.toString(16).padStart(8, '0'));
  const header = concatBytes(utf8(format), number(ENVELOPE_RECORD_BYTES), number(1), FIXED.noncePrefix);
  const text = utf8(metadata);
  const plain = Uint8Array.from({ length: padded }, (_, index) => index);
  plain.set(concatBytes(number(text.length), text, utf8(file)));
  const sealed = sealAesGcm(plain, KEY, concatBytes(FIXED.noncePrefix, number(0)), concatBytes(header, number(0)));
  return concatBytes(header, sealed);
}
const hello = '{"name":"a.txt","size":5,"type":"text/plain"}';

test('an envelope is the same, byte for byte, on every device', async () => {
  const sealed = sealEnvelope(utf8('hello'), HELLO, FIXED);
  expect(sealed.envelope).toHaveLength(65_608);
  expect(sealed.sha256).toBe('fc8723615a5a28af943eeb4f1098103bd4ee65862754f5b99905f8f9c048c021');
  expect(toHex(sealed.envelope.subarray(56, 72))).toBe('4a2eed8ea830de7d4b381e6c2197edd5');
  expect(sealed).toMatchObject({ ...HELLO, size: 5, key: toHex(KEY) });

  const streamed = await sealEnvelopeStream(new Blob(['hello']), HELLO, { ...FIXED, ...inMemory });
  expect(streamed).toMatchObject({ sha256: sealed.sha256, key: sealed.key, size: 5 });
  expect(new Uint8Array(await streamed.envelope.arrayBuffer())).toEqual(sealed.envelope);
});

test.each([
  ['TVRKENC1', '1d69cea5c1c4e322f8c5411f1497b2dced9cb0a4459ee9c714fdd8f046984de1'],
  ['PLWKENC1', expect.any(String)],
])('files of the older format %s open', async (format, hash) => {
  const envelope = handMade(hello, { format });
  expect(envelope).toHaveLength(65_576);
  expect(toHex(sha256(envelope))).toEqual(hash);
  expect(openEnvelope(envelope, toHex(KEY))).toEqual({ ...HELLO, size: 5, source: utf8('hello') });
  const { source } = await openEnvelopeBlob(new Blob([envelope]), toHex(KEY));
  expect([await source.text(), source.type]).toEqual(['hello', 'text/plain']);
  expect(describeEnvelope(envelope)).toEqual({ format, headerBytes: 24, recordCount: 1 });
});

test.each([
  ['piece by piece', () => null],
  ['whole', createWholeSpool],
])(
  'a file of several records, kept %s, comes back whole, whichever way it was sealed and is opened',
  async (_how, spoolOf) => {
    const prefix = 4 + '{"name":"a.txt","size":1048526,"type":"text/plain"}'.length;
    for (const size of [ENVELOPE_RECORD_BYTES - prefix, ENVELOPE_RECORD_BYTES - prefix + 1, 2_500_000]) {
      const file = Uint8Array.from({ length: size }, (_, index) => index * 7 + (index >> 16));
      const progress: number[] = [];
      const streamed = await sealEnvelopeStream(new Blob([file]), HELLO, {
        createSpool: async () => spoolOf(sealedLength(size, HELLO.name, HELLO.type)),
        onProgress: (bytes) => progress.push(bytes),
      });
      expect(streamed.envelope.size).toBe(sealedLength(size, HELLO.name, HELLO.type));
      expect(progress.at(-1)).toBe(size);
      const envelope = new Uint8Array(await streamed.envelope.arrayBuffer());
      expect(toHex(sha256(envelope))).toBe(streamed.sha256);
      expect(toHex(sha256(openEnvelope(envelope, streamed.key).source))).toBe(toHex(sha256(file)));

      const sealed = sealEnvelope(file, HELLO);
      const opened = await openEnvelopeBlob(new Blob([sealed.envelope]), sealed.key);
      expect(toHex(sha256(new Uint8Array(await opened.source.arrayBuffer())))).toBe(toHex(sha256(file)));
    }
  },
);

test.each([
  ['../a:b', 'a_b'],
  ['', 'blob.bin'],
  [' .env', 'env'],
  [`${'x'.repeat(179)} bcd.pdf`, 'x'.repeat(179)],
  ['e\u0001\u0301.txt', '\u00e9.txt'],
  [`${'x'.repeat(179)}🙂.txt`, 'x'.repeat(179)],
  ['"\\\u007f\ud800', '\ud800'],
])('a file named %j can be opened by everybody', (given, kept) => {
  const { envelope, key, name } = sealEnvelope(utf8('hello'), { name: given, type: 'TEXT/Plain' });
  expect([name, openEnvelope(envelope, key).name]).toEqual([kept, kept]);
});

test('the length tells little about the file', () => {
  const padded = [1, 65_536, 65_537, 524_289, 1_048_576, 1_048_577].map(paddedEnvelopeLength);
  expect(padded).toEqual([65_536, 65_536, 131_072, 1_048_576, 1_048_576, 2_097_152]);
});

describe('what is refused', () => {
  it.each([
    [new Uint8Array(), {}, 'The file is empty.'],
    [utf8('12345'), { maxSourceBytes: 4 }, 'The file is larger than 0 MiB, which is as much as a room will send.'],
    [utf8('1'), { type: 'text/\n' }, 'The encrypted file has an invalid media type.'],
    [utf8('1'), { key: new Uint8Array(31) }, 'The key must be 32 bytes.'],
  ])('before anything is sealed', async (file, change, message) => {
    const { type = '', ...options } = change as { type?: string };
    expect(() => sealEnvelope(file, { name: 'a', type }, options)).toThrow(message);
    const streamed = sealEnvelopeStream(new Blob([file]), { name: 'a', type }, { ...inMemory, ...options });
    await expect(streamed).rejects.toThrow(message);
  });

  it.each<[string, () => [Bytes, string?]]>([
    ['The recovery key is not a Pellowick key.', () => [handMade(hello), 'AB'.repeat(32)]],
    ['The recovery key is wrong or the encrypted envelope was modified.', () => [handMade(hello), 'ab'.repeat(32)]],
    ['The recovery key is wrong or the encrypted envelope was modified.', () => [flip(handMade(hello), 30)]],
    ['The recovery key is wrong or the encrypted envelope was modified.', () => [flip(handMade(hello), 17)]],
    ['This is not a Pellowick encrypted envelope.', () => [utf8('TVRKENC')]],
    ['This is not a Pellowick encrypted envelope.', () => [utf8('%PDF-1.7 and some more text')]],
    ['The Pellowick envelope header is invalid.', () => [flip(handMade(hello), 15)]],
    ['The Pellowick envelope length is invalid.', () => [handMade(hello).subarray(0, 40)]],
    ['The Pellowick envelope length is invalid.', () => [concatBytes(handMade(hello), new Uint8Array(983_041))]],
    ['The encrypted envelope padding is invalid.', () => [handMade(hello, { padded: 65_535 })]],
    ['The encrypted metadata length is invalid.', () => [handMade('1')]],
    ['The encrypted metadata is invalid.', () => [handMade('[1')]],
    ['The encrypted metadata types are invalid.', () => [handMade(hello.replace('5', '"5"'))]],
    ['The encrypted file name is invalid.', () => [handMade(hello.replace('a.txt', '../a.txt'))]],
    ['The encrypted file size is invalid.', () => [handMade(hello.replace('5', '5.5'))]],
    ['The encrypted file size is invalid.', () => [handMade(hello.replace('5', '268435457'))]],
    ['The encrypted metadata shape is invalid.', () => [handMade(hello.replace('}', ',"run":"it"}'))]],
    ['The encrypted metadata is not canonical.', () => [handMade(hello.replace('text/plain', 'Text/Plain'))]],
    ['The encrypted metadata is not canonical.', () => [handMade(hello.replace(':', ': '))]],
  ])('%s', async (message, make) => {
    const [envelope, key = toHex(KEY)] = make();
    expect(() => openEnvelope(envelope, key)).toThrow(message);
    await expect(openEnvelopeBlob(new Blob([envelope]), key)).rejects.toThrow(message);
  });
});
