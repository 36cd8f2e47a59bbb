import { ORIGIN } from '../../lib/config/endpoints.ts';
import { placeOf, type WebOrigin } from '../../lib/links/own-links.ts';
import { isPairingFragment } from './bridge/pairing-fragment.ts';
import type { MainWindow } from './shell/shell.ts';

export interface LinkOpener {
  /** Opens an invitation, a meeting code or a relay pairing, and tells whether the link is one. */
  open(link: string): boolean;
  /** The page listens for rooms to open, or for pairings, from now on: what waited for it goes out. */
  roomsReady(): void;
  pairingReady(): void;
  /** The page that listened is gone. Links wait for the next one. */
  pageEnded(): void;
}

/** The first argument that is a link to open. */
export const invitationIn = (args: readonly string[], origin: WebOrigin): string | undefined =>
  args.find((argument) => placeOf(argument, origin) !== null);

/** The arguments for a restart, without the link that opened the program: that was for the first start only. */
export const withoutLinks = (args: readonly string[], origin: WebOrigin): readonly string[] =>
  args.filter((argument) => placeOf(argument, origin) === null);

/**
 * Any person with a link can read its room, and the engine keeps every address that it loads on the disk. So no link is ever
 * loaded: the running page is told of it.
 */
export function createLinkOpener(window: () => MainWindow | undefined, origin: WebOrigin): LinkOpener {
  const rooms = createHandover((address) => window()?.send('desktop:open-room', address));
  const pairings = createHandover((fragment) => window()?.send('desktop:pair-wirrel', fragment));

  async function handOver(target: string): Promise<void> {
    await window()?.show();
    const fragment = new URL(target).hash;
    if (isPairingFragment(fragment)) pairings.give(fragment);
    else rooms.give(target);
  }

  return {
    open(link) {
      const place = placeOf(link, origin);
      if (place !== null) void handOver(ORIGIN + place);
      return place !== null;
    },
    roomsReady: rooms.ready,
    pairingReady: pairings.ready,
    pageEnded() {
      rooms.pause();
      pairings.pause();
    },
  };
}

/** Keeps the newest text until the page listens for it. */
function createHandover(send: (text: string) => void) {
  let waiting: string | undefined;
  let listens = false;

  function handOver(): void {
    if (!listens || waiting === undefined) return;
    send(waiting);
    waiting = undefined;
  }

  return {
    give(text: string) {
      waiting = text;
      handOver();
    },
    ready() {
      listens = true;
      handOver();
    },
    pause() {
      listens = false;
    },
  };
}
