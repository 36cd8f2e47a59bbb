import type { ComponentChildren } from 'preact';
import { Icon } from './icons.tsx';

type SheetPageProps = {
  /** The id of the heading, which names the sheet. */
  readonly id: string;
  readonly title: string;
  /** The heading can have the focus, so that a screen reader begins with it. */
  readonly isFocusable?: boolean;
  /** Leads to the previous page. */
  readonly back?: (() => void) | undefined;
  /** Absent for a question, where one of the buttons closes it. */
  readonly close?: () => void;
  /** The id of the closing button. */
  readonly closeId?: string;
  readonly closeLabel?: string;
  readonly children: ComponentChildren;
  readonly buttons?: ComponentChildren;
};

/** The contents of a sheet or a side panel. Its title and buttons stay in place while the middle scrolls. */
export const SheetPage = ({
  id,
  title,
  isFocusable = false,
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
      <h2 id={id} dir="auto" tabIndex={isFocusable ? -1 : undefined}>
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
