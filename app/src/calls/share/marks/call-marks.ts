import type { ShareAnnotation, SharePoint } from '../../../../../lib/calls/signals/share-annotation.ts';
import { createListeners } from '../../../../../lib/flow/listeners.ts';
import { labelsInRoom } from '../../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../../open/open-room.ts';
import type { OwnCall } from '../../own-call.ts';
import type { OwnShare } from '../own-share.ts';
import { createMarkPace } from './mark-pace.ts';
import { createMarkPen, type MarkPen } from './mark-pen.ts';
import { createShareMarkStore, type MarkAuthor, type ShareMarkStore } from './mark-store.ts';

/** All drawings on the screens that are shared in the call of this device. */
export type CallMarks = Pick<ShareMarkStore, 'on' | 'onChange'> & {
  /** Opens a pen whose drawings all members on the call see. */
  openPen(shareId: () => string): MarkPen;
  wipe(shareId: string): void;
};

/** A room's call: the marks follow each one that this device joins there. */
export type MarkedCall = {
  readonly own: OwnCall | null;
  readonly share: Pick<OwnShare, 'tracks'>;
  onChange(listener: () => void): () => void;
};

/** A member who goes on drawing is not announced again within this time. */
const QUIET_MS = 10_000;
/** A line that waits for longer would surprise those who see it then. */
const WAITS_MS = 5000;
/** A member who shares again at once has another picture here before the room knows its name: a line this young goes along. */
const GOES_ALONG_MS = 2000;

/** A piece of a line that this person draws. */
type Piece = {
  readonly shareId: () => string;
  readonly strokeId: string;
  readonly points: readonly SharePoint[];
  readonly at: number;
  /** The screen on which the others have it. Null before its owner has named it in the room: until then, no other member knows it. */
  readonly sentOn: string | null;
};

export function followCallMarks(room: OpenRoom, call: MarkedCall): CallMarks {
  const { session, page } = room;
  const { clock } = page;
  const store = createShareMarkStore(clock);
  const pace = createMarkPace(clock);
  const announced = new Map<string, number>();
  const changes = createListeners('shared screen');
  /** What this person is drawing: its last piece has not gone out. */
  let line: { readonly shareId: string; readonly points: readonly SharePoint[] } | null = null;
  /** Pieces whose screen may get a name, or another one. */
  let recent: readonly Piece[] = [];
  let followed: { readonly own: OwnCall; readonly stop: () => void } | null = null;

  const author = (participant: string): MarkAuthor => ({
    key: participant,
    label: labelsInRoom(session)(participant),
  });

  function receive(annotation: ShareAnnotation, participant: string): void {
    store.remember(annotation, author(participant));
    const isOnOwn = call.share.tracks.some(({ track }) => track.id === annotation.shareId);
    if (isOnOwn && annotation.op === 'stroke') announce(participant);
  }

  /** The person looks at what they share, not at the call. */
  function announce(participant: string): void {
    const now = clock.steadyMs();
    if (now < (announced.get(participant) ?? Number.NEGATIVE_INFINITY) + QUIET_MS) return;
    announced.set(participant, now);
    // no notice of the system: the engine hides what it says while a screen is shared
    page.showStatus({ kind: 'done', text: `${author(participant).label} is drawing on your screen` });
  }

  function follow(): void {
    const { own } = call;
    if (followed?.own === own) return;
    followed?.stop();
    store.clear();
    recent = [];
    followed = own && { own, stop: own.mesh.onAnnotation(receive) };
  }

  function publish(annotation: ShareAnnotation): void {
    store.remember(annotation, author(session.participant));
    if (followed) pace.sent(followed.own.mesh.publishAnnotation(annotation));
  }

  const isNamed = (shareId: string): boolean =>
    call.share.tracks.some(({ track }) => track.id === shareId) ||
    session.participants().some(({ tracks }) => tracks.some(({ trackId }) => trackId === shareId));

  const isRecent = ({ at, sentOn }: Piece) => clock.steadyMs() < at + (sentOn === null ? WAITS_MS : GOES_ALONG_MS);

  function draw(piece: Piece): void {
    const { strokeId, points, sentOn } = piece;
    const shareId = piece.shareId();
    const stroke = { op: 'stroke', shareId, strokeId, points } as const;
    const isNews = shareId !== sentOn && isNamed(shareId);
    if (isNews) publish(stroke);
    else if (sentOn === null) store.remember(stroke, author(session.participant));
    recent = [...recent.filter(isRecent), isNews ? { ...piece, sentOn: shareId } : piece];
  }

  function drawAgain(): void {
    const pieces = recent.filter(isRecent);
    recent = [];
    pieces.forEach(draw);
  }

  store.onChange(changes.tell);
  room.onClose(call.onChange(follow));
  room.onClose(session.onChange(drawAgain));
  room.onClose(store.clear);
  follow();
  return {
    on(shareId) {
      const marks = store.on(shareId);
      if (line?.shareId !== shareId || line.points.length < 2) return marks;
      return [...marks, { strokeId: '', points: line.points, author: author(session.participant), alpha: 1 }];
    },
    onChange: changes.add,
    openPen: (shareId) =>
      createMarkPen({
        clock,
        pieceMs: pace.pieceMs,
        send: (points) => draw({ shareId, strokeId: crypto.randomUUID(), points, at: clock.steadyMs(), sentOn: null }),
        drawn(points) {
          line = { shareId: shareId(), points };
          changes.tell();
        },
      }),
    wipe(shareId) {
      recent = [];
      publish({ op: 'clear', shareId, strokeId: '' });
    },
  };
}
