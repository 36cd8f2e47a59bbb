import { systemClock } from '../../../../lib/flow/clock.ts';
import { askToClose, type HangingNeeds } from './hanging-question.ts';
import { watchSilence } from './silence.ts';

/** Looks after a page that may hang: it can then neither ask the person anything nor let its window go. */
export function careForHanging(needs: HangingNeeds) {
  const { page, rules } = needs;
  let isExcused = false;
  const excuse = (from: boolean) => () => {
    isExcused = from;
  };
  page.session.on('Page.javascriptDialogOpening', excuse(true));
  page.session.on('Page.javascriptDialogClosed', excuse(false));
  page.on('gone', excuse(true));
  page.on('document', excuse(false));

  const silence = watchSilence({
    clock: systemClock,
    async signOfLife() {
      const { result } = await page.session.send('Runtime.evaluate', { expression: rules.hasBegun });
      return result.value !== false;
    },
    excused: () => isExcused,
    ask: (recovered) => askToClose(needs, recovered),
    giveUp: () => void page.destroy(),
  });
  page.on('closed', silence.stop);
  return silence;
}
