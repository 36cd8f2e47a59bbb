import { afterAll, beforeAll, expect, test } from 'vitest';
import { RECORDS, SAVED_ROOM } from '../app/src/records/table.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

let relay: Awaited<ReturnType<typeof startPublicRelay>>;

beforeAll(async () => {
  relay = await startPublicRelay();
});

afterAll(() => relay.close());

const CANNOT_OPEN = 'Something that this device keeps for Quendle cannot be opened.';

/** What the person reads in every room until they have chosen again. */
const SAID_EVERYWHERE: Readonly<Record<string, string>> = {
  'quendle.account-network.v1': 'Open Account network and choose Enable Nostr',
  'quendle.last-nostr-account': 'Sign in with Nostr',
  'quendle.last-nostr-method': 'Sign in with Nostr',
};

/** What the person reads in the room whose record is damaged. Every other record is made or told anew. */
const SAID: Readonly<Record<string, string>> = {
  'quendle.invitation-owner.v1.': CANNOT_OPEN,
  'quendle.own-credential.': 'Showing saved messages',
  'quendle.device.': CANNOT_OPEN,
  'quendle.own-seal.': CANNOT_OPEN,
  'quendle.credential.': CANNOT_OPEN,
  'quendle.rotated-room.v1.': CANNOT_OPEN,
  'quendle.room-epoch.v2.': CANNOT_OPEN,
  'quendle.pending.': 'could not read the messages that you had not sent yet',
};

const ROWS = Object.keys(RECORDS);
/** Records that the person chooses again, or that relays tell again: the window opens as if there had never been any. */
const REPLACED = ROWS.filter(
  (row) => RECORDS[row]?.mayBeReplaced && row !== SAVED_ROOM && !(row in SAID_EVERYWHERE) && !(row in SAID),
);
/** The rows that are damaged together, for one start each. */
const STARTS = [REPLACED, ...ROWS.filter((row) => !REPLACED.includes(row)).map((row) => [row])];

test('the window opens with any damaged record, the room of that record says what is lost, and other rooms go on', async () => {
  const ada = await startPerson({ relay: relay.url });
  type Kept = Readonly<Record<string, string>>;
  const kept = () => ada.evaluate<Kept>('({ ...localStorage })');
  async function write(text: string): Promise<void> {
    await ada.write(text);
    await ada.sees(text);
  }
  /**
   * Once the page has gone, it cannot write over the records any more. The number of the last change stays: with an older one they
   * would pass for lost, and come back from their second copy.
   */
  async function startsAgainWith(records: Kept): Promise<void> {
    await ada.evaluate(`{
      BeforeUnloadEvent.prototype.preventDefault = Event.prototype.preventDefault = () => {};
      document.body.textContent = '';
      addEventListener('pagehide', () => {
        const number = localStorage['quendle-copy.last-number'];
        localStorage.clear();
        sessionStorage.clear();
        Object.assign(localStorage, ${JSON.stringify(records)}, { 'quendle-copy.last-number': number });
      });
      setTimeout(() => location.reload());
    }`);
    await expect.poll(() => ada.evaluate(`document.querySelector('.roomRow > .open') !== null`)).toBe(true);
  }

  await ada.signsIn('1'.repeat(64));
  await ada.startsRoom('Ada', 'Choir');
  await write('Tea at four');
  const [roomId = ''] = Object.keys(await kept()).flatMap((name) => /^quendle\.room\.(.*)/.exec(name)?.[1] ?? []);
  const ofChoir = Object.keys(await kept());
  await ada.clicks('Close this room');
  await ada.clicks('New room');
  await ada.fills('Room name (optional)', 'Office');
  await ada.clicks('Start a room');
  await write('Who has the keys?');
  const records = await kept();

  const nameOf = (row: string) =>
    ofChoir.find((each) => each.startsWith(row)) ?? row + (row.endsWith('.') ? roomId : '');
  for (const rows of STARTS) {
    await startsAgainWith({ ...records, ...Object.fromEntries(rows.map((row) => [nameOf(row), 'sealed.v1.AAAA'])) });
    const [row = ''] = rows;
    if (row === SAVED_ROOM) {
      await ada.sees('One room is missing here');
      continue;
    }
    await ada.clicks('Office');
    await ada.sees(SAID_EVERYWHERE[row] ?? 'Who has the keys?');
    await ada.clicks('Choir');
    await ada.sees(SAID_EVERYWHERE[row] ?? SAID[row] ?? 'Tea at four');
  }
  await ada.close();
});
