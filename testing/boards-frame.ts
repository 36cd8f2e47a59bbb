import { personAt } from './person.ts';

/** At the boards page, which stands in a frame of the window. */
export function atBoards({ evaluate: inWindow, press, shell }: Parameters<typeof personAt>[0]) {
  const inFrame = (code: string) => `(() => {
    const frame = window.document.querySelector('#boards iframe');
    const document = frame?.contentDocument;
    if (!document?.body) return null;
    const { x, y } = frame.getBoundingClientRect();
    const found = ${code};
    return found?.x === undefined ? found : { x: x + found.x, y: y + found.y };
  })()`;
  const evaluate = <T>(code: string) => inWindow<T>(inFrame(code));
  const board = personAt({ evaluate, press, shell });
  return {
    ...board,
    evaluate,
    async adds(what: string, text: string) {
      await board.fills(what, text);
      await board.presses('Enter');
    },
    /** The titles of all cards. */
    cards: () => evaluate<string[]>(`[...document.querySelectorAll('.card-title')].map((card) => card.innerText)`),
    async link() {
      await board.clicks('Copy link');
      await board.sees('Link copied.');
      return evaluate<string>(`document.querySelector('[aria-label="Link to this board"]').value`);
    },
  };
}
