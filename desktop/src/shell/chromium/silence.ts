import { type Clock, every, pause } from '../../../../lib/flow/clock.ts';

export type SilenceNeeds = {
  readonly clock: Clock;
  /** Settles as soon as the page can answer. */
  signOfLife(): Promise<unknown>;
  /** True while no answer can be expected: a dialog of the engine is open, or the page has crashed. */
  excused(): boolean;
  /** Asks whether to give the page up. The answer counts no more once `answered` has resolved. */
  ask(answered: Promise<void>): Promise<boolean>;
  giveUp(): void;
};

const LOOK_EVERY_MS = 3000;
/**
 * The page hangs after so many looks without an answer. Time does not count, because there are no looks while the computer sleeps.
 */
const SILENT_LOOKS = 5;
const SILENT_LOOKS_AFTER_WAIT = 20;
const ANSWERS_WITHIN_MS = 10_000;

/** Notices a page that hangs, which could otherwise keep its window open for ever. */
export function watchSilence({ clock, signOfLife, excused, ask, giveUp }: SilenceNeeds) {
  let answer: Promise<void> | undefined;
  let silent = 0;
  let patience = SILENT_LOOKS;

  /** The page gets one question at a time: those that it leaves would pile up. */
  function answers(): Promise<void> {
    const heard = () => {
      answer = undefined;
      silent = 0;
      patience = SILENT_LOOKS;
    };
    answer ??= signOfLife().then(heard, heard);
    return answer;
  }

  const stop = every(clock, LOOK_EVERY_MS, () => {
    silent = excused() ? 0 : silent + 1;
    const answered = answers();
    if (silent === patience) void askPerson(answered);
  });

  async function askPerson(answered: Promise<void>): Promise<void> {
    if (await ask(answered)) return giveUp();
    if (answer !== answered) return; // the page has answered meanwhile
    silent = 0;
    patience = SILENT_LOOKS_AFTER_WAIT;
  }

  return {
    stop,
    /** False when the page has not answered for so long that the caller need not wait for it. */
    answers: async () =>
      excused() || Promise.race([answers().then(() => true), pause(clock, ANSWERS_WITHIN_MS).then(excused)]),
  };
}
