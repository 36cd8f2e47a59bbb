/*
 * Builds the packages twice, once in this checkout and once in a copy with another path, and
 * compares the SHA-256 of each file made. The two runs share the sources, the installed modules
 * and the given build time, and differ in folder and time zone. A path or local time that slips
 * into a package therefore shows as a different hash.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

const FORMS = ['linux', 'debian', 'windows'];
const root = resolve(import.meta.dirname, '../..');

test('the packages of a version have the same bytes wherever they are made, in any folder and time zone', () => {
  const top = mkdtempSync(join(tmpdir(), 'quendle-same-'));
  onTestFinished(() => rmSync(top, { recursive: true, maxRetries: 5 }));
  const elsewhere = join(top, 'a checkout');
  const list = ['ls-files', '-z', '--cached', '--others', '--exclude-standard'];
  // Names are split at NUL because -z ends each one with it, so spaces and line breaks in names
  // survive. The last NUL leaves an empty entry, which the filter drops.
  const sources = execFileSync('git', list, { cwd: root, encoding: 'utf8' }).split('\0').filter(Boolean);
  // git knows nothing of the last one, and still lists what was just deleted
  const files = [...sources, 'endpoints.json'].filter((file) => existsSync(join(root, file)));
  for (const file of files) cpSync(join(root, file), join(elsewhere, file));
  for (const name of ['node_modules', '.local']) symlinkSync(join(root, name), join(elsewhere, name));

  const made = [root, elsewhere].map((folder, index) => {
    const out = join(top, String(index));
    // This moment is 22:13 UTC, which is 17:13 in Lima and 7:13 on the next day in Tokyo, so even
    // a bare local date would differ.
    const env = { ...process.env, SOURCE_DATE_EPOCH: '1700000000', TZ: index ? 'Asia/Tokyo' : 'America/Lima' };
    execFileSync(process.execPath, ['scripts/package.mjs', ...FORMS, '--light', '--out', out], {
      cwd: folder,
      env,
      stdio: 'ignore',
    });
    return readdirSync(out).map((name) => [
      name,
      createHash('sha256')
        .update(readFileSync(join(out, name)))
        .digest('hex'),
    ]);
  });
  // Without this count, two runs that made nothing would pass as equal.
  expect(made[0]).toHaveLength(FORMS.length);
  expect(made[1]).toEqual(made[0]);
});
