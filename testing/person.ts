import { writeFile } from 'node:fs/promises';
import { PATIENCE_MS } from './patience.ts';
import { type Program, type ProgramOptions, startProgram } from './program.ts';
import { certificate, publicKeyHash } from './tls.ts';

const LOOK_MS = 25;

/** A window with mouse and keyboard. */
export type Seat = Pick<Program, 'evaluate' | 'press'> & {
  click(place: { readonly x: number; readonly y: number }): Promise<void>;
  /** Writes into the field that has the focus. */
  type(text: string): Promise<void>;
  /** Gives a PNG in base64. */
  takePicture(): Promise<string>;
};

/** Uses the program as a person does: by what stands on the screen, with mouse and keyboard. */
export function personAt({
  evaluate,
  press,
  shell,
}: Pick<Program, 'evaluate' | 'press'> & { readonly shell: Pick<Program['shell'], 'page'> }) {
  const send = shell.page().send;
  return personIn({
    evaluate,
    press,
    async click(place) {
      const press = { ...place, button: 'left', clickCount: 1 } as const;
      await send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press });
      const elsewhere = await evaluate<typeof place | null>(WITHIN_TOP).catch(() => null);
      await send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press, ...elsewhere });
    },
    type: (text) => send('Input.insertText', { text }),
    takePicture: async () => (await send('Page.captureScreenshot', { format: 'png' })).data,
  });
}

/** The same in any browser that shows the page. */
export function personIn({ evaluate, press, click, type, takePicture }: Seat) {
  async function until<T>(what: string, look: () => Promise<T | null | false>): Promise<T> {
    const latest = Date.now() + PATIENCE_MS;
    for (;;) {
      const found = await look();
      if (found) return found;
      if (Date.now() > latest) throw new Error(`${what} did not come. On screen: ${await screen()}`);
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    }
  }

  const screen = () => evaluate<string>('document.body.innerText');
  const person = {
    screen,
    /** Waits until the text is on screen. The list of rooms may have told the end of it before. */
    sees: (text: string) => until(`"${text}"`, () => evaluate<boolean>(isOnScreen(text))),
    /** Presses what carries this name, in the dialog that is open if there is one. */
    async clicks(name: string) {
      do {
        let before = '';
        // what still moves would be missed
        const place = await until(`"${name}" to press`, async () => {
          const found = await evaluate<{ x: number; y: number } | null>(findButton(name));
          const isStill = JSON.stringify(found) === before;
          before = JSON.stringify(found);
          return isStill && found;
        });
        await click(place);
        // something above it may have grown between the press and its end; a page that has gone since was pressed
      } while ((await evaluate('globalThis.reached?.click').catch(() => true)) === false);
    },
    /** Presses the first element that fits the selector, for those without a name of their own. */
    clicksOn: (selector: string) => until(selector, () => evaluate<boolean>(clickOn(selector))),
    /** Writes into the field that has the focus. */
    types: type,
    /** Replaces the text of the field with this label. */
    async fills(label: string, text: string) {
      await until(`the field "${label}"`, () => evaluate<boolean>(focusField(label)));
      await person.types(text);
    },
    /** Chooses an option of the list with this id, which has no buttons of its own. */
    chooses: (list: string, text: string) =>
      until(`"${text}" to choose`, () => evaluate<boolean>(chooseOption(list, text))),
    /** With a pasted key, the shortest way. */
    async signsIn(key: string) {
      for (const name of ['Sign in', 'Paste private key']) await person.clicks(name);
      await person.fills('nsec, ncryptsec or hex key', key);
      await person.clicks('Sign in');
      await person.sees('Signed in.');
    },
    async startsRoom(as: string, roomName = '') {
      await person.clicks('Start a room');
      if (roomName) await person.fills('Room name (optional)', roomName);
      await person.fills('Your name', as);
      await person.clicks('Start a room');
    },
    /** Gives the link of the room on screen. */
    async invites() {
      await person.clicks('Invite');
      const link = await evaluate<string>(`document.getElementById('shareUrl').value`);
      await person.clicks('Close');
      return link;
    },
    async opens(link: string) {
      await person.clicks('Open an invite link');
      await person.fills('Invite link', link);
      await person.clicks('Open');
    },
    async joins(link: string, as: string) {
      await person.opens(link);
      await person.fills('Your name', as);
      await person.clicks('Join');
    },
    /** Through the door of a room that came with their account. It asks for their name unless a room has told it before. */
    async goesOn(name: string) {
      const button = await until('the door', () => evaluate<string | null>(CONTINUE));
      if (button !== `Continue as ${name}`) await person.fills('Your name', name);
      await person.clicks(button);
    },
    async write(text: string) {
      await person.fills('Message', text);
      await person.clicks('Send');
    },
    /** Opens the actions for a member's last message. Their button is there while the message has the focus. */
    async actsOnMessageOf(name: string) {
      await until(`a message of ${name}`, () => evaluate<boolean>(focusMessageOf(name)));
      await person.clicks(`Actions for message from ${name}`);
    },
    presses: press,
    takesPicture: async (file: string) => writeFile(file, Buffer.from(await takePicture(), 'base64')),
  };
  return person;
}

