import { getPublicKey } from 'nostr-tools/pure';
import type { OperationOf } from '../../lib/chat/control-message.ts';
import { atBoards } from '../../testing/boards-frame.ts';
import { addBrowserExtension } from '../../testing/browser-extension.ts';
import { startOtherMessenger } from '../../testing/other-messenger.ts';
import { startPerson } from '../../testing/person.ts';
import { startPublicRelay } from '../../testing/relay.ts';
import { startRoomKeeper } from '../../testing/room-keeper.ts';
import { startStun } from '../../testing/stun.ts';

export type Ada = Awaited<ReturnType<typeof startPerson>>;

type People = {
  readonly relay: string;
  readonly ada: Ada;
  readonly jonas: Ada;
  /** Her program names a signer web application. */
  readonly lina: Ada;
  /** Has made another room, which it looks after. */
  readonly keeper: Awaited<ReturnType<typeof startRoomKeeper>>;
};

/** A screen of the program, and the steps that lead there from the one before. Most are seen by Ada. */
type Screen = readonly [name: string, steps: (people: People) => Promise<unknown>, seenBy?: 'lina'];

const closes = ({ ada }: People) => ada.clicks('Close');

const SETTINGS = ['Account', 'Notifications', 'Messages', 'Display', 'Privacy', 'About', 'Calls'];
const CALL_SETTINGS = ['Your Wirrel node', 'Relay server', 'Public call relays', 'Your Quendle node', 'Advanced'];

async function showsSettings(ada: Ada, page: string): Promise<void> {
  await ada.clicks('Settings');
  await ada.clicks(page);
}

