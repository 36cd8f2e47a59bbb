import type { Life } from '../../../lib/flow/life.ts';

export type CallKeys = {
  toggleMic(): void;
  toggleCamera(): void;
  isMicOn(): boolean;
  /** While Space is held down. */
  talkWhileHeld(isHeld: boolean): void;
};

/** What answers to Space by itself, or takes letters. */
const INTERACTIVE = 'input, textarea, [contenteditable], button, a[href], summary, select, [role], [tabindex]';

/** Among them Space would leave the call, or turn the microphone on when it is let go. */
const CALL_BUTTONS = '#callToggle, #deviceControls button, #callDock button';

/** The keyboard of a call: Ctrl+D or ⌘D, Ctrl+E or ⌘E, and Space to talk for as long as it is held. */
export function bindCallKeys(life: Life, window: Window, call: CallKeys): void {
  const { signal } = life;
  const commands: Partial<Record<string, () => void>> = { d: call.toggleMic, e: call.toggleCamera };
  let isHeld = false;

  function press(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey, shiftKey, target, repeat } = event;
    if (event.defaultPrevented || event.isComposing) return;
    const toggle = (ctrlKey || metaKey) && !altKey && !shiftKey && commands[key.toLowerCase()];
    const isInteractive = (target as Partial<Element>).closest?.(INTERACTIVE);
    const talks = key === ' ' && !ctrlKey && !metaKey && !altKey && !isInteractive;
    if (toggle) {
      event.preventDefault();
      if (!repeat) toggle();
    } else if (talks && (isHeld || !call.isMicOn())) {
      event.preventDefault();
      if (repeat || isHeld) return;
      isHeld = true;
      call.talkWhileHeld(true);
    }
  }

  function release(): void {
    if (!isHeld) return;
    isHeld = false;
    call.talkWhileHeld(false);
  }

  window.addEventListener('keydown', press, { signal });
  // a button that was pressed with the mouse keeps the focus, but nobody sees that: Space is for talking then
  const giveUpFocus = () =>
    window.document.querySelector<HTMLElement>(`:is(${CALL_BUTTONS}):focus:not(:focus-visible)`)?.blur();
  giveUpFocus();
  window.addEventListener('click', giveUpFocus, { signal });
  // before anybody else, who might keep it: whatever else is pressed or happens, letting go ends talking
  const first = { signal, capture: true };
  window.addEventListener('keyup', ({ code, key }) => (code === 'Space' || key === ' ') && release(), first);
  window.addEventListener('blur', release, { signal });
}
