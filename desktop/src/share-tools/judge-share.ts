import type { MainRules, Shell } from '../shell/shell.ts';
import type { ShareTools } from './share-tools.ts';

/**
 * Hears what the person has chosen in the engine's list, before the page gets it. Whether the choice may be shared beside a box,
 * the page judges: it can tell the person why not.
 */
export const judgeShares =
  (shell: Pick<Shell, 'displayOf'>, { area, redaction }: ShareTools): MainRules['capture'] =>
  async ({ id }, from) => {
    const displayId = redaction && id.startsWith('screen:') ? (await shell.displayOf(id))?.id : undefined;
    const source = { id, displayId };
    if (from === 'area' && !(await area?.captured(source))) return false;
    await redaction?.captured(source);
    return true;
  };