/** Every screen belongs here: one that is never looked at does not stay good. */
const SCREENS: readonly Screen[] = [
  ['start', ({ ada }) => ada.sees('Welcome to Quendle')],
  [
    'sign in',
    async ({ ada }) => {
      await ada.clicks('Sign in');
      await ada.sees('A Nostr account is a key that only you have.');
    },
  ],
  [
    'connecting a signer',
    async ({ ada }) => {
      await ada.clicks('Connect a Nostr signer');
      await ada.sees('Waiting for signer approval');
    },
  ],
  [
    'sign in with an application',
    async ({ lina }) => {
      await lina.clicks('Sign in');
      await lina.sees('Use your phone');
    },
    'lina',
  ],
  [
    'new room',
    async ({ ada }) => {
      await ada.clicks('Cancel');
      await ada.clicks('Start a room');
    },
  ],
  [
    'new room with an end',
    ({ ada }) =>
      ada.evaluate(`(() => {
        const ends = document.getElementById('roomEnds');
        ends.value = 'duration';
        ends.dispatchEvent(new Event('change', { bubbles: true }));
      })()`),
  ],
  [
    'wrong link',
    async (people) => {
      await closes(people);
      await people.ada.opens('https://example.org');
      await people.ada.sees('is not a whole invite link');
    },
  ],
  [
    'meeting code',
    async (people) => {
      await closes(people);
      await people.ada.evaluate(`history.replaceState(null, '', '?c=ABCDEFGH'); location.hash = 'code'`);
      await people.ada.sees('Meeting codes are not available here.');
    },
  ],
  [
    'empty room',
    async (people) => {
      await closes(people);
      await people.ada.startsRoom('Ada Winter', 'Saturday workshop');
      await people.ada.sees('Nothing has been said here yet');
    },
  ],
  ['invite', ({ ada }) => ada.clicks('Invite')],
  [
    'conversation',
    async (people) => {
      const { ada, jonas } = people;
      await closes(people);
      const link = await ada.invites();
      await jonas.opens(link);
      await jonas.fills('Your name', 'Jonas');
      await jonas.clicks('Join');
      for (const words of SAID_BY_JONAS) await jonas.write(words);
      await ada.sees('👍');
      for (const words of SAID_BY_ADA) await ada.write(words);
      await ada.sees('hedgehog');
    },
  ],
  ['participant', ({ ada }) => ada.clicks('View details for Jonas')],
  [
    'emoji',
    async ({ ada }) => {
      await ada.clicks('Close participant details');
      await ada.clicks('Emoji, GIFs and stickers');
    },
  ],
  ['stickers', ({ ada }) => ada.clicks('Stickers')],
  [
    'ringing',
    async ({ ada, jonas }) => {
      await ada.clicks('Close media picker');
      await jonas.clicks('Start call');
      await ada.sees('Jonas is calling');
    },
  ],
  [
    'call',
    async ({ ada }) => {
      await ada.clicks('Join call');
      await ada.sees('On the call with Jonas.');
    },
  ],
  ['call menu', ({ ada }) => ada.clicks('More call controls')],
  ['microphones', ({ ada }) => ada.clicks('Participant microphones…')],
  [
    'pictures',
    async (people) => {
      const { ada, jonas } = people;
      await closes(people);
      for (const each of [ada, jonas]) await each.clicks('Camera');
      await ada.evaluate(`new Promise(function look(done) {
        const isSeen = [...document.querySelectorAll('.media video')].filter(({ videoWidth }) => videoWidth > 0).length === 2;
        if (isSeen) done();
        else requestAnimationFrame(() => look(done));
      })`);
    },
  ],
  ['pictures alone', ({ ada }) => ada.clicks('Chat')],
  ['more of a call', ({ ada }) => ada.clicks('More call controls')],
  ['effects', ({ ada }) => ada.clicks('Effects…')],
  ['backdrops', ({ ada }) => ada.clicks('Backdrop')],
  [
    'shared screen',
    async ({ ada, jonas }) => {
      await ada.clicks('Close Effects');
      await jonas.clicks('Screen share');
      await ada.sees('Jonas’s screen');
    },
  ],
  ['shared screen alone', ({ ada }) => ada.clicks('Expand screen share from Jonas')],
  [
    'what to record',
    async ({ ada }) => {
      for (const name of ['Close screen-share viewer', 'More call controls', 'Record call…']) await ada.clicks(name);
      await ada.sees('Record the call in');
    },
  ],
  [
    'recording',
    async ({ ada }) => {
      await ada.clicks('Start recording');
      await ada.sees('You are recording');
    },
  ],
  [
    'meeting',
    async ({ ada }) => {
      await ada.clicks('Stop recording');
      await ada.sees('Your recording is ready');
      for (const name of ['More call controls', 'Run as a meeting…', 'Start meeting mode']) await ada.clicks(name);
      await ada.sees('Meeting mode is on');
    },
  ],
  [
    'docked call',
    async ({ ada }) => {
      for (const name of ['End meeting mode', 'Close', 'Discard', 'Discard', 'Close this room']) await ada.clicks(name);
      await ada.sees('On a call in Saturday workshop');
    },
  ],
  [
    'search',
    async ({ ada, jonas }) => {
      await ada.clicks('Return');
      for (const each of [jonas, ada]) await each.clicks('Leave call');
      await ada.clicks('Search in room');
    },
  ],
  [
    'room info',
    async (people) => {
      await closes(people);
      await people.ada.clicks('Room info');
    },
  ],
  ['participant details', ({ ada }) => ada.clicks('View details for Jonas')],
  [
    'comparing words',
    async ({ ada, jonas }) => {
      for (const name of ['Is this really them?', 'Start word check']) await ada.clicks(name);
      for (const name of ['View details for Ada Winter', 'check requested', 'Accept word check'])
        await jonas.clicks(name);
      await ada.sees('Compare both sets of words');
      for (const name of ['Close', 'Close participant details']) await jonas.clicks(name);
    },
  ],
  [
    'question',
    async ({ ada }) => {
      for (const name of ['Close', 'Close participant details', 'Remove Jonas']) await ada.clicks(name);
    },
  ],
  [
    'room name',
    async ({ ada }) => {
      await ada.clicks('Cancel');
      await ada.clicks('Name');
    },
  ],
  [
    'board of a room',
    async (people) => {
      await closes(people);
      await people.ada.clicks('Board');
      await atBoards(people.ada, '#roomBoard').sees('Shared with everyone in this room.');
    },
  ],
  [
    'new task',
    async ({ ada }) => {
      for (const name of ['Board', 'More', 'New task…']) await ada.clicks(name);
    },
  ],
  [
    'tasks of a room',
    async ({ ada }) => {
      await ada.fills('What needs doing?', 'Bring the big kettle');
      await ada.fills('What will count as done?', 'There is tea for everybody');
      await ada.chooses('assignmentOwner', 'Jonas');
      await ada.clicks('Share assignment with this room');
      await ada.sees('Jonas has not started');
    },
  ],
  [
    'room menu',
    async (people) => {
      await closes(people);
      await people.ada.clicks('More');
    },
  ],
  ['leaving a room', ({ ada }) => ada.clicks('Leave room…')],
  [
    'settings',
    async ({ ada }) => {
      await ada.clicks('Cancel');
      await ada.clicks('Settings');
    },
  ],
  ...CALL_SETTINGS.map(
    (page): Screen => [
      `settings ${page}`,
      async ({ ada }) => {
        await showsSettings(ada, 'Calls');
        await ada.clicks(page);
      },
    ],
  ),
  ...SETTINGS.map((page): Screen => [`settings ${page}`, ({ ada }) => showsSettings(ada, page)]),
  [
    'what others can see',
    async ({ ada }) => {
      await showsSettings(ada, 'Privacy');
      await ada.clicks('What others can see');
    },
  ],
  ['relays', ({ ada }) => showsSettings(ada, 'Nostr relays')],
  [
    'own relay',
    async ({ ada }) => {
      await ada.clicks('How to run your own relay');
      await ada.sees('What you need');
    },
  ],
  [
    'diagnostics',
    async (people) => {
      for (const _sheet of ['own relay', 'relays']) await closes(people);
      await showsSettings(people.ada, 'About');
      await people.ada.clicks('Diagnostics');
    },
  ],
  [
    'list',
    async (people) => {
      await closes(people);
      await people.ada.clicks('Chats');
      await people.ada.clicks('Close this room');
      await people.jonas.write('One more thing');
      await people.ada.sees('Choose a room');
    },
  ],
  ['menu of a room', ({ ada }) => ada.clicks('Menu for Saturday workshop')],
  ['tidying up a room', ({ ada }) => ada.clicks('Leave and tidy up…')],
  [
    'forgetting a room',
    async ({ ada }) => {
      await ada.clicks('Cancel');
      await ada.clicks('Menu for Saturday workshop');
      await ada.clicks('Forget room…');
    },
  ],
  [
    'ended room',
    async ({ ada }) => {
      await ada.clicks('Cancel');
      for (const name of ['Saturday workshop', 'Room info', 'End room for everyone…', 'End room'])
        await ada.clicks(name);
      await ada.sees('You ended this room for everyone.');
      await ada.clicks('Saturday workshop');
      await ada.sees('hedgehog');
    },
  ],
  [
    'self-destructed room',
    async ({ ada }) => {
      for (const name of ['New room or invite link', 'New room', 'Start a room', 'Room info']) await ada.clicks(name);
      for (const name of ['Self-destruct now…', 'Self-destruct now']) await ada.clicks(name);
      await ada.sees('A room self-destructed');
    },
  ],
  [
    'conversations',
    async ({ ada, jonas, keeper }) => {
      for (const each of [ada, jonas]) {
        await each.opens(keeper.link);
        await each.clicks('Join');
      }
      await ada.sees('3 here');
      await keeper.trusts('Ada Winter');
      await keeper.lists('paperwork', 'viewings');
      await keeper.says(offer(keeper.participant));
      await jonas.sees('Agents'); // which takes a place among the conversations
      await jonas.clicks('viewings');
      await jonas.write('Thursday at five, with the balcony');
      await ada.sees('Next unread: viewings (1)');
      await keeper.says({ op: 'approval-request', id: 'q1', text: 'May I write to the caretaker about the keys?' });
      await ada.sees('May I write');
    },
  ],
  [
    'conversations of a room',
    async ({ ada }) => {
      await ada.clicks('Room info');
      await ada.clicks('Conversations');
    },
  ],
  [
    'agents',
    async (people) => {
      await closes(people);
      await people.ada.clicks('More');
      await people.ada.clicks('Add an agent…');
    },
  ],
  [
    'how one appears',
    async ({ ada }) => {
      await ada.clicks('How you appear');
    },
  ],
  [
    'closed conversation',
    async (people) => {
      const { ada, keeper } = people;
      await closes(people);
      await ada.clicks('viewings');
      await ada.fills('Message', 'Then I come along');
      await keeper.lists('paperwork');
      await ada.sees('This conversation is closed.');
    },
  ],
  [
    'keyboard shortcuts',
    async ({ ada }) => {
      await ada.clicks('Close this room');
      await showsSettings(ada, 'About');
      await ada.clicks('Keyboard shortcuts');
    },
  ],
  [
    'people without an account',
    async (people) => {
      await closes(people);
      await people.ada.clicks('People');
    },
  ],
  [
    'people for the first time',
    async ({ ada }) => {
      await addBrowserExtension(ada, new Uint8Array(32).fill(0x11));
      for (const name of ['Sign in', 'Browser extension']) await ada.clicks(name);
      await ada.sees('Set up your Nostr inbox');
      await ada.sees('No contacts yet.');
    },
  ],
  [
    'contacts of the signer',
    async ({ lina }) => {
      await lina.clicks('Cancel');
      await addBrowserExtension(lina, new Uint8Array(32).fill(0x12));
      for (const name of ['Sign in', 'Browser extension', 'People']) await lina.clicks(name);
      await lina.sees('Set up your Nostr inbox');
      await lina.clicks('Link Obrin contacts');
      await lina.sees('Request Kin, Kith and Ken tiers');
    },
    'lina',
  ],
  [
    'my card',
    async ({ ada }) => {
      for (const name of ['Add a contact', 'Show my card']) await ada.clicks(name);
      await ada.sees('My contact card link');
    },
  ],
  [
    'adding a contact',
    async (people) => {
      await closes(people);
      for (const name of ['Add a contact', 'Paste a contact card or its link…']) await people.ada.clicks(name);
    },
  ],
  [
    'inbox relays',
    async (people) => {
      await closes(people);
      await people.ada.clicks('Set up');
      await people.ada.sees('Public defaults are ready');
    },
  ],
  [
    'private messages',
    async (people) => {
      const { ada } = people;
      await ada.clicks('Save');
      await ada.sees('Your Nostr inbox relays were published.');
      await closes(people);
      await ada.fills('Find a person', SOMEBODY);
      await ada.presses('Enter');
      await ada.sees('Encrypted Nostr messages.');
    },
  ],
  [
    'searching people',
    async ({ ada }) => {
      await ada.fills('Find a person', 'jonas');
      await ada.sees('Search Nostr for “jonas”');
    },
  ],
  [
    'message request',
    async ({ ada, relay }) => {
      const stranger = await startOtherMessenger(relay, new Uint8Array(32).fill(0x22));
      await stranger.write(
        getPublicKey(new Uint8Array(32).fill(0x11)),
        'Good morning! Do you still have the big kettle?',
      );
      stranger.close();
      await ada.fills('Find a person', ' ');
      await ada.clicks('Message request');
      await ada.sees('big kettle');
    },
  ],
  ['contact info', ({ ada }) => ada.clicks('Contact info')],
  [
    'blocked people',
    async ({ ada }) => {
      await ada.clicksOn('#peopleBlock');
      await ada.sees('is blocked on this device.');
      await showsSettings(ada, 'Privacy');
      await ada.clicks('Blocked people');
    },
  ],
  [
    'messages that an extension opens',
    async ({ ada }) => {
      // the row bears her name
      await showsSettings(ada, 'Signing in, personas, your name');
      for (const name of ['Nostr messages…', 'Load account messages']) await ada.clicks(name);
      await ada.sees('The relay query ended');
    },
  ],
  [
    'history',
    async (people) => {
      await closes(people);
      await people.ada.clicks('More for your Nostr account');
      await people.ada.sees('Bring recent Nostr history home');
    },
  ],
  [
    'new project',
    async ({ ada }) => {
      for (const name of ['Chats', 'New room or invite link', 'New project…']) await ada.clicks(name);
    },
  ],
  [
    'boards',
    async ({ ada }) => {
      for (const name of ['Cancel', 'Close', 'Boards']) await ada.clicks(name);
      await ada.clicks('Your own boards');
      await atBoards(ada).sees('No boards on this device yet.');
    },
  ],
  [
    'new board',
    async ({ ada }) => {
      await atBoards(ada).clicks('Create board');
      await atBoards(ada).sees('Name your first board');
    },
  ],
  [
    'board',
    async ({ ada }) => {
      const board = atBoards(ada);
      await board.adds('Board name', 'Summer party');
      await board.sees('To do');
      for (const title of ['Find the lanterns', 'Ask whether the hall is free on Saturday, and who has the key']) {
        await board.adds('Add a card to To do', title);
      }
      await board.sees('who has the key');
    },
  ],
  ...['Table view', 'Calendar view', 'Filter cards'].map(
    (name): Screen => [`board ${name}`, ({ ada }) => atBoards(ada).clicks(name)],
  ),
  [
    'search on a board',
    async ({ ada }) => {
      for (const name of ['Cancel', 'Board view', 'Search']) await atBoards(ada).clicks(name);
      await atBoards(ada).fills('Search cards, boards and actions', 'lantern');
    },
  ],
  [
    'card',
    async ({ ada }) => {
      await atBoards(ada).presses('Enter');
      await atBoards(ada).sees('Comments and activity');
    },
  ],
  [
    'sharing a board',
    async ({ ada }) => {
      await atBoards(ada).clicks('Invite people');
      await atBoards(ada).sees('Add a file server');
    },
  ],
];

