/*
 * Takes one loader through a changed file, a missing file and then the right files, to show that a
 * failure runs nothing and can be tried again.
 */
import { expect, test, vi } from 'vitest';
import { toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { createEngineLoader, loadQmlsEngine, type WholeEngine } from './load-engine.ts';

test('an engine runs only when each of its files belongs to this build', async () => {
  const files = new Map([
    ['/j/qmls/qmls.js', 'export {}'],
    ['/j/qmls/image.js', 'export {}; // changed on its way'],
  ]);
  const engine = {} as WholeEngine;
  const load = vi.fn(async () => engine);
  const fetch = async (url: string) => new Response(files.get(url), { status: files.has(url) ? 200 : 404 });
  // Both files are expected to hold `export {}`, so one digest serves for both.
  const digest = toHex(sha256('export {}'));
  const loadEngine = createEngineLoader({ digests: { 'qmls.js': digest, 'image.js': digest }, fetch, load });

  await expect(loadEngine()).rejects.toThrow('another image.js');
  files.delete('/j/qmls/image.js');
  await expect(loadEngine()).rejects.toThrow('lacks image.js');
  expect(load).not.toHaveBeenCalled();

  files.set('/j/qmls/image.js', 'export {}');
  // The failures have cleared the kept promise, so the same loader starts anew. Two calls at once
  // then share one promise and one `load`.
  expect(await Promise.all([loadEngine(), loadEngine()])).toEqual([engine, engine]);
  expect(load.mock.calls).toEqual([['/j/qmls/qmls.js']]);
  await expect(loadQmlsEngine()).rejects.toThrow('has no private groups');
});
