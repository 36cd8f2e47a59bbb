/*
 * Pins the byte form of a package registration and of the receipt that a node returns for it. One
 * request is encoded, decoded, registered at a test box and checked as a receipt; later cases
 * change single values or bytes and expect the matching refusal. Times are whole seconds reckoned
 * from `T`, which is passed in as the clock.
 */
import { expect, test } from 'vitest';
import { createNodeKey } from '../../../testing/box.ts';
import { createMlsBox } from '../../../testing/mls-box.ts';
import { concatBytes, fromHex, toBase64, toHex } from '../../crypto/bytes.ts';
import {
  checkRegistrationReceipt,
  decodePackageRegistration,
  encodePackageRegistration,
  packageCiphertext,
} from './package-registration.ts';

const T = 1_767_225_600;
const WEEK = 604_800;
const rep = (byte: number) => byte.toString(16).padStart(2, '0').repeat(32);
const node = createNodeKey(fromHex(rep(7)));
const asked = {
  node: 'ea4a6c63e29c520abef5507b132ec5f9954776aebebe7b92421eea691446d22c',
  installation: rep(21),
  packageId: rep(60),
  welcomeMailbox: rep(61),
  expiresAt: T + 86_400,
};
const SIGNATURE =
  '4e05f5c3c56b0f5b69720f87439b1d055c339326bd44da102d409a55ec380aee7d1f6b3b30e495c3c13859017e0c559ede2d2105a36f832b1f875aba155df507';

test('a registration has one form, and its receipt holds for exactly that', () => {
  const request = encodePackageRegistration(asked);
  // One version byte, four keys of 32 bytes and eight bytes of expiry: 1 + 128 + 8 = 137.
  expect(request).toHaveLength(137);
  // The expiry closes the request in big-endian order: T + 86400 is 1767312000, or 69570a80 in
  // hex.
  expect(toHex(request)).toMatch(/^01ea4a6c63.*0000000069570a80$/);
  expect(decodePackageRegistration(request, T)).toEqual(asked);
  expect(toBase64(packageCiphertext(asked.packageId, asked.welcomeMailbox))).toBe(
    'ORRlvfhA4Dz7J2xKL20RM0/kelGJ69DuWz3nG28Nhoc=',
  );

  // A receipt is the request itself followed by the 64-byte signature, 201 bytes in all.
  const receipt = concatBytes(request, fromHex(SIGNATURE));
  expect(createMlsBox(node).registerPackage(request)).toEqual(receipt);
  expect(checkRegistrationReceipt(receipt, asked, T)).toEqual(asked);
  const differs = 'The node registration receipt signature or exact package context differs.';
  // The receipt stays valid in itself here; what differs is the request it is compared with.
  for (const other of [{ node: rep(21) }, { packageId: rep(1) }, { expiresAt: T + 1 }]) {
    expect(() => checkRegistrationReceipt(receipt, { ...asked, ...other }, T)).toThrow(differs);
  }
  // Index 200 is the last byte of the signature, changed from 7 to 8.
  expect(() => checkRegistrationReceipt(receipt.with(200, 8), asked, T)).toThrow(differs);
  expect(() => checkRegistrationReceipt(request, asked, T)).toThrow('must return its signed registration receipt');
});

test('a registration lies ahead, and no more than seven days', () => {
  // Returns a function, because `toThrow` has to make the call itself.
  const until = (expiresAt: number) => () =>
    decodePackageRegistration(encodePackageRegistration({ ...asked, expiresAt }), T).expiresAt;
  expect(until(T + WEEK)()).toBe(T + WEEK);
  // The window leaves out `now` and includes the last second of the seventh day.
  for (const wrong of [T, T + WEEK + 1]) expect(until(wrong)).toThrow('expired or exceeds seven days');
  // These are no usable times at all, so they get another message than times outside the window.
  for (const wrong of [0, 2 ** 53]) expect(until(wrong)).toThrow('Invalid private package registration request.');
  const request = encodePackageRegistration(asked);
  // A missing first byte, another version, and a negative clock with an intact request.
  for (const [bytes, now] of [
    [request.subarray(1), T],
    [request.with(0, 2), T],
    [request, -1],
  ] as const) {
    expect(() => decodePackageRegistration(bytes, now)).toThrow('Malformed private package registration request.');
  }
});
