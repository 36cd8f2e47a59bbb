import { personAt, type startPerson } from './person.ts';

/** At the boards page, which stands in a frame of the window, or at the board of the room on screen. */
export function atBoards({ evaluate: inWindow, press, shell }: Parameters<typeof personAt>[0], place = '#boards') {
  const inFrame = (code: string) => `(() => {
    const frame = window.document.querySelector('${place} iframe');
    const document = frame?.contentDocument;
    if (!document?.body) return null;
    const { x, y } = frame.getBoundingClientRect();
    const found = ${code};
    return found?.x === undefined ? found : { x: x + found.x, y: y + found.y };
  })()`;
  const evaluate = <T>(code: string) => inWindow<T>(inFrame(code));
  const board = personAt({ evaluate, press, shell });
  async function adds(what: string, text: string): Promise<void> {
    await board.fills(what, text);
    await board.presses('Enter');
  }
  async function copiesLink() {
    await board.clicks('Copy link');
    await board.sees('Link copied');
    const link = await evaluate<string>(`document.querySelector('#invite-link').value`);
    await board.clicks('Close');
    return link;
  }
  return {
    ...board,
    evaluate,
    adds,
    copiesLink,
    /** The titles of all cards. */
    cards: () => evaluate<string[]>(`[...document.querySelectorAll('.card-title')].map((card) => card.innerText)`),
    async makes(name: string) {
      // it says "Create a board" to a person who has some
      await board.sees('Create');
      await evaluate(`document.querySelector('[href="#/new"]').click()`);
      await adds('Board name', name);
    },
    /** Puts the board on its relays, and the list of the person's boards on a file server. */
    async shares() {
      await board.clicks('Invite people');
      await board.clicks('Add file server');
      return copiesLink();
    },
    /** The keeper of the board chooses the server for its files. */
    async keepsFilesOn(server: string) {
      await board.clicks('More board actions');
      await board.clicks('Relays');
      await adds('Add a file server', server);
      await board.sees(new URL(server).host);
      await board.clicks('Close');
    },
    /** Drags files from the disk onto the open card. */
    async drops(...files: readonly string[]) {
      const find = () =>
        evaluate<{ x: number; y: number } | null>(`(() => {
          const card = document.querySelector('.card-body')?.getBoundingClientRect();
          return card ? { x: card.x + card.width / 2, y: card.y + card.height / 2 } : null;
        })()`);
      let place = await find();
      // it opens once it is drawn
      while (!place) place = await find();
      const data = { items: [], files: [...files], dragOperationsMask: 1 };
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
        await shell.page().send('Input.dispatchDragEvent', { type, ...place, data });
      }
    },
    savesTo: (downloadPath: string) =>
      shell.page().send('Page.setDownloadBehavior', { behavior: 'allow', downloadPath }),
    async link() {
      await board.clicks('People');
      await board.clicks('Invite link');
      return copiesLink();
    },
  };
}

/** By the sheet for all links. */
export async function joinsBoard(person: Awaited<ReturnType<typeof startPerson>>, link: string): Promise<void> {
  await person.clicks('Chats');
  await person.opens(link);
  await atBoards(person).clicks('Join board');
}
