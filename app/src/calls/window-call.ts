import type { QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';

/** Whether this window is on a call, in whichever room. It is on one at a time. */
export type WindowCall = {
  readonly isOn: boolean;
  /** `leave` ends it, also when the window enters another one. Gives what says that it has ended. */
  enter(leave: () => void): () => void;
  leave(): void;
  onChange(listener: () => void): () => void;
};

/** The computer stays awake meanwhile, and the program asks before it closes. */
export function createWindowCall(desktop: Pick<QuendleDesktop, 'setCallActive'> | undefined): WindowCall {
  const changes = createListeners();
  let leaveCurrent: (() => void) | null = null;

  function change(next: (() => void) | null): void {
    leaveCurrent = next;
    desktop?.setCallActive(next !== null);
    changes.tell();
  }

  return {
    get isOn() {
      return leaveCurrent !== null;
    },
    enter(leave) {
      // a room that is left and joined again gives the same function
      const own = () => leave();
      const leaveBefore = leaveCurrent;
      leaveCurrent = own;
      // nobody may go on hearing there what is said here
      leaveBefore?.();
      change(own);
      return () => {
        if (leaveCurrent === own) change(null);
      };
    },
    leave: () => leaveCurrent?.(),
    onChange: changes.add,
  };
}