/** No server listens there. */
const NO_SERVER = 'https://127.0.0.1:9';

export type PersonOptions = Pick<
  ProgramOptions,
  'extraFlags' | 'programFiles' | 'headless' | 'shareArea' | 'hosting'
> & {
  readonly relay: string;
  /** Relays on which public profiles and lists are looked up; without them, `relay`. */
  readonly profileRelays?: readonly string[];
  /** For calls. */
  readonly stun?: string;
  readonly files?: string | readonly string[];
  /** Keeps short codes for rooms. */
  readonly meetingCodes?: string;
  /** Shows the pages to browsers. */
  readonly host?: string;
  /** The web application in which people can keep their key. */
  readonly signerApp?: string;
  /** Kept when the program closes. */
  readonly profile?: string;
  /** A link with which the program is started. */
  readonly link?: string | undefined;
};

/** Starts the built program for a person, with local servers. */
export async function startPerson(options: PersonOptions) {
  const {
    relay,
    profileRelays,
    stun,
    files = NO_SERVER,
    meetingCodes,
    host,
    signerApp,
    profile,
    link,
    ...rest
  } = options;
  const program = await startProgram({
    ...rest,
    ...(profile && { profile }),
    endpoints: {
      relays: [relay],
      fileServers: [files].flat(),
      ...(profileRelays && { profileRelays }),
      ...(stun && { stunServers: [stun] }),
      ...(meetingCodes && { meetingCodes }),
      ...(host && { host }),
      ...(signerApp && { signerApp }),
    },
    certificate: publicKeyHash(certificate().cert),
    args: link ? [link] : [],
  });
  return { ...program, ...personAt(program) };
}

const isOnScreen = (text: string) => `(() => {
  const count = (elements) => [...elements].map(({ innerText }) => innerText).join('\\n').split(${JSON.stringify(text)}).length;
  return count([document.body]) > count(document.querySelectorAll('#rooms .row-line'));
})()`;

const findButton = (name: string) => `(() => {
  const root = [...document.querySelectorAll('dialog[open]')].at(-1) ?? document;
  const textOf = (element) => element.innerText?.trim();
  const named = (element) =>
    [element.getAttribute('aria-label'), textOf(element), ...[...element.children].map(textOf)].includes(${JSON.stringify(name)});
  const button = [...root.querySelectorAll('button, a')].find((element) => element.checkVisibility() && !element.disabled && named(element));
  if (!button) return null;
  button.scrollIntoView({ block: 'nearest' });
  const { x, y, width, height } = button.getBoundingClientRect();
  const place = { x: x + width / 2, y: y + height / 2 };
  if (!button.contains(document.elementFromPoint(place.x, place.y))) return null;
  const reached = { pointerdown: false, click: false };
  const look = ({ type, target }) => { reached[type] ||= button.contains(target); };
  // before the page itself, which may keep presses back while it loads
  for (const type in reached) document.defaultView.addEventListener(type, look, { capture: true, once: true });
  globalThis.reached = reached;
  return place;
})()`;

const clickOn = (selector: string) => `(() => {
  const element = document.querySelector(${JSON.stringify(selector)});
  element?.click();
  return element !== null;
})()`;

/**
 * Where to let go after a press that has missed, since a menu or a sheet moved away just then: it would close if the whole press were
 * beside it.
 */
const WITHIN_TOP = `(() => {
  const top = [...document.querySelectorAll(':popover-open, dialog[open]')].at(-1);
  if (globalThis.reached?.pointerdown !== false || !top) return null;
  const { x, y, width, height } = top.getBoundingClientRect();
  return { x: x + width / 2, y: y + height / 2 };
})()`;

/** What stands on the button of a door that knows the person's account. */
const CONTINUE = `[...document.querySelectorAll('button')]
  .map(({ innerText }) => innerText.trim())
  .find((text) => text.startsWith('Continue ')) ?? null`;

const focusField = (label: string) => `(() => {
  const root = [...document.querySelectorAll('dialog[open]')].at(-1) ?? document;
  const field = [...root.querySelectorAll('input, textarea')].find((element) =>
    element.checkVisibility() &&
    [element.getAttribute('aria-label'), ...[...(element.labels ?? [])].map((each) => each.innerText.trim())].includes(${JSON.stringify(label)}));
  field?.focus();
  field?.select();
  return Boolean(field);
})()`;

const focusMessageOf = (name: string) => `(() => {
  const message = [...document.querySelectorAll('.msg')].findLast(({ innerText }) => innerText.includes(${JSON.stringify(name)}));
  message?.focus();
  return message !== undefined && document.activeElement === message;
})()`;

const chooseOption = (list: string, text: string) => `(() => {
  const list = document.getElementById(${JSON.stringify(list)});
  const option = [...(list?.options ?? [])].find((each) => each.text === ${JSON.stringify(text)});
  if (!option) return false;
  list.value = option.value;
  return list.dispatchEvent(new Event('change', { bubbles: true }));
})()`;
