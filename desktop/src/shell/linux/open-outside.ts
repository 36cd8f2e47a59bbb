import { startDetached } from '../start-detached.ts';

/** `xdg-open` reports within this time that nothing opens an address. Some browsers keep it running for longer. */
const FAILS_WITHIN = 1500;

/** Opens an address with the person's own program for it. Which addresses may be opened is for the caller to judge. */
export async function openOutside(url: string, start = startDetached): Promise<boolean> {
  if (!URL.canParse(url)) return false;
  // a parsed address begins with its scheme, so it can't pass for an option
  return start('xdg-open', [new URL(url).href], FAILS_WITHIN);
}
