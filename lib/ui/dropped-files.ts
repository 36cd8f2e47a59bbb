type DropZone = {
  /** Whether files can be dropped on this element. */
  takes(target: Element | null): boolean;
  /** Called with true while files are held over the window and could be dropped, and with false afterwards. */
  mark(isOver: boolean): void;
  add(files: readonly File[]): void;
};

const bringsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false;

/** Handles all files that are dropped in the window, because the engine would open them in place of the program. */
export function listenForDrops(document: Document, { takes, mark, add }: DropZone, signal?: AbortSignal): void {
  const options = signal ? { signal } : {};
  const isWanted = ({ target }: DragEvent) => takes(target as Element | null);

  document.addEventListener(
    'dragover',
    (event) => {
      if (!bringsFiles(event)) return;
      event.preventDefault();
      const isTaken = isWanted(event);
      if (event.dataTransfer) event.dataTransfer.dropEffect = isTaken ? 'copy' : 'none';
      mark(isTaken);
    },
    options,
  );
  document.addEventListener('dragleave', ({ relatedTarget }) => relatedTarget || mark(false), options);
  document.addEventListener(
    'drop',
    (event) => {
      mark(false);
      if (!bringsFiles(event)) return;
      event.preventDefault();
      if (isWanted(event)) add([...(event.dataTransfer?.files ?? [])]);
    },
    options,
  );
}
