import type { QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import type { MenuCommand, RoomMenuState } from '../../../lib/menu-commands.ts';

export type DesktopMenuNeeds = {
  readonly desktop: Pick<QuendleDesktop, 'onMenuCommand' | 'setRoomMenuState'>;
  /** What the page can do. Commands without an entry are ignored. */
  readonly commands: ReadonlyMap<MenuCommand, () => void>;
  readonly state: () => RoomMenuState;
  readonly later: (run: () => void, milliseconds: number) => void;
};

/** Changes come in groups, and the menu is built anew for each state that it gets. */
const GATHERING_MS = 50;

/** Runs the menu's commands. The function returned tells the menu what it should show; it may be called at any time. */
export function connectDesktopMenu({ desktop, commands, state, later }: DesktopMenuNeeds): () => void {
  let waiting = false;
  let sent = '';

  function send(): void {
    waiting = false;
    const next = state();
    const text = JSON.stringify(next);
    if (text === sent) return;
    sent = text;
    desktop.setRoomMenuState(next);
  }

  function refresh(): void {
    if (waiting) return;
    waiting = true;
    later(send, GATHERING_MS);
  }

  desktop.onMenuCommand((command) => commands.get(command)?.());
  refresh();
  return refresh;
}
