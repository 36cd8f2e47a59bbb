import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  archiveFor,
  boundedDigest,
  compareVersions,
  desktopUpdate,
  MAX_ARCHIVE_BYTES,
  signedMessage,
  verifyManifest,
} from './update-manifest.ts';

const LABEL = 'downloads/release.json';
const RELEASE = '8a88e3dd7409f195fd52db2d3cba5d72ca6709bf1d94121bf3748801b40f6f5c';
const RECOVERY = '8139770ea87d175f56a35466c34c7ecccb8d8a91b4ee37a25df60f5b8fc9b394';
const KEYS = [RELEASE, RECOVERY];
const SIGNED = '/a70a/vs985eFwRFTZg6E9qTDZ606XyOydDyUBX7y5ZmKcA2F1Gx0C1egZnAuSdWs451DD4c1Mp3IUcx/G3JAQ==';
const BY_RECOVERY = '5c4J1o4AT+neWVPArNf/psYeYS0SOkmgzeB4zuRO/7vN26uD/SBbA6eLcYFP7yxuQDmKJahrgQt8SVvHhryoAg==';
const FOR_ANDROID = 'BKmgNG9TX1x5AI7kAzxaVab8bIW3cgwM+finh/dwtWK+yhcRoRUz4maP0TqgOSFXNsI2H/g81Fhmn1662dSMDg==';

const FILE = {
  filename: 'Quendle-0.1.208-linux-x64.tar.gz',
  version: '0.1.208',
  sha256: 'ab'.repeat(32),
  bytes: 1000,
};
const write = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));
const MANIFEST = write({ version: '0.1.208', files: [FILE] });

test('a signature covers the name and the exact bytes', () => {
  const message = signedMessage(LABEL, MANIFEST);
  expect(message).toHaveLength(238);
  expect(createHash('sha256').update(message).digest('hex')).toBe(
    '348068f659bf2c6ff8c7910d5ea15ba98a4e70bedb60228de569ce6bf8d1551e',
  );
  expect(() => signedMessage('release.json', MANIFEST)).toThrow('unknown manifest release.json');
});

test.each([
  ['the release key', SIGNED, true],
  ['a line feed after it', `${SIGNED}\n`, true],
  ['the recovery key', BY_RECOVERY, true],
  ['a blank before it', ` ${SIGNED}`, false],
  ['one "=" less', SIGNED.slice(0, -1), false],
  ['a signature of the same bytes for Android', FOR_ANDROID, false],
  ['nothing', '', false],
])('a manifest with %s: %s', (_, signature, expected) => {
  expect(verifyManifest(LABEL, MANIFEST, signature, KEYS)).toBe(expected);
  expect(verifyManifest(LABEL, MANIFEST, new TextEncoder().encode(signature), KEYS)).toBe(expected);
});

test('changed bytes, another label and keys in another form verify nothing', () => {
  expect(verifyManifest(LABEL, Buffer.concat([MANIFEST, Buffer.from('\n')]), SIGNED, KEYS)).toBe(false);
  expect(verifyManifest('android-release.json', MANIFEST, FOR_ANDROID, KEYS)).toBe(true);
  expect(verifyManifest('release.json', MANIFEST, SIGNED, KEYS)).toBe(false);
  expect(verifyManifest(LABEL, MANIFEST, SIGNED, [RELEASE.toUpperCase()])).toBe(false);
  expect(verifyManifest(LABEL, MANIFEST, SIGNED, [RELEASE.toUpperCase(), RELEASE])).toBe(true);
  expect(verifyManifest(LABEL, MANIFEST, SIGNED)).toBe(false); // this program has no release keys yet
});

const copy = { currentVersion: '0.1.207', platform: 'linux', arch: 'x64' };

test('a copy takes only a newer version that is made for its system', () => {
  expect(desktopUpdate(MANIFEST, copy)).toEqual(FILE);
  for (const currentVersion of ['0.1.208', '0.2.0', '0.1.1000']) {
    expect(desktopUpdate(MANIFEST, { ...copy, currentVersion })).toBeNull();
  }
  expect(desktopUpdate(MANIFEST, { ...copy, arch: 'arm64' })).toBeNull();
  expect(desktopUpdate(MANIFEST, { ...copy, platform: 'darwin' })).toBeNull();
  expect(archiveFor('win32', 'arm64', '0.1.208')).toBeNull();
  expect(compareVersions('0.10.0', '0.9.9')).toBe(1);
});

test.each([
  { version: '0.1', files: [] },
  { version: '0.01.208', files: [] },
  { version: '0.1.208-beta', files: [] },
  { version: '0.1.1000000', files: [] },
  { version: '0.1.208', files: {} },
  { version: '0.1.208', files: [{ ...FILE, version: '0.1.209' }] },
  { version: '0.1.208', files: [{ ...FILE, sha256: 'AB'.repeat(32) }] },
  { version: '0.1.208', files: [{ ...FILE, bytes: 0 }] },
  { version: '0.1.208', files: [{ ...FILE, bytes: MAX_ARCHIVE_BYTES + 1 }] },
  [],
])('%j is malformed', (manifest) => {
  expect(() => desktopUpdate(write(manifest), copy)).toThrow('malformed manifest');
});

test('a download ends at the byte that is one too many', () => {
  const digest = boundedDigest(10);
  digest.update(new Uint8Array(6));
  expect(() => digest.update(new Uint8Array(5))).toThrow('download is larger than the manifest says');
  const whole = boundedDigest(10);
  whole.update(new Uint8Array(6));
  whole.update(new Uint8Array(4));
  expect(whole.finish()).toEqual({
    bytes: 10,
    sha256: createHash('sha256').update(new Uint8Array(10)).digest('hex'),
  });
});
