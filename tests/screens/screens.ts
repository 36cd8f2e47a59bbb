import { startPerson } from '../../testing/person.ts';
import { startPublicRelay } from '../../testing/relay.ts';

export type Ada = Awaited<ReturnType<typeof startPerson>>;

type People = { readonly ada: Ada; readonly jonas: Ada };

/** A screen of the program, and the steps that lead there from the one before. */
type Screen = readonly [name: string, steps: (people: People) => Promise<unknown>];

const closes = ({ ada }: People) => ada.clicks('Close');

/** Relays last: a sheet opens from there. */
const SETTINGS = ['Account', 'Notifications', 'Messages', 'Display', 'Privacy', 'About', 'Relays'];

async function showsSettings(ada: Ada, page: string): Promise<void> {
  await ada.clicks('Settings');
  await ada.clicks(page);
}

/** Every screen belongs here: what nobody looks at does not stay good. */
const SCREENS: readonly Screen[] = [
  ['start', ({ ada }) => ada.sees('Welcome to Quendle')],
  ['sign in', ({ ada }) => ada.clicks('Sign in')],
  [
    'new room',
    async ({ ada }) => {
      await ada.clicks('Cancel');
      await ada.clicks('Start a room');
    },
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
  ['search', ({ ada }) => ada.clicks('Search in room')],
  [
    'room info',
    async (people) => {
      await closes(people);
      await people.ada.clicks('Room info');
    },
  ],
  ['question', ({ ada }) => ada.clicks('Remove Jonas')],
  [
    'settings',
    async (people) => {
      await people.ada.clicks('Cancel');
      await closes(people);
      await people.ada.clicks('Settings');
    },
  ],
  ...SETTINGS.map((page): Screen => [`settings ${page}`, ({ ada }) => showsSettings(ada, page)]),
  ['relays', ({ ada }) => ada.clicks('Nostr relays')],
  [
    'diagnostics',
    async (people) => {
      await closes(people);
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
];

const SAID_BY_JONAS = [
  'Good morning! Who brings the tea on Saturday?',
  'And does anybody still have the big kettle? The small one was never enough for all of us, as far as I remember.',
  'مرحبا، هل يمكنني إحضار كعكة؟',
  `Here it is: ${'long'.repeat(38)}`,
  '👍',
];
const SAID_BY_ADA = ['I do', 'Can I bring the children? They want to see the hedgehog.'];

/** A screen that is still coming, or changing its colours, can't be judged. */
export const standsStill = ({ evaluate }: Ada) =>
  evaluate('Promise.allSettled(document.getAnimations().map(({ finished }) => finished)).then(() => null)');

/** Goes through all screens as a person would, and calls `visit` on each. */
export async function walkScreens(visit: (name: string, ada: Ada) => Promise<void>): Promise<void> {
  const relay = await startPublicRelay();
  const [ada, jonas] = await Promise.all([startPerson({ relay: relay.url }), startPerson({ relay: relay.url })]);
  try {
    for (const [name, steps] of SCREENS) {
      await steps({ ada, jonas });
      await ada.evaluate(
        `Promise.allSettled(document.getAnimations().map(({ finished }) => finished)).then(() => null)`,
      );
      await visit(name, ada);
    }
  } finally {
    await Promise.all([ada.close(), jonas.close()]);
    await relay.close();
  }
}
