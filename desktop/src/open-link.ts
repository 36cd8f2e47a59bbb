import { isPairingFragment } from './bridge/pairing-fragment.ts';
import type { CallState } from './call-state.ts';
import { type CloseGuard, LEAVE_CALL_DETAIL } from './close-guard.ts';
import { HOME, invitationTarget } from './origin-policy.ts';
import type { MainWindow } from './shell/shell.ts';

export interface LinkOpener {
  /** Opens an invitation, a meeting code or a relay pairing. Anything else is ignored. */
  open(link: string): Promise<void>;
  /** The address at which a new main window starts. */
  start(): string;
  /** The page listens for pairings now: what waited for it goes out. */
  pairingReady(): void;
}

export type LinkOpenerNeeds = {
  window(): MainWindow | undefined;
  readonly call: CallState;
  readonly guard: CloseGuard;
};

/** The first argument that is a link to open. */
export const invitationIn = (args: readonly string[]): string | undefined =>
  args.find((argument) => invitationTarget(argument) !== null);

export function createLinkOpener({ window, call, guard }: LinkOpenerNeeds): LinkOpener {
  let waiting: string | undefined;
  let pairing: string | undefined;
  let pagePairs = false;

  function handOverPairing(): void {
    if (pairing !== undefined) window()?.send('desktop:pair-wirrel', pairing);
    pairing = undefined;
  }

  return {
    async open(link) {
      const target = invitationTarget(link);
      if (target === null) return;
      const main = window();
      if (!main) {
        waiting = target;
        return;
      }
      await main.show();
      const fragment = new URL(target).hash;
      if (isPairingFragment(fragment)) {
        // An approval inside the running page: loading its address would end what the page is doing.
        pairing = fragment;
        if (pagePairs && !main.loading()) handOverPairing();
        return;
      }
      const question = 'Leave the call and open the invitation?';
      if (call.active && !(await guard.confirm(question, LEAVE_CALL_DETAIL, 'Leave call and open'))) return;
      await main.load(target);
    },
    start() {
      const address = waiting ?? HOME;
      waiting = undefined;
      return address;
    },
    pairingReady() {
      pagePairs = true;
      handOverPairing();
    },
  };
}
