import { utf8 } from '../../../lib/crypto/bytes.ts';
import { TOO_LONG } from '../../../lib/quiet/texts.ts';
import type { TextLimit } from '../conversation/send/message-text.ts';

/** What a quiet room does for its people, and what not. */
export const QUIET_ROOM =
  'Quiet room. Messages ride the gift-wrap stream as dead drops, one every 5 minutes at most, and a relay cannot tell whether anything was said, by whom, or when. Relays hand back 2 days of it; older messages stay on the devices that read them. Being here still shows while you are here, and calls are not quiet. Dropped-file details travel inside chat without a bare file announcement.';

/** A wrap has room for so many bytes. An answer takes some of it, and is measured when it is sent. */
export const QUIET_TEXT: TextLimit = {
  most: 1600,
  lengthOf: (text) => utf8(JSON.stringify(text)).length - 2,
  refusal: TOO_LONG,
};
