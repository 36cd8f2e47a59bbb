import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';

/** A page that people can also open by its address. It lies among the program's own files. */
const PAGE = `${import.meta.env.BASE_URL}docs/own-relay.html`;

const UNREADABLE = 'This page could not be read. Close it and try again.';

/** Explains how a person runs a relay of their own. */
export function openOwnRelayGuide({ document, fetch }: Window): void {
  openSheet(document, {
    id: 'ownRelayGuide',
    label: 'ownRelayGuideTitle',
    focus: '.guide',
    view({ close, redraw, signal }) {
      let text: readonly Node[] = [];

      async function read(): Promise<void> {
        const reply = await fetch(PAGE, { signal }).catch(() => null);
        const page = reply?.ok ? new DOMParser().parseFromString(await reply.text(), 'text/html') : null;
        // the sheet has a title of its own
        page?.querySelector('h1')?.remove();
        text = [...(page?.querySelector('main')?.childNodes ?? [document.createTextNode(UNREADABLE)])];
        redraw();
      }

      read().catch((error) => console.warn('How to run a relay could not be read:', error));
      return () => (
        <SheetPage id="ownRelayGuideTitle" title="How to run your own relay" close={() => close()}>
          <section
            class="guide"
            aria-labelledby="ownRelayGuideTitle"
            // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
            tabIndex={0}
            ref={(shown) => shown?.replaceChildren(...text)}
          />
        </SheetPage>
      );
    },
  });
}
