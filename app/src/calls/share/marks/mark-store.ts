import type { ShareAnnotation, SharePoint } from '../../../../../lib/calls/signals/share-annotation.ts';
import { type Clock, every } from '../../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../../lib/flow/listeners.ts';
import { RecentMap } from '../../../../../lib/recent-map.ts';

/** A participant, and how they are called. */
export type MarkAuthor = { readonly key: string; readonly label: string };

export type ShownMark = {
  readonly strokeId: string;
  readonly points: readonly SharePoint[];
  readonly author: MarkAuthor;
  /** From 1 down to 0: marks fade before they go. */
  readonly alpha: number;
};

/** What is drawn on the shared screens of a call. Nothing of it is kept for longer than one looks at it. */
export type ShareMarkStore = {
  remember(annotation: ShareAnnotation, author: MarkAuthor): void;
  /** Those to be seen now, the oldest first. */
  on(shareId: string): readonly ShownMark[];
  /** Also told again and again while something fades. */
  onChange(listener: () => void): () => void;
  clear(): void;
};

const LIFE_MS = 3000;
const FADES_AFTER_MS = 2000;
const FADE_STEP_MS = 50;
const MOST_MARKS = 100;
const MOST_SHARES = 16;

type Kept = Pick<ShownMark, 'strokeId' | 'points' | 'author'> & { readonly at: number };

export function createShareMarkStore(clock: Clock): ShareMarkStore {
  const shares = new RecentMap<string, readonly Kept[]>(MOST_SHARES);
  const changes = createListeners('shared screen');
  let stopFading: (() => void) | null = null;

  const ageOf = ({ at }: Kept) => clock.steadyMs() - at;
  const isAlive = (mark: Kept) => ageOf(mark) < LIFE_MS;

  function fade(): void {
    for (const [shareId, marks] of shares) if (!marks.some(isAlive)) shares.delete(shareId);
    if (shares.size === 0) stop();
    changes.tell();
  }

  function stop(): void {
    stopFading?.();
    stopFading = null;
  }

  return {
    remember(annotation, author) {
      const { op, shareId, strokeId } = annotation;
      const marks = shares.get(shareId) ?? [];
      if (op === 'clear') shares.delete(shareId);
      else if (marks.some((mark) => mark.strokeId === strokeId)) return;
      else {
        const mark = { strokeId, points: annotation.points, author, at: clock.steadyMs() };
        shares.set(shareId, [...marks, mark].slice(-MOST_MARKS));
        stopFading ??= every(clock, FADE_STEP_MS, fade);
      }
      changes.tell();
    },
    on(shareId) {
      const marks = (shares.get(shareId) ?? []).filter(isAlive);
      return marks.map((mark) => {
        const { strokeId, points, author } = mark;
        return { strokeId, points, author, alpha: Math.min(1, (LIFE_MS - ageOf(mark)) / (LIFE_MS - FADES_AFTER_MS)) };
      });
    },
    onChange: changes.add,
    clear() {
      shares.clear();
      stop();
      changes.tell();
    },
  };
}
