/*
 * Checks that a witness card yields its identity only for an intact card, the matching serial and
 * a pairing time within the card's range. Times and serials are passed as text, so their exact
 * spelling is tested too.
 */
import { expect, test } from 'vitest';
import { verifyWitnessCard } from './card.ts';

const T = 1_767_225_600;

/** Made by another program. */
const CARD =
  '5456543101ea4a6c63e29c520abef5507b132ec5f9954776aebebe7b92421eea691446d22c000000006955b90000000000695ef38000000000' +
  '0000000500420f70cf0eab9d7c161a7ee939a0557b576fddb39787ab86c1a51a5cab0a4d6a10f8f1aff25dcba9b961738cf8f6eee3c4bf2ed8' +
  '0cf2539fa995db97d224730c';

const verify = (at: string, card = CARD, cardSerial = '5') =>
  verifyWitnessCard({ card, cardSerial, cardVerifiedAt: at });

test('a witness is identified by the card that was valid when it was paired', () => {
  // The first and last accepted times: one less than T - 300 or one more than T + 604799 is
  // refused below.
  for (const at of [T - 300, T, T + 604_799]) {
    expect(verify(String(at))).toBe('ea4a6c63e29c520abef5507b132ec5f9954776aebebe7b92421eea691446d22c');
  }
  const refused: Parameters<typeof verify>[] = [
    [String(T - 301)],
    [String(T + 604_800)],
    [`0${T}`],
    [`${T}.5`],
    ['-1'],
    [''],
    [String(T), CARD, '4'],
    [String(T), CARD, '6'],
    [String(T), CARD, '05'],
    [String(T), CARD.slice(2)],
    [String(T), `${CARD.slice(1)}x`],
  ];
  for (const given of refused) {
    expect(() => verify(...given), given.join()).toThrow('The paired witness identity could not be verified.');
  }
  for (let at = 0; at < CARD.length; at += 2) {
    // Flips the lowest bit of one byte at a time. The padding keeps two digits, so the card's
    // length stays the same and only its content differs.
    const byte = (Number.parseInt(CARD.slice(at, at + 2), 16) ^ 1).toString(16).padStart(2, '0');
    expect(() => verify(String(T), CARD.slice(0, at) + byte + CARD.slice(at + 2)), `byte ${at / 2}`).toThrow('paired');
  }
});