const SOMEBODY = 'npub10xlxvlhemja6c4dqv22uapctqupfhlxm9h8z3k2e72q4k9hcz7vqpkge6d';

const offer = (host: string): OperationOf<'catalogue'> => ({
  op: 'catalogue',
  host,
  name: 'Kim’s computer',
  agents: [
    { id: 'robin', name: 'Robin', description: 'Reads along and keeps lists.', listens: true },
    { id: 'wren', name: 'Wren', description: 'Finds dates that suit everybody.' },
  ],
  running: [{ id: 'robin', name: 'Robin', since: 1 }],
});

const SAID_BY_JONAS = [
  'Good morning! Who brings the tea on Saturday?',
  'And does anybody still have the big kettle? The small one was never enough for all of us, as far as I remember.',
  'مرحبا، هل يمكنني إحضار كعكة؟',
  `Here it is: ${'long'.repeat(38)}`,
  '👍',
];
const SAID_BY_ADA = ['I do', 'Can I bring the children? They want to see the hedgehog.'];

/** A screen that is still coming, or changing its colours, can't be judged. What rings goes on for ever. */
export const standsStill = ({ evaluate }: Ada) =>
  evaluate(`void document.getAnimations()
    .filter(({ effect }) => effect.getComputedTiming().endTime < Infinity)
    .forEach((animation) => animation.finish())`);

