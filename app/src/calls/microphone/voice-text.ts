/*
 * Words the state of a voice for the person. A failure is told whatever the preset is; otherwise
 * the preset decides between the person's own voice and a mask.
 */
import type { Voice } from './voice.ts';

/** What others hear of the person, and what it costs. */
export function voiceText({ preset, state }: Pick<Voice, 'preset' | 'state'>): string {
  const isOwn = preset === 'off';
  switch (state.at) {
    case 'failed':
      return `Microphone muted because voice masking failed: ${state.reason}. Press Microphone to try again, or choose Off and unmute to use your own voice.`;
    case 'off':
      return isOwn
        ? 'Your own voice when the microphone is on.'
        : 'Mask selected. Turn the microphone on to hear a preview.';
    case 'on':
      // Both delays are rounded to whole milliseconds: 16.4 reads as 16ms.
      return isOwn
        ? 'Your own voice, with nothing added to it.'
        : `Adds ${Math.round(state.addedMs)}ms of delay on top of the ${Math.round(state.baseMs)}ms this browser already costs.`;
  }
}
