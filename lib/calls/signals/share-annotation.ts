import { isRecord } from '../../check.ts';

/** Fractions of the picture's width and height, from 0 to 1. */
export type SharePoint = { readonly x: number; readonly y: number };

/** A drawing on a shared screen: a line, or the removal of all lines. */
export type ShareAnnotation =
  | {
      readonly op: 'stroke';
      /** The screen's track, by its id in the room. */
      readonly shareId: string;
      readonly strokeId: string;
      readonly points: readonly SharePoint[];
    }
  | { readonly op: 'clear'; readonly shareId: string; readonly strokeId: '' };

const LONGEST_ID = 128;
export const MOST_POINTS = 128;

const isId = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= LONGEST_ID;
const isPart = (value: unknown) => typeof value === 'number' && value >= 0 && value <= 1;
const isPoint = (value: unknown): value is SharePoint => isRecord(value) && isPart(value.x) && isPart(value.y);

export function readShareAnnotation(value: unknown): ShareAnnotation | null {
  if (!isRecord(value) || !isId(value.shareId)) return null;
  const { op, shareId, strokeId, points } = value;
  if (op === 'clear') return strokeId === '' && points === undefined ? { op, shareId, strokeId } : null;
  if (op !== 'stroke' || !isId(strokeId) || !Array.isArray(points)) return null;
  if (points.length < 2 || points.length > MOST_POINTS || !points.every(isPoint)) return null;
  return { op, shareId, strokeId, points: points.map(({ x, y }) => ({ x, y })) };
}
