import { render } from 'preact';
import type { Life } from '../../../../../lib/flow/life.ts';
import { openSheet } from '../../../../../lib/ui/sheet.ts';
import { openOwnWindow } from '../../../shell/own-window.ts';
import { createViewer, type ViewerNeeds } from './viewer.tsx';
import { VIEWER_NAME } from './viewer-screen.tsx';

export type OpenViewerNeeds = ViewerNeeds & {
  /** The room, and for how long it is on screen. What has popped out stays when another one comes there. */
  readonly room: Pick<Life, 'signal'>;
  readonly shown: Pick<Life, 'signal'>;
  /** This device has left the call. */
  isOver(): boolean;
  /** The share, its owner or who speaks has changed. */
  onChange(listener: () => void): () => void;
};

const POPUP = 'popup,width=1100,height=760,resizable=yes,scrollbars=no';

/** Shows a shared screen as large as the window, and from there in a window of its own. */
export function openShareViewer(page: Window, needs: OpenViewerNeeds): void {
  openSheet(page.document, {
    id: 'shareViewer',
    label: VIEWER_NAME,
    life: needs.shown,
    focus: '.share-viewport',
    closedBy: 'closerequest',
    view(sheet) {
      const { signal, onClose, redraw, close } = sheet;
      onClose(needs.onChange(() => (needs.isOver() ? close() : redraw())));
      function popOut(): boolean {
        if (!openPopup(page, needs)) return false;
        close();
        return true;
      }
      return createViewer({ window: page, signal, onClose, redraw, close: () => close(), popOut }, needs);
    },
  });
}

function openPopup(page: Window, needs: OpenViewerNeeds): boolean {
  const own = openOwnWindow(page, { title: 'Quendle screen share', features: POPUP });
  if (!own) return false;
  const { window, body, signal, onClose } = own;
  const close = () => void own.close();
  const redraw = () => {
    render(draw(), body);
    window.document.title = `${needs.view().title} — Quendle`;
  };
  const draw = createViewer({ window, signal, onClose, redraw, close, popOut: null }, needs);
  body.className = 'sharePopup';
  // in full screen it only leads back
  window.addEventListener('keydown', ({ key }) => key === 'Escape' && !window.document.fullscreenElement && close());
  needs.room.signal.addEventListener('abort', close, { signal });
  onClose(needs.onChange(() => (needs.isOver() ? close() : redraw())));
  onClose(() => render(null, body));
  redraw();
  return true;
}
