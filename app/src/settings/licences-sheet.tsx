import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';

/** Written by the build. */
const FILE = `${import.meta.env.BASE_URL}licences.txt`;

const UNREADABLE = 'The licences could not be read. Close this and try again.';

/** Under which terms people may use the program, and all that it contains. */
export function openLicences({ document, fetch }: Window): void {
  openSheet(document, {
    id: 'licences',
    label: 'licencesTitle',
    focus: 'pre',
    view({ close, redraw, signal }) {
      let text = '';

      async function read(): Promise<void> {
        const reply = await fetch(FILE, { signal }).catch(() => null);
        text = reply?.ok ? await reply.text() : UNREADABLE;
        redraw();
      }

      read().catch((error) => console.warn('The licences could not be read:', error));
      return () => (
        <SheetPage id="licencesTitle" title="Licences" close={() => close()}>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
          <pre tabIndex={0}>{text}</pre>
        </SheetPage>
      );
    },
  });
}
