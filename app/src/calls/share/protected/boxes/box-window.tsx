import { render } from 'preact';
import type { QuendleDesktop } from '../../../../../../lib/desktop-bridge.ts';
import { type OwnWindow, openOwnWindow } from '../../../../shell/own-window.ts';
import type { Moves } from '../windows/grip.tsx';
import { ScreenFrame } from '../windows/screen-frame.tsx';

export type BoxWindow = Pick<OwnWindow, 'onClose' | 'close'> & {
  /** Whether others see what lies below. */
  draw(isOn: boolean): void;
};

type Act = QuendleDesktop['redactionAction'];

const WORDS = {
  on: {
    text: '⠿ Hidden from share',
    name: 'Hidden from share. Arrow keys move this box',
    toggle: 'Show',
    toggleTitle: 'Let people see this part of the screen',
  },
  off: {
    text: '⠿ Shown',
    name: 'Shown in share. Arrow keys move this box',
    toggle: 'Hide',
    toggleTitle: 'Black out this part of the screen again',
  },
};

/** Opens a box on the person's screen. The desktop knows where it is, and moves it after the real pointer. */
export function openBoxWindow(page: Window, id: string, act: Act): BoxWindow {
  const own = openOwnWindow(page, {
    title: 'Hidden from share',
    features: 'popup,width=360,height=220',
    address: `about:blank#quendle-redaction-box-${id}`,
  });
  if (!own) throw new Error('The redaction box could not be opened.');
  const moves: Moves = {
    grab: (corner, { screenX: x, screenY: y }) =>
      corner ? act(id, 'resize-start', corner) : act(id, 'move-start', { x, y }),
    drag: () => act(id, 'drag'),
    release: ({ screenX: x, screenY: y }) => act(id, 'drag-end', { x, y }),
    nudge: (corner, dx, dy) => act(id, 'nudge', { dx, dy, ...(corner && { corner }) }),
  };
  own.body.className = 'screen-tool';
  function draw(isOn: boolean): void {
    const { text, name, toggle, toggleTitle } = WORDS[isOn ? 'on' : 'off'];
    const buttons = (
      <>
        <button type="button" aria-pressed={isOn} title={toggleTitle} onClick={() => act(id, 'toggle')}>
          {toggle}
        </button>
        <button type="button" aria-label="Remove this box" title="Remove this box" onClick={() => act(id, 'close')}>
          ✕
        </button>
      </>
    );
    render(
      <ScreenFrame
        class="redaction-box"
        isOn={isOn}
        moves={moves}
        buttons={buttons}
        resizes="Resize box"
        label={{ text, name, title: 'Drag to move; arrow keys also move' }}
      />,
      own?.body as HTMLElement,
    );
  }
  draw(true);
  return { onClose: own.onClose, close: own.close, draw };
}
