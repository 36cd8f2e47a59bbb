import { expect, test, vi } from 'vitest';
import { buildFileBundle, parseFileBundle } from './bundle.ts';
import { cardWith, exportWith } from './portable-fixture.ts';

const MIB = 2 ** 20;
const { signal } = new AbortController();

const boardWith = (sizes: readonly number[]) => {
  const files = sizes.map((size, index) => ({ id: `f${index}`, name: 'a', type: 'text/plain', size, addedAt: 1 }));
  return exportWith({ cards: [cardWith({ files })] });
};
const sizeOf = (source: ReturnType<typeof boardWith>, id: string) =>
  source.cards[0]?.files.find((file) => file.id === id)?.size ?? 0;

test.each<[string, number[], included: number, string[]]>([
  ['nothing', [], 0, []],
  ['seventeen files', Array(17).fill(1), 16, ['file-count-limit']],
  ['three large files', [8 * MIB, 8 * MIB, 8 * MIB], 2, ['total-size-limit']],
  ['files of no size that fits', [0, 8 * MIB + 1, 5], 1, ['file-size-limit', 'file-size-limit']],
])('a bundle of %s takes along what there is room for', async (_what, sizes, included, missing) => {
  const source = boardWith(sizes);
  const read = vi.fn(async (_card: string, id: string) => new Blob([new Uint8Array(sizeOf(source, id))]));
  const bundle = await buildFileBundle(source, read, signal);
  expect(bundle.files).toHaveLength(included);
  expect(bundle.missing.map(({ reason }) => reason)).toEqual(missing);
  expect(bundle.complete).toBe(missing.length === 0);
  // files that are left out are not fetched
  expect(read).toHaveBeenCalledTimes(included);
});

test('a file that no server has, or that was replaced, is named as missing', async () => {
  const contents = [() => Promise.reject(new Error('gone')), async () => null, async () => new Blob(['longer'])];
  const read = async () => contents.shift()?.() ?? null;
  const { files, missing } = await buildFileBundle(boardWith([1, 1, 1]), read, signal);
  expect([files, missing.map(({ reason }) => reason)]).toEqual([[], Array(3).fill('unavailable')]);

  const stop = new AbortController();
  const cancel = async () => {
    stop.abort(new Error('Cancelled'));
    return null;
  };
  const stopped = buildFileBundle(boardWith([1]), cancel, stop.signal);
  await expect(stopped).rejects.toThrow('Cancelled');
});

test('a bundle that was changed is refused', async () => {
  const bundle = await buildFileBundle(boardWith([2, 2]), async () => new Blob(['ab']), signal);
  const [first, second] = bundle.files;
  const refusalOf = (changes: object) => {
    try {
      parseFileBundle(JSON.stringify({ ...bundle, ...changes }));
      return null;
    } catch (error) {
      return (error as Error).message;
    }
  };
  expect(refusalOf({})).toBeNull();
  const mismatch = 'Bundled file size, encoding or digest does not match';
  for (const [changes, reason] of [
    [{ more: 1 }, 'Invalid file bundle fields'],
    [{ version: 2 }, 'Invalid file bundle format or limits'],
    [{ files: [first, first] }, 'Unresolved or duplicate bundle file'],
    [{ files: [first] }, 'File bundle completeness report does not match its contents'],
    [{ complete: false }, 'File bundle completeness report does not match its contents'],
    [{ files: [first, { ...second, data: 'YWI=' }] }, mismatch],
    [{ files: [first, { ...second, data: 'YWM' }] }, mismatch],
    [{ files: [first], missing: [{ cardId: 'card', fileId: 'f1', reason: 'lost' }] }, 'Invalid missing-file reason'],
  ] as const) {
    expect(refusalOf(changes)).toBe(reason);
  }
});
