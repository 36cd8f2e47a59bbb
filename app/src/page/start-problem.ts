import { showInPlace } from '../../../lib/ui/in-place.ts';

export const showStartProblem = (window: Window): void =>
  showInPlace(window, {
    title: 'Quendle could not start',
    words: 'Something in this window failed. Your rooms and messages are kept as they were.',
    again: () => window.location.reload(),
  });
