import { render } from 'preact';
import type { AttachmentViewer, OpenedAttachment } from './viewer.ts';
import { ViewerFrame } from './viewer-frame.tsx';

const SHOWN: readonly string[] = ['image', 'audio', 'video'];

/** For browsers: a dialog with a frame that has neither the page's origin nor any network. It is handed the file itself. */
export function createFrameViewer(dialog: HTMLDialogElement, address: string): AttachmentViewer {
  let shown: OpenedAttachment | null = null;

  dialog.addEventListener('close', () => {
    shown = null;
    render(null, dialog);
  });

  return {
    canShow: ({ decision }) => SHOWN.includes(decision.preview),
    async open(file) {
      shown = file;
      const { name, preview } = file.decision;
      const hand = (frame: Window) => frame.postMessage({ name, kind: preview, file: file.source }, '*');
      render(ViewerFrame({ name, address, hand }), dialog);
      if (!dialog.open) dialog.showModal();
    },
    close(file) {
      if (shown === file) dialog.close();
    },
  };
}
