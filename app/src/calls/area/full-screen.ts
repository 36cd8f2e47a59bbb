import type { Life } from '../../../../lib/flow/life.ts';

/** An element alone on the screen, without the window around it. */
export type FullScreen = {
  readonly isOn: boolean;
  toggle(): void;
  leave(): void;
};

/** Null where nothing can fill the screen. */
export function createFullScreen(
  life: Pick<Life, 'signal' | 'onClose'>,
  element: HTMLElement,
  onChange: () => void,
  refused = () => {},
): FullScreen | null {
  const { ownerDocument: document } = element;
  if (!document.fullscreenEnabled) return null;
  const isOn = () => document.fullscreenElement === element;
  // the system may refuse, and then everything stays as it is
  const leave = () => void (isOn() && document.exitFullscreen().catch(() => {}));
  document.addEventListener('fullscreenchange', onChange, { signal: life.signal });
  life.onClose(leave);
  return {
    get isOn() {
      return isOn();
    },
    toggle: () => (isOn() ? leave() : void element.requestFullscreen().catch(refused)),
    leave,
  };
}
