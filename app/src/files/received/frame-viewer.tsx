import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import type { AttachmentViewer, OpenedAttachment } from './viewer.ts';
import { ViewerFrame } from './viewer-frame.tsx';

const SHOWN: readonly string[] = ['image', 'audio', 'video'];

/** For browsers: a sheet with a frame that has neither the page's origin nor any network. It is handed the file itself. */
export function createFrameViewer(document: Document, address: string): AttachmentViewer {
  let shown: { readonly file: OpenedAttachment; readonly sheet: Sheet } | null = null;

  return {
    canShow: ({ decision }) => SHOWN.includes(decision.preview),
    async open(file) {
      shown?.sheet.close();
      const { name, preview } = file.decision;
      const hand = (frame: Window) => frame.postMessage({ name, kind: preview, file: file.source }, '*');
      const sheet = openSheet(document, {
        id: 'attachmentViewer',
        label: 'attachmentTitle',
        view: ({ close }) => <ViewerFrame name={name} address={address} hand={hand} close={close} />,
      });
      shown = { file, sheet };
      // which lets go of the file as well
      sheet.onClose(() => {
        shown = null;
      });
    },
    close(file) {
      if (shown?.file === file) shown.sheet.close();
    },
  };
}
