type DropZone = {
  /** Whether files that are dropped there are wanted. */
  takes(target: Element | null): boolean;
  /** Files are over the window, and would be taken; or not any more. */
  mark(isOver: boolean): void;
  add(files: readonly File[]): void;
};

const bringsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false;

/** Answers for all files that are dropped in the window: the engine would open them in place of the program. */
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
