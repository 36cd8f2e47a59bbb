const MOST_BYTES = 1_048_576;
const LONGEST_LIFE_MS = 7 * 86_400_000;
const TYPES = /^image\/(?:avif|bmp|gif|jpeg|png|webp|x-icon|vnd\.microsoft\.icon)$/i;

/** Until when a picture may be shown again without asking its server, in milliseconds since 1970. */
export function pictureExpiry(headers: Headers, nowMs: number): number {
  const control = headers.get('Cache-Control') ?? '';
  if (/(?:^|,)\s*no-(?:cache|store)\b/i.test(control) || headers.get('Vary')?.trim() === '*') return 0;
  const latest = nowMs + LONGEST_LIFE_MS;
  const [, seconds] = /(?:^|,)\s*max-age\s*=\s*"?(\d+)/i.exec(control) ?? [];
  if (seconds) {
    const age = Math.max(0, Number(headers.get('Age')) || 0);
    return Math.min(latest, nowMs + (Number(seconds) - age) * 1000);
  }
  return Math.min(latest, Date.parse(headers.get('Expires') ?? '') || latest);
}

/** Null for what is too large, or no picture. */
export async function readPicture(response: Response): Promise<Blob | null> {
  const [type = ''] = (response.headers.get('Content-Type') ?? '').split(';');
  const isWanted =
    response.ok && TYPES.test(type.trim()) && Number(response.headers.get('Content-Length')) <= MOST_BYTES;
  if (!response.body || !isWanted) {
    await response.body?.cancel();
    return null;
  }
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let length = 0;
  // leaving the loop cancels the rest
  for await (const part of response.body) {
    length += part.length;
    if (length > MOST_BYTES) return null;
    parts.push(part);
  }
  return length > 0 ? new Blob(parts, { type: type.trim() }) : null;
}
