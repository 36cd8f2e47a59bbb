import type { Participant } from '../../../../lib/session/people-view.ts';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import type { CallTile, SharedScreen } from '../call-tiles.ts';

/** A shared screen as it is now, for a window that shows it alone. */
export type ShareView = {
  /** What is drawn on it goes by that. */
  readonly shareId: string;
  readonly title: string;
  readonly status: 'live' | 'reconnecting' | 'ended' | 'left';
  /** Null unless it is live. */
  readonly picture: MediaProvider | null;
  readonly owner: { readonly name: string; readonly camera: MediaProvider | null; readonly isSpeaking: boolean };
};

export type ShareSurroundings = {
  readonly callId: string | undefined;
  readonly participants: readonly Participant[];
  readonly tiles: readonly CallTile[];
  readonly screens: readonly SharedScreen[];
  readonly roomTitle: string;
};

/** The screen that a viewer looks at. Its owner may stop and share again: to the viewer it is the same screen. */
export function shareViewNow(opened: SharedScreen, surroundings: ShareSurroundings): ShareView {
  const { tiles, screens, roomTitle } = surroundings;
  const { participant, device } = opened.picture;
  const screen = screens.find(({ id }) => id === opened.id);
  const owner = tiles.find(({ id }) => id === participant);
  const camera = owner?.cameras.find((each) => each.device === device) ?? owner?.cameras[0];
  const { name, isOwn, shareId } = screen ?? opened;
  const status = statusOf(opened, screen, surroundings);
  return {
    shareId,
    status,
    title: `${isOwn ? 'Your screen' : `${setApart(name)}’s screen`} · ${setApart(roomTitle)}`,
    picture: status === 'live' && screen ? screen.picture.video.srcObject : null,
    owner: { name, camera: camera?.video.srcObject ?? null, isSpeaking: owner?.isSpeaking ?? false },
  };
}

function statusOf(
  { isOwn, picture: { participant, device } }: SharedScreen,
  screen: SharedScreen | undefined,
  { participants, callId }: ShareSurroundings,
): ShareView['status'] {
  if (isOwn) return screen ? 'live' : 'ended';
  const person = participants.find((each) => each.participant === participant);
  const isOnCall = person?.call?.id === callId && person?.call?.devices.some((each) => each.device === device);
  if (!person || !isOnCall) return 'left';
  // the room may not have heard yet that it is on
  if (screen) return 'live';
  return person.tracks.some((track) => track.device === device && track.role === 'screen') ? 'reconnecting' : 'ended';
}
