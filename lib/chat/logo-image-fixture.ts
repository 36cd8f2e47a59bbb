import { fromBase64 } from './base64.ts';
import { makeLogoRecord } from './logo-image.ts';

const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNgAAAAAgABSK+kcQAAAABJRU5ErkJggg==';

/** A picture with one grey dot, for tests. */
export const GREY_DOT = makeLogoRecord(fromBase64(DOT) as Uint8Array, 'image/png');
