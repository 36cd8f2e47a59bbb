import { afterAll, onTestFinished } from 'vitest';
import { atBoards, joinsBoard } from './boards-frame.ts';
import { startFiles } from './files.ts';
import { keepProfiles } from './kept-profiles.ts';

/** For a file of tests in which people have boards: each has an account of their own, and stays signed in. */
export async function startBoards() {
  const files = await startFiles();
  afterAll(() => files.close());
  const profiles = await keepProfiles({ files: files.url });

  /** `device` is another computer of the same person. */
  async function openBoards(name: string, device = name) {
    const isNew = !profiles.has(device);
    const person = await profiles.start(device);
    onTestFinished(() => person.close());
    if (isNew) await person.signsIn(Buffer.from(name.padEnd(32)).toString('hex'));
    await person.clicks('Boards');
    // later starts lead there at once
    if (isNew) await person.clicks('Your own boards');
    return { ...atBoards(person), joinsBoard: (link: string) => joinsBoard(person, link), close: person.close };
  }
  return { profiles, openBoards };
}
