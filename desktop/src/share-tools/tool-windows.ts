import type { ChildOptions, ChildWindow } from '../shell/shell.ts';
import { boxId } from './redaction.ts';
import type { ShareTools } from './share-tools.ts';

/** The windows that belong to a tool. The page writes them; by their address the tool knows what each is for. */
export type ToolWindows = {
  /** Null for an address that belongs to no tool, or to one that this computer does not have. */
  options(url: string): ChildOptions | null;
  opened(url: string, window: ChildWindow): void;
};

type ToolWindow = { readonly options: ChildOptions; attach(window: ChildWindow): void };

const AREA = 'about:blank#quendle-share-area';
const MARKS = 'about:blank#quendle-share-marks';
const MARKS_TOOLS = 'about:blank#quendle-share-mark-tools';

/** With `isFramed` the person chooses an area in a picture of the screen, which needs no window of its own kind. */
export function createToolWindows({ area, redaction, marks }: ShareTools, isFramed: boolean): ToolWindows {
  function find(url: string): ToolWindow | null {
    const id = boxId(url);
    if (redaction && id !== undefined) {
      return {
        options: { title: 'Hidden from share', frame: false },
        attach: (window) => redaction.attach(window, id),
      };
    }
    if (area && url === AREA) {
      const minimum = { width: 460, height: 320 };
      const options = isFramed ? { title: 'Share an area', frame: true, minimum } : { title: 'Quendle', frame: false };
      return { options, attach: area.attach };
    }
    if (!marks) return null;
    const options = { title: 'Marks on your screen', frame: false };
    if (url === MARKS) return { options, attach: marks.attach };
    return url === MARKS_TOOLS ? { options, attach: marks.attachTools } : null;
  }
  return {
    options: (url) => find(url)?.options ?? null,
    opened: (url, window) => find(url)?.attach(window),
  };
}
