import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { toBase64url } from '../../../lib/crypto/bytes.ts';
import { MeetingCodeNetworkError, type MeetingCodeService, unavailableMeetingCodeService } from './code-service.ts';
import { openJoinCodeSheet } from './join-code-sheet.tsx';
import { openSealedMeetingLink, type SealedMeetingLink, sealMeetingLink } from './sealed-link.ts';

const LINK = 'https://quendle.example/j/#abc';
const WORDS = 'abacus above absorb abundant';
/**
 * Counts upwards from `first`: `bytes(12, 16)` holds 16 to 27. Salt and nonce must be fixed, or
 * sealing would give another ciphertext each time.
 */
const bytes = (length: number, first: number) => Uint8Array.from({ length }, (_, index) => first + index);
const envelope: SealedMeetingLink = {
  v: 1,
  salt: toBase64url(bytes(16, 0)),
  nonce: toBase64url(bytes(12, 16)),
  ciphertext: 'S_6rAp00ED0--tQwLAR6hvSJN48tbVHUkm9C-qorcP_ym2YGx1GiNtyZaZxhOR48OBXjLVG2OThl63rl_zQ4',
};
const sealed = { envelope, expires: 1_767_830_340 };

beforeEach(() => {
  document.body.innerHTML = '';
});

/**
 * The sheet is opened with a code, so it looks that up at once, without a click.
 */
function show(service: Pick<MeetingCodeService, 'resolve'>, words: string | null = null) {
  const open = vi.fn((link: string) => link === LINK);
  openJoinCodeSheet(document, { service, open }, { code: 'abc-def-gh', words });
  return open;
}
const problem = () => page.getByRole('alert');
const join = () => page.getByRole('button', { name: 'Join' }).click();

test('a sealed link opens with its own words, code and end, and with nothing else', async () => {
  const opens = (changed: object, words = WORDS) =>
    openSealedMeetingLink({ ...sealed, code: 'ABCDEFGH', ...changed }, words);
  const { expires } = sealed;
  const [salt, nonce] = [bytes(16, 0), bytes(12, 16)];
  // Any change to the key derivation, the sealed JSON or the data bound to it shows up here, and
  // would also keep envelopes sealed earlier from opening.
  expect(await sealMeetingLink({ link: LINK, words: WORDS, code: 'ABCDEFGH', expires, salt, nonce })).toEqual(envelope);
  expect(await opens({}, ' Abacus, above - absorb  abundant')).toBe(LINK);
  // Each attempt differs in one thing: the code, the end by one second, the last word, a missing
  // word, or padding on the salt, which `readBytes` refuses because it would not encode it that
  // way. All must end in the same message.
  const wrong = await Promise.allSettled([
    opens({ code: 'ABCDEFGJ' }),
    opens({ expires: sealed.expires + 1 }),
    opens({}, 'abacus above absorb academy'),
    opens({}, 'abacus above absorb'),
    opens({ envelope: { ...envelope, salt: `${envelope.salt}=` } }),
  ]);
  // An attempt that opened would give false here and fail the comparison.
  const reasons = wrong.map((end) => end.status === 'rejected' && end.reason.message);
  expect(reasons).toEqual(wrong.map(() => 'Those words do not match. Check them and try again.'));
});

test('without a service people are told to ask for the link', async () => {
  const open = show(unavailableMeetingCodeService);
  await expect.element(problem()).toHaveTextContent('Meeting codes are not available here. Ask for the room link');
  await userEvent.fill(page.getByLabelText('Meeting code'), 'ABC-DEFGH');
  await join();
  await expect.element(problem()).toHaveTextContent('We could not find that code. Check it and try again');
  expect(open).not.toHaveBeenCalled();
});

test('a code asks for its words, unless they came with the link', async () => {
  const resolve = vi.fn<MeetingCodeService['resolve']>(async () => sealed);
  // The last word is wrong, so the silent attempt with the link's words fails and the sheet asks
  // for them without showing a problem.
  const open = show({ resolve }, 'abacus-above-absorb-academy');
  const words = page.getByLabelText('Enter the password words');
  await expect.element(words).toHaveFocus();
  await join();
  await expect.element(problem()).toHaveTextContent('Enter the password words you were given.');
  await userEvent.fill(words, WORDS);
  await join();
  await expect.poll(() => open).toHaveBeenCalledExactlyOnceWith(LINK);
  // Join was pressed twice, but the envelope from the first lookup was used again, so the service
  // was asked once.
  expect(resolve).toHaveBeenCalledExactlyOnceWith('ABCDEFGH');

  const openAtOnce = show({ resolve }, 'abacus-above-absorb-abundant');
  await expect.poll(() => openAtOnce).toHaveBeenCalledExactlyOnceWith(LINK);
});

test('only a service that is not reached is worth another try, and opens no strange links', async () => {
  // The first answer is a network error, which offers Retry. The second is a link that `open`
  // refuses, which counts as a code not found and takes the Retry button away.
  const resolve = vi.fn<MeetingCodeService['resolve']>().mockRejectedValueOnce(new MeetingCodeNetworkError());
  resolve.mockResolvedValueOnce({ link: 'https://elsewhere.example/j/#abc' });
  show({ resolve });
  await page.getByRole('button', { name: 'Retry' }).click();
  await expect.element(problem()).toHaveTextContent('We could not find that code.');
  expect(page.getByRole('button', { name: 'Retry' }).elements()).toEqual([]);
});
