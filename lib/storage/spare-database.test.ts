/*
 * Makes removal of the spare database fail, and checks that `withSpace` still tries the work a
 * second time and passes on its result or error.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { expectWarning } from '../../testing/expect-warning.ts';
import { withSpace } from './spare-database.ts';

test('a caller gets the space that there is, also when the engine calls its removal a failure', async () => {
  const removing = vi.spyOn(indexedDB, 'deleteDatabase').mockImplementation(() => {
    throw new DOMException('Unknown error', 'UnknownError');
  });
  onTestFinished(() => removing.mockRestore());
  expectWarning('Nothing makes way on the full disk');
  const full = new DOMException('The disk is full', 'QuotaExceededError');
  // The first call rejects and the second gives 'opened', so the result proves the retry.
  const open = vi.fn(async () => 'opened').mockRejectedValueOnce(full);
  expect(await withSpace(open)).toBe('opened');
  open.mockRejectedValue(full);
  await expect(withSpace(open)).rejects.toBe(full);
});
