import { Icon } from '../../../../../lib/ui/icons.tsx';
import type { MenuItem } from '../../../../../lib/ui/menu.tsx';

export type ShareLineProps = {
  /** Why others see nothing at the moment. */
  readonly cover: string | null;
  readonly items: readonly MenuItem[];
  stop(): void;
};

/** While somebody shares their screen, what hides parts of it is one press away. */
export const ShareLine = ({ cover, items, stop }: ShareLineProps) => (
  <div class="share-line">
    <p id="redactionNote" role="status">
      {cover ?? 'You are sharing your screen.'}
    </p>
    {items.map(
      (item) =>
        'run' in item && (
          <button
            key={item.id}
            class={item.icon && 'with-icon'}
            type="button"
            aria-pressed={item.toggle ? item.checked === true : undefined}
            onClick={item.run}
          >
            {item.icon && <Icon name={item.icon} />}
            {item.label}
          </button>
        ),
    )}
    <button class="danger" type="button" onClick={stop}>
      Stop sharing
    </button>
  </div>
);
