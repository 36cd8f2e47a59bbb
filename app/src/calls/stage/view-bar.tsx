import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuItem } from '../../../../lib/ui/menu.tsx';
import type { CallView, Corner, LayoutMode } from './layout.ts';
import type { HideSetting } from './view-settings.ts';

export type ViewBar = {
  readonly view: CallView;
  readonly mode: LayoutMode;
  readonly hasShares: boolean;
  readonly selfCorner: Corner;
};

export type ViewBarActions = {
  choose(view: CallView): void;
  hides(what: HideSetting): boolean;
  hide(what: HideSetting, isHidden: boolean): void;
  moveSelf(): void;
};

const VIEWS: readonly (readonly [CallView, string])[] = [
  ['gallery', 'Gallery'],
  ['speaker', 'Speaker'],
  ['share', 'Screen'],
];

const HIDE_SETTINGS: readonly (readonly [HideSetting, string])[] = [
  ['hideSelf', 'Hide my own picture'],
  ['hideNoVideo', 'Hide people without video'],
];

/** How the call is shown. */
export function ViewChoice({ view, mode, hasShares, selfCorner, ...actions }: ViewBar & ViewBarActions) {
  const { choose, hides, hide, moveSelf } = actions;
  const corner = selfCorner.replace('-', ' ');
  const options = () => [
    HIDE_SETTINGS.map(([what, label]): MenuItem => {
      const checked = hides(what);
      return { label, checked, toggle: true, run: () => hide(what, !checked) };
    }),
    mode === 'solo' ? [{ id: 'moveSelfView', label: 'Move my picture', detail: `Now ${corner}`, run: moveSelf }] : [],
  ];
  const shown = mode === 'solo' ? view : mode;
  return (
    <>
      <fieldset class="segments" aria-label="Call layout">
        {VIEWS.map(([each, label]) => (
          <button
            key={each}
            type="button"
            aria-pressed={each === shown}
            disabled={each === 'share' && !hasShares}
            onClick={() => choose(each)}
          >
            {label}
          </button>
        ))}
      </fieldset>
      <MenuButton id="callViewOptions" label="View options" class="icon-button" sections={options}>
        <Icon name="sliders" />
      </MenuButton>
    </>
  );
}
