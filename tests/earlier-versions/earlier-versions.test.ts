import { execFileSync } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, inject, onTestFinished, test } from 'vitest';
import { filesIn, type ProgramFiles } from '../../desktop/src/program-files.ts';
import { atBoards } from '../../testing/boards-frame.ts';
import { startPerson } from '../../testing/person.ts';
import { PROGRAM_FOLDER } from '../../testing/program.ts';

/** One small profile for each version that was released. `npm run keep-profile` writes that of today. */
const profiles = import.meta.glob('./*.tar.gz', { query: '?url', import: 'default' });

const HOUR_MS = 60 * 60 * 1000;

/** The program an hour after the profile was made, whenever this runs: passes for rooms last some months. */
function filesAt(then: number): ProgramFiles {
  const files = filesIn(PROGRAM_FOLDER);
  const behind = Date.now() - then;
  const clock = `{ const now = Date.now.bind(Date); globalThis.Date = class extends Date {
    constructor(...given) { if (given.length > 0) super(...given); else super(now() - ${behind}); }
    static now() { return now() - ${behind}; }
  }; }`;
  return {
    async read(name) {
      if (name === 'web/clock.js') return Buffer.from(clock);
      const content = await files.read(name);
      if (!content || !name.endsWith('index.html')) return content;
      return Buffer.from(
        Buffer.from(content).toString().replace('<head>', '<head><script src="/j/clock.js"></script>'),
      );
    },
  };
}

test.each(Object.keys(profiles).map((file) => [basename(file, '.tar.gz'), file]))(
  'a person who used version %s finds their rooms, drafts, unsent messages, account and boards again',
  async (_version, file) => {
    const profile = await mkdtemp(join(tmpdir(), 'quendle-earlier-'));
    onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
    execFileSync('tar', ['-xzf', join(import.meta.dirname, file), '-C', profile]);
    const then = Number(await readFile(join(profile, 'made-at'), 'utf8')) + HOUR_MS;
    const ann = await startPerson({ relay: inject('relay'), profile, programFiles: filesAt(then) });
    onTestFinished(ann.close);
    await ann.clicks('Choir');
    for (const text of ['Who brings the tea?', 'And the cake?']) await ann.sees(text);
    const draft = () => ann.evaluate(`document.getElementById('chatInput')?.value`);
    await expect.poll(draft).toBe('The keys are');

    await ann.clicks('Boards');
    await ann.clicks('Your own boards');
    const boards = atBoards(ann);
    await boards.clicks('Summer party');
    await boards.sees('Lanterns');
  },
);
