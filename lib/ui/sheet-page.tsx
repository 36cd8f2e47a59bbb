import type { ComponentChildren } from 'preact';
import { Icon } from './icons.tsx';

type SheetPageProps = {
  /** Of the heading, which names the sheet. */
  readonly id: string;
  readonly title: string;
  /** To the page before. */
  readonly back?: (() => void) | undefined;
  /** A question has none: one of its buttons is the way back. */
  readonly close?: () => void;
  /** Of the button that closes it. */
  readonly closeId?: string;
  readonly closeLabel?: string;
  readonly children: ComponentChildren;
  readonly buttons?: ComponentChildren;
};

/** What stands in a sheet or a side panel: title and buttons stay, and what is between them scrolls. */
export const SheetPage = ({
  id,
  title,
  back,
  close,
  closeId,
  closeLabel = 'Close',
  children,
  buttons,
}: SheetPageProps) => (
  <div class="sheet-page">
    <div class="sheet-head">
      {back && (
        <button class="icon-button" type="button" aria-label="Back" title="Back" onClick={back}>
          <Icon name="back" />
        </button>
      )}
      <h2 id={id} dir="auto">
        {title}
      </h2>
      {close && (
        <button
          id={closeId}
          class="icon-button"
          type="button"
          aria-label={closeLabel}
          title={closeLabel}
          onClick={close}
        >
          <Icon name="close" />
        </button>
      )}
    </div>
    <div class="sheet-body">{children}</div>
    {buttons && <div class="sheet-buttons">{buttons}</div>}
  </div>
);
