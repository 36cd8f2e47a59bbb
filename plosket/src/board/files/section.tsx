import { useLayoutEffect, useRef } from 'preact/hooks';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import type { BoardFiles } from '../options.ts';
import { FileRow } from './row.tsx';

type FilesSectionProps = {
  readonly files: BoardFiles;
  readonly card: CardSnapshot;
  readonly mayWrite: boolean;
};

export function FilesSection({ files, card, mayWrite }: FilesSectionProps) {
  const rows = files.rows(card);
  const note = files.note?.(card.id);
  const chooser = useRef<HTMLInputElement>(null);
  const section = useRef<HTMLElement>(null);
  useFocusAfterRemoval(section);
  async function choose(): Promise<void> {
    if (!files.mayAdd || (await files.mayAdd(card.id))) chooser.current?.click();
  }
  return (
    <section ref={section} class="card-part" aria-labelledby="card-files">
      <h3 id="card-files">Files</h3>
      {rows.length > 0 && (
        <ul class="card-files">
          {rows.map((file) => (
            <FileRow key={file.id} file={file} mayWrite={mayWrite} />
          ))}
        </ul>
      )}
      {note && (
        <p class="error" role="alert">
          {note}
        </p>
      )}
      {mayWrite && (
        <>
          <button class="with-icon add-file" type="button" onClick={() => void choose()}>
            <Icon name="attach" />
            Add file
          </button>
          <input
            ref={chooser}
            type="file"
            multiple
            hidden
            onChange={({ currentTarget }) => {
              const chosen = [...(currentTarget.files ?? [])];
              // lets the same file be chosen again
              currentTarget.value = '';
              if (chosen.length > 0) files.add(card.id, chosen);
            }}
          />
        </>
      )}
      {files.more?.(card, mayWrite)}
    </section>
  );
}

/** When the row that has the focus goes, the one in its place gets it. */
function useFocusAfterRemoval(section: { readonly current: HTMLElement | null }): void {
  const focusedRow = useRef(-1);
  const count = useRef(0);
  const rowsNow = () => [...(section.current?.querySelectorAll('.file') ?? [])];
  useLayoutEffect(() => {
    const { current: element } = section;
    const remember = ({ target }: FocusEvent) => {
      focusedRow.current = rowsNow().findIndex((row) => row.contains(target as Node));
    };
    const forget = ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget) focusedRow.current = -1;
    };
    element?.addEventListener('focusin', remember);
    element?.addEventListener('focusout', forget);
  }, [section]);
  useLayoutEffect(() => {
    const document = section.current?.ownerDocument;
    const rows = rowsNow();
    const before = count.current;
    count.current = rows.length;
    if (rows.length === before || focusedRow.current < 0 || document?.activeElement !== document?.body) return;
    const row = rows[focusedRow.current] ?? rows.at(-1);
    const next = row?.querySelector('button') ?? section.current?.querySelector<HTMLElement>('.add-file');
    next?.focus();
  });
}
