/*
 * Draws one radio button for each text size and hands a choice straight to `textSize`, which holds
 * the current size, so the component keeps no state.
 */
import { TEXT_SIZES } from '../../../lib/menu-commands.ts';
import type { TextSize } from '../../../lib/ui/kept-text-size.ts';
import type { SettingsPageProps } from './pages.ts';

/**
 * A record over `TextSize`, so a new size without a name here does not compile.
 */
const NAMES: Readonly<Record<TextSize, string>> = { standard: 'Standard', large: 'Large', huge: 'Huge' };

export const DisplayPage = ({ textSize }: SettingsPageProps) => (
  <div class="rows" role="radiogroup" aria-labelledby="textSizeTitle" data-text-size>
    <div class="rows-head">
      <h2 id="textSizeTitle">Text size</h2>
    </div>
    {TEXT_SIZES.map((size) => (
      <label key={size} class="choice">
        <input
          type="radio"
          name="textSize"
          value={size}
          checked={size === textSize.current}
          onChange={() => textSize.choose(size)}
        />
        {NAMES[size]}
      </label>
    ))}
  </div>
);
