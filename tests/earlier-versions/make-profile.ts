import { execFileSync } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { version } from '../../package.json' with { type: 'json' };
import { atBoards } from '../../testing/boards-frame.ts';
import { startPerson } from '../../testing/person.ts';
import { startPublicRelay } from '../../testing/relay.ts';

// Writes a small profile with today's program, for the versions to come: they must open it. To be run at each release.

/** What holds a person's records. All else in a profile is the engine's own, which makes it anew. */
const RECORDS = ['engine/Default/IndexedDB', 'engine/Default/Local Storage'];

const folder = await mkdtemp(join(tmpdir(), 'quendle-earlier-'));
const relay = await startPublicRelay();
const ann = await startPerson({ relay: relay.url, profile: folder });
await ann.signsIn(Buffer.from('ann'.padEnd(32)).toString('hex'));
await ann.startsRoom('Ann', 'Choir');
await ann.write('Who brings the tea?');
await ann.sees('Sent');
await ann.clicks('Boards');
await ann.clicks('Your own boards');
const boards = atBoards(ann);
await boards.makes('Summer party');
await boards.adds('Add a card to To do', 'Lanterns');
await boards.sees('Lanterns');
await ann.clicks('Chats');
await relay.close();
await ann.write('And the cake?');
await ann.sees('And the cake?');
await ann.fills('Message', 'The keys are');
await ann.close();

await writeFile(join(folder, 'made-at'), String(Date.now()));
const archive = join(import.meta.dirname, `${version}.tar.gz`);
execFileSync('tar', ['-czf', archive, '-C', folder, 'made-at', ...RECORDS]);
await rm(folder, { recursive: true, force: true, maxRetries: 5 });
console.log(archive);
process.exit();
