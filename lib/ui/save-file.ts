/** The person hears of it from the engine: it asks for a place and shows how far it is. */
const LONGEST_SAVE_MS = 10 * 60_000;

/** Saves a file as a link of the page would. */
export function saveFile(document: Document, file: Blob, name: string): void {
  const link = document.createElement('a');
  // under its own type, the engine could give it another extension
  link.href = URL.createObjectURL(file.slice(0, file.size, 'application/octet-stream'));
  link.download = name;
  link.click();
  // the engine reads while the person still chooses where
  setTimeout(() => URL.revokeObjectURL(link.href), LONGEST_SAVE_MS);
}
