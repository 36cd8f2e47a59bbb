import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createLife } from '../../../lib/flow/life.ts';
import { bindCallKeys } from './call-keys.ts';

let life = createLife();
afterEach(async () => {
  await life.close();
  document.body.replaceChildren();
  life = createLife();
});

/** A microphone that does at once what it is told. */
function bind() {
  let isOn = false;
  const toggleMic = vi.fn(() => {
    isOn = !isOn;
  });
  const toggleCamera = vi.fn();
  const talkWhileHeld = vi.fn((isHeld: boolean) => {
    isOn = isHeld;
  });
  bindCallKeys(life, window, { toggleMic, toggleCamera, isMicOn: () => isOn, talkWhileHeld });
  return { toggleMic, toggleCamera, talkWhileHeld, isOn: () => isOn };
}

function key(type: 'keydown' | 'keyup', name: string, more: KeyboardEventInit = {}, target: Element = document.body) {
  const event = new KeyboardEvent(type, { key: name, bubbles: true, cancelable: true, ...more });
  target.dispatchEvent(event);
  return event;
}

test('letting go of Space ends talking, whatever else is pressed or happens', () => {
  const { isOn, toggleMic } = bind();
  const endings: readonly (() => void)[] = [
    () => key('keyup', ' '),
    () => key('keyup', ' ', { ctrlKey: true }),
    () => key('keyup', '\u00a0', { code: 'Space', altKey: true }),
    () => {
      toggleMic();
      key('keyup', ' ');
    },
    () => window.dispatchEvent(new Event('blur')),
    () => {
      const greedy = document.body.appendChild(document.createElement('input'));
      greedy.addEventListener('keyup', (event) => event.stopPropagation());
      key('keyup', ' ', {}, greedy);
    },
  ];
  for (const [number, end] of endings.entries()) {
    key('keydown', ' ');
    key('keydown', ' ', { repeat: true });
    expect([number, isOn()]).toEqual([number, true]);
    end();
    expect([number, isOn()]).toEqual([number, false]);
  }
});

test('Space belongs to the focused element that answers to it, and does nothing while the microphone is on', () => {
  const { talkWhileHeld, toggleMic } = bind();
  document.body.innerHTML = '<input><button><b>Go</b></button><p tabindex="0"></p><div role="slider"></div>';
  for (const element of document.querySelectorAll('input, b, p, div')) key('keydown', ' ', {}, element);
  key('keydown', ' ', { isComposing: true });
  toggleMic();
  expect(key('keydown', ' ').defaultPrevented).toBe(false);
  key('keyup', ' ');
  expect(talkWhileHeld).not.toHaveBeenCalled();
});

test('Space talks after a press of the mouse on a button of the call, and presses one that the keyboard led to', async () => {
  const { talkWhileHeld } = bind();
  document.body.innerHTML = '<div id="deviceControls"><button>Microphone</button></div>';
  const button = document.querySelector('button') as HTMLButtonElement;
  const pressed = vi.fn();
  button.addEventListener('click', pressed);
  await userEvent.click(button);
  await userEvent.keyboard(' ');
  expect([pressed.mock.calls.length, talkWhileHeld.mock.calls]).toEqual([1, [[true], [false]]]);
  button.focus();
  await userEvent.keyboard(' ');
  expect([pressed.mock.calls.length, talkWhileHeld.mock.calls.length]).toEqual([2, 2]);
});

test('a shortcut is exactly these keys, and ends with the call', async () => {
  const { toggleMic, toggleCamera } = bind();
  expect(key('keydown', 'D', { ctrlKey: true }).defaultPrevented).toBe(true);
  key('keydown', 'd', { metaKey: true });
  key('keydown', 'e', { ctrlKey: true });
  key('keydown', 'd', { ctrlKey: true, shiftKey: true });
  key('keydown', 'd', { ctrlKey: true, repeat: true });
  key('keydown', 'd');
  expect([toggleMic.mock.calls.length, toggleCamera.mock.calls.length]).toEqual([2, 1]);
  await life.close();
  key('keydown', 'd', { ctrlKey: true });
  expect(toggleMic).toHaveBeenCalledTimes(2);
});
