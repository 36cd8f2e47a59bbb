import { concatBytes, utf8 } from '../../../../lib/crypto/bytes.ts';
import { refusal } from './refusals.ts';

/** "fLaC" and its first block, which says how the sound is coded. Tags and covers follow. */
const FLAC_HEADER_LENGTH = 4 + 4 + 34;
const LAST_BLOCK = 0x80;

/** A comment header with no program's name (four bytes of length), no comments (four of count), and its closing bit. */
const NO_VORBIS_COMMENTS = Uint8Array.of(3, ...utf8('vorbis'), 0, 0, 0, 0, 0, 0, 0, 0, 1);

/** Some codecs keep title, artist and cover in the header that players need, so they would travel with it. */
export function cleanCodecHeader(codec: string, config: AudioDecoderConfig): AudioDecoderConfig {
  const clean = codec === 'vorbis' ? cleanVorbis : codec === 'flac' ? cleanFlac : null;
  if (!clean || !config.description) return config;
  return { ...config, description: clean(bytesOf(config.description)) };
}

function cleanFlac(header: Uint8Array): Uint8Array<ArrayBuffer> {
  const clean = header.slice(0, FLAC_HEADER_LENGTH);
  const [firstBlock = LAST_BLOCK] = clean.subarray(4);
  if (clean.length < FLAC_HEADER_LENGTH || (firstBlock & ~LAST_BLOCK) !== 0) throw refusal('media');
  clean[4] = LAST_BLOCK;
  return clean;
}

/** Three packets stand behind the lengths of the first two, which are sums of bytes: all but the last are 255. */
function cleanVorbis(header: Uint8Array): Uint8Array<ArrayBuffer> {
  let at = 1;
  const readLength = () => {
    let length = 0;
    while (header[at] === 255) length += header[at++] ?? 0;
    return length + (header[at++] ?? 0);
  };
  const [identityLength, commentLength] = [readLength(), readLength()];
  const identity = header.subarray(at, at + identityLength);
  const setup = header.subarray(at + identityLength + commentLength);
  if (header[0] !== 2 || identityLength >= 255 || setup[0] !== 5) throw refusal('media');
  const lengths = Uint8Array.of(2, identityLength, NO_VORBIS_COMMENTS.length);
  return concatBytes(lengths, identity, NO_VORBIS_COMMENTS, setup);
}

const bytesOf = (source: AllowSharedBufferSource): Uint8Array =>
  ArrayBuffer.isView(source)
    ? new Uint8Array(source.buffer, source.byteOffset, source.byteLength)
    : new Uint8Array(source);
