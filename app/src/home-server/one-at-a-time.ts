import { messageOf } from '../../../lib/message-of.ts';
import type { Sheet } from '../../../lib/ui/sheet.ts';

/** What a dialog does for the person, and how it went. */
type Deeds = {
  readonly status: string;
  readonly isBusy: boolean;
  /** `work` gives what to say then. */
  run(progress: string, work: () => Promise<string>): Promise<void>;
};

export function oneAtATime(sheet: Sheet, before = ''): Deeds {
  let status = before;
  let isBusy = false;
  return {
    get status() {
      return status;
    },
    get isBusy() {
      return isBusy;
    },
    async run(progress, work) {
      if (isBusy) return;
      isBusy = true;
      status = progress;
      sheet.redraw();
      status = await sheet.stayOpenFor(work()).catch(messageOf);
      isBusy = false;
      sheet.redraw();
    },
  };
}
