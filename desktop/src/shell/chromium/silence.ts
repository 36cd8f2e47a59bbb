import { type Clock, every, pause } from '../../../../lib/flow/clock.ts';

export type SilenceNeeds = {
  readonly clock: Clock;
  /** Settles as soon as the page can answer. False from a page that answers and is of no use to the person. */
  signOfLife(): Promise<boolean>;
  /** True while no answer can be expected: a dialog of the engine is open, or the page has crashed. */
  excused(): boolean;
  /** Asks whether to give the page up. The answer counts no more once `recovered` has resolved. */
  ask(recovered: Promise<void>): Promise<boolean>;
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
  let recover = () => {};

  function hear(isOfUse: boolean): void {
    answer = undefined;
    if (!isOfUse) return;
    silent = 0;
    patience = SILENT_LOOKS;
    recover();
  }

  /** The page gets one question at a time: those that it leaves would pile up. */
  function answers(): Promise<void> {
    answer ??= signOfLife().then(hear, () => hear(true));
    return answer;
  }

  const stop = every(clock, LOOK_EVERY_MS, () => {
    silent = excused() ? 0 : silent + 1;
    void answers();
    if (silent === patience) void askPerson();
  });

  async function askPerson(): Promise<void> {
    let hasRecovered = false;
    const recovered = new Promise<void>((resolve) => {
      recover = () => {
        hasRecovered = true;
        resolve();
      };
    });
    if (await ask(recovered)) return giveUp();
    if (hasRecovered) return;
    silent = 0;
    patience = SILENT_LOOKS_AFTER_WAIT;
  }

  return {
    stop,
    /** False when the page has not answered for so long that the caller need not wait for it. */
    async answers(): Promise<boolean> {
      if (excused()) return true;
      if (answer && silent >= patience) return false; // the person has been asked about it
      return Promise.race([answers().then(() => true), pause(clock, ANSWERS_WITHIN_MS).then(excused)]);
    },
  };
}
