/** The engine itself asks the person for a place and shows the progress. */
const LONGEST_SAVE_MS = 10 * 60_000;

/** Saves a file in the same way as a link on the page. */
export function saveFile(document: Document, file: Blob, name: string): void {
  const link = document.createElement('a');
  // with its own type, the engine could change the file's extension
  link.href = URL.createObjectURL(file.slice(0, file.size, 'application/octet-stream'));
  link.download = name;
  link.click();
  // the engine still reads the file while the person chooses a place
  setTimeout(() => URL.revokeObjectURL(link.href), LONGEST_SAVE_MS);
}
