import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { keptChoice } from '../../../../lib/ui/kept-choice.ts';
import { CORNERS } from './layout.ts';

const NO_OR_YES = ['false', 'true'] as const;

/** How the person looks at calls on this device. */
export const viewSettings = (store: KeyValueStore) => ({
  view: keptChoice(store, 'quendle.call-view', ['gallery', 'speaker']),
  selfCorner: keptChoice(store, 'quendle.call-self-corner', CORNERS),
  hideSelf: keptChoice(store, 'quendle.call-hide-self', NO_OR_YES),
  hideNoVideo: keptChoice(store, 'quendle.call-hide-no-video', NO_OR_YES),
});

export type ViewSettings = ReturnType<typeof viewSettings>;
export type HideSetting = 'hideSelf' | 'hideNoVideo';
