import type { Clock } from '../../../lib/flow/clock.ts';

/** What the windows tell each other in which one board is open. Earlier versions say the same. */
type Word = 'changed' | 'edit-here' | 'busy' | 'releasing' | 'released';

/** A window that does not answer by then hangs, or sleeps. */
const ANSWERS_WITHIN_MS = 2_000;

type Hearing = {
  /** The window that writes has changed the board. */
  changed(): void;
  /** Whether this window writes on the board: of all windows, that one answers. */
  isWriting(): boolean;
  /** Nothing would be lost. */
  mayLetGo(): boolean;
  letGo(): Promise<void> | undefined;
};

export type WindowLine = {
  tellChanged(): void;
  /** False when the window that writes on the board keeps it. */
  askToWrite(): Promise<boolean>;
  close(): void;
};

export function openWindowLine(boardId: string, clock: Pick<Clock, 'later'>, hearing: Hearing): WindowLine {
  const channel = new BroadcastChannel(`plosket-tabs:${boardId}`);
  const say = (type: Word) => channel.postMessage({ type });
  let isClosed = false;
  let isLettingGo = false;
  let answered = (_word: unknown) => {};

  async function letGo(): Promise<void> {
    if (isLettingGo) return;
    if (!hearing.mayLetGo()) return say('busy');
    isLettingGo = true;
    say('releasing');
    let outcome: Word = 'released';
    try {
      await hearing.letGo();
    } catch (error) {
      console.warn('boards: another window cannot have one yet:', error);
      outcome = 'busy';
    }
    isLettingGo = false;
    if (!isClosed) say(outcome);
  }

  channel.onmessage = ({ data }) => {
    const type: Word | undefined = data?.type;
    if (type === 'changed') hearing.changed();
    else if (type !== 'edit-here') answered(type);
    else if (hearing.isWriting()) void letGo();
  };

  return {
    tellChanged: () => say('changed'),
    askToWrite: () =>
      new Promise((resolve) => {
        const wait = () => clock.later(() => resolve(true), ANSWERS_WITHIN_MS);
        let stop = wait();
        answered = (word) => {
          if (word !== 'releasing' && word !== 'released' && word !== 'busy') return;
          stop();
          // what it has begun to store is to be there
          if (word === 'releasing') stop = wait();
          else resolve(word === 'released');
        };
        say('edit-here');
      }),
    close() {
      isClosed = true;
      channel.close();
    },
  };
}
