import { ICON_PATHS, type IconName } from './icon-drawings.ts';

/** A line drawing. The control around it says what it means. */
export const Icon = ({ name }: { readonly name: IconName }) => (
  <svg class="i" viewBox="0 0 24 24" aria-hidden="true">
    <path d={ICON_PATHS[name]} />
  </svg>
);
