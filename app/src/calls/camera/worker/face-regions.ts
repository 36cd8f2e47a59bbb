import type { Rect } from '../../stage/layout.ts';

type Size = Pick<Rect, 'width' | 'height'>;

/**
 * What has to be covered of faces that a detector has found: with hair, ears and neck. Null when it found none, or something that
 * cannot be: then all of the picture is covered.
 */
export function expandFaceRegions(faces: readonly Rect[], frame: Size): readonly Rect[] | null {
  const isPlace = ({ x, y, width, height }: Rect) =>
    [x, y, width, height].every(Number.isFinite) &&
    width > 0 &&
    height > 0 &&
    x < frame.width &&
    y < frame.height &&
    x + width > 0 &&
    y + height > 0;
  if (faces.length === 0 || !isPlace({ x: 0, y: 0, ...frame }) || !faces.every(isPlace)) return null;
  return faces.map((face) => {
    const [left, top] = [Math.max(0, face.x - 0.4 * face.width), Math.max(0, face.y - 0.5 * face.height)];
    const right = Math.min(frame.width, face.x + 1.4 * face.width);
    const bottom = Math.min(frame.height, face.y + 1.35 * face.height);
    return { x: left, y: top, width: right - left, height: bottom - top };
  });
}
