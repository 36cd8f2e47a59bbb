import { beforeEach } from 'vitest';
import { userEvent } from 'vitest/browser';
import { engine } from './engine.ts';

/**
 * Each file has a frame of its own, and several share a window. No key gets there until the frame has the focus, and the last file
 * may have left one held down.
 */
beforeEach(async () => {
  await engine.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  window.focus();
  await userEvent.keyboard('{/Control}{/Shift}{/Alt}{/Meta}');
});
