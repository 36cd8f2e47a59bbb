import { createLife, type Life } from '../../../../../lib/flow/life.ts';
import type { OpenRoom } from '../../../open/open-room.ts';
import type { RoomCall } from '../../room-call.ts';
import type { CallMarks } from '../marks/call-marks.ts';

/** While the person shares a whole screen or window, what others draw is seen there, too. */
export function showOwnMarks(room: OpenRoom, call: RoomCall, marks: CallMarks): void {
  const desktop = room.page.window.quendleDesktop;
  if (!desktop || !call.protection) return;
  let shown: { readonly shareId: string; readonly life: Life } | null = null;

  async function show(life: Life, shareId: string, kind: 'window' | 'screen'): Promise<void> {
    const { showMarksOnScreen, showMarksByCompositor } = await import('./marks-on-screen.tsx');
    if (!life.current() || !desktop) return;
    const needs = { page: room.page.window, desktop, marks, shareId, stop: call.share.stop };
    if (desktop.supportsCompositorMarks) await showMarksByCompositor(life, kind, needs);
    else showMarksOnScreen(life, needs);
  }

  function follow(): void {
    const kind = call.protection?.tools?.filmed ?? null;
    const shareId = kind && call.share.tracks[0]?.track.id;
    if (shown?.shareId === shareId) return;
    void shown?.life.close();
    shown = null;
    if (!kind || !shareId) return;
    shown = { shareId, life: createLife() };
    show(shown.life, shareId, kind).catch((error) => console.warn('No marks are shown on the screen itself:', error));
  }

  room.onClose(call.onChange(follow));
  room.onClose(() => shown?.life.close());
  follow();
}
