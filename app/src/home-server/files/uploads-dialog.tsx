import { messageOf } from '../../../../lib/message-of.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { oneAtATime } from '../one-at-a-time.ts';
import type { HomeFiles } from './home-files.ts';
import type { PrivateUpload } from './journal.ts';

const EMPTY = 'No private uploads are recorded for this account.';

/** Lists what the person has put on home servers, whatever has become of its room, and lets them delete it. */
export function openUploadsDialog(document: Document, files: HomeFiles): void {
  openSheet(document, {
    id: 'privateUploadsDialog',
    label: 'privateUploadsTitle',
    view: (sheet) => uploadsIn(sheet, files),
  });
}

function uploadsIn(sheet: Sheet, files: HomeFiles) {
  const deeds = oneAtATime(sheet);
  let uploads: readonly PrivateUpload[] = [];

  async function look(): Promise<string> {
    uploads = await files.uploads();
    return uploads.length > 0 ? '' : EMPTY;
  }

  async function remove(upload: PrivateUpload): Promise<string> {
    const said = await files.remove(upload).catch((error: unknown) => {
      throw new Error(`${messageOf(error)} The upload record stays. Close and reopen this review to retry.`);
    });
    await look();
    return said;
  }

  void deeds.run('', look);
  return () => (
    <SheetPage id="privateUploadsTitle" title="Private uploads kept on this browser" close={() => sheet.close()}>
      <ul>
        {uploads.map((upload) => (
          <li key={upload.id}>
            {`${upload.hash} · ${upload.size} encrypted bytes · ${upload.status} · room ${upload.room} · Yarnel ${upload.node}. `}
            <button
              class="link-button"
              type="button"
              disabled={deeds.isBusy}
              onClick={() => void deeds.run('Deleting…', () => remove(upload))}
            >
              Delete this upload
            </button>
          </li>
        ))}
      </ul>
      <p id="privateUploadsStatus" role="status">
        {deeds.status}
      </p>
    </SheetPage>
  );
}
