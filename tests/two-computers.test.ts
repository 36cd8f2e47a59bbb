import { resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { filesIn, type ProgramFiles } from '../desktop/src/program-files.ts';
import { atBoards, joinsBoard } from '../testing/boards-frame.ts';
import { leaveAndClose } from '../testing/caller.ts';
import { personAt } from '../testing/person.ts';
import { PROGRAM_FOLDER, startProgram } from '../testing/program.ts';
import { startPublicServers } from '../testing/public-servers.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';

/** Two friends with the program as it comes: no setting, and the public servers that it has built in. */

const PHOTO = resolve(import.meta.dirname, '../app/src/files/cleaning/samples/photo.jpg');

/**
 * The files of the built program. The wrapper below passes them on, but answers null for
 * web/endpoints.json, so that no addresses come from there.
 */
const built = filesIn(PROGRAM_FOLDER);
/** Without the addresses that a group may have put into this build. */
const asItComes: ProgramFiles = { read: async (name) => (name === 'web/endpoints.json' ? null : built.read(name)) };

async function startFriend(extraFlags: readonly string[]) {
  // The certificate is named by the hash of its public key, so that the program accepts the local
  // servers.
  const trusted = publicKeyHash(certificate().cert);
  const program = await startProgram({ certificate: trusted, programFiles: asItComes, extraFlags });
  onTestFinished(() => leaveAndClose(program));
  return { ...program, ...personAt(program) };
}

type Friend = Awaited<ReturnType<typeof startFriend>>;

/** What the system's own dialog does after a press on "Add files". */
async function choosesPhoto({ shell }: Friend): Promise<void> {
  // The dialog is outside the page, so the path is put into the file input through the debugging
  // protocol: first a handle to the input, then the file.
  const { send } = shell.page();
  const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('input[type=file]')` });
  await send('DOM.setFileInputFiles', { objectId: result.objectId ?? '', files: [PHOTO] });
}

/** Those of this kind that have loaded. */
const picturesOf = ({ evaluate }: Friend, kind: string, width: string) =>
  evaluate<number>(`[...document.querySelectorAll('${kind}')].filter(({ ${width} }) => ${width} > 0).length`);

test('two friends have a room, a photo, a call and a board, while one relay is away and one file server refuses', async () => {
  const { switches, thirdRelay, fileServers, dialledInVain } = await startPublicServers();
  const [ada, ben] = await Promise.all([startFriend(switches), startFriend(switches)]);
  await ada.startsRoom('Ada', 'Choir');
  const link = await ada.invites();
  // Without a setting, the invitation is a link for the program itself and not a web address.
  expect(link).toMatch(/^quendle:\/\/join#/);
  await ben.joins(link, 'Ben');
  await ada.sees('2 here');

  await choosesPhoto(ada);
  await ada.write('The garden');
  await ada.clicks(`Send it to ${fileServers.taking}`);
  await ada.clicks('Send');
  await ben.sees('The garden');
  await ben.clicks('Open photo.jpg');
  // A picture has a natural width above zero only when it could be decoded, so the photo arrived
  // whole enough to show. The video below is judged by its width likewise.
  await expect.poll(() => picturesOf(ben, '.picture > img', 'naturalWidth')).toBe(1);

  await ada.clicks('Start call');
  await ben.clicks('Join call');
  await ada.clicks('Camera');
  await expect.poll(() => picturesOf(ben, '.media[data-own="false"] video', 'videoWidth')).toBe(1);
  for (const each of [ada, ben]) await each.clicks('Leave call');

  // a board that is shared for the first time may wait for all relays
  thirdRelay.comeBack();
  // Both leave the room and sign in before they turn to boards. Two characters repeated 32 times
  // make the 64 hex digits of a key, a different one for each friend.
  for (const [friend, key] of [
    [ada, 'a1'],
    [ben, 'b2'],
  ] as const) {
    await friend.clicks('Close this room');
    await friend.signsIn(key.repeat(32));
  }
  await ada.clicks('Boards');
  await ada.clicks('Your own boards');
  const board = atBoards(ada);
  await board.makes('Concert');
  await board.adds('Add a card to To do', 'Tea');
  await board.clicks('Invite people');
  await board.clicks('Add file server');
  await board.clicks(`Send it to ${fileServers.taking}`);
  await joinsBoard(ben, await board.copiesLink());
  await expect.poll(atBoards(ben).cards).toContain('Tea');
  // Gathered during the whole test, and therefore checked last.
  expect(dialledInVain).toEqual([]);
});