/** Goes through all screens as a person would, and calls `visit` on each, with the person who sees it. */
export async function walkScreens(visit: (name: string, person: Ada) => Promise<void>): Promise<void> {
  const [relay, stun] = await Promise.all([startPublicRelay(), startStun()]);
  const servers = { relay: relay.url, stun: stun.url };
  const extraFlags = ['--auto-select-desktop-capture-source=Entire screen'];
  const [ada, jonas, lina, keeper] = await Promise.all([
    startPerson(servers),
    startPerson({ ...servers, extraFlags }),
    startPerson({ ...servers, signerApp: 'https://signer.example' }),
    startRoomKeeper(relay.url),
  ]);
  try {
    // on a busy machine colours would still be changing while a screen is judged
    const features = [{ name: 'prefers-reduced-motion', value: 'reduce' }];
    for (const each of [ada, lina]) await each.shell.page().send('Emulation.setEmulatedMedia', { features });
    for (const [name, steps, seenBy] of SCREENS) {
      await steps({ ada, jonas, lina, keeper, relay: relay.url });
      const person = seenBy === 'lina' ? lina : ada;
      await standsStill(person);
      await visit(name, person);
    }
  } finally {
    await Promise.all([ada.close(), jonas.close(), lina.close(), keeper.close()]);
    await Promise.all([relay.close(), stun.close()]);
  }
}
