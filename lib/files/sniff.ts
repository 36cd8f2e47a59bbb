/** What a file is by its first bytes, whatever its name and its sender say. */
export type FileKind =
  | 'png'
  | 'jpeg'
  | 'gif'
  | 'webp'
  | 'wav'
  | 'avif'
  | 'heic'
  | 'mp4'
  | 'bmp'
  | 'ico'
  | 'webm'
  | 'ogg'
  | 'flac'
  | 'mp3'
  | 'zip'
  | 'ole'
  | 'exe-windows'
  | 'exe-elf'
  | 'exe-mac'
  | 'script'
  | 'shortcut-windows'
  | 'pdf'
  | 'svg'
  | 'text'
  | 'unknown';

export type KindFamily =
  'image' | 'svg' | 'pdf' | 'media' | 'archive' | 'ole' | 'program' | 'shortcut' | 'text' | 'unknown';

/** As much of a file tells its kind. */
export const SNIFFED_BYTES = 1024;

/** What stands at which offset, byte for byte. The first row that fits holds. */
const SIGNATURES: readonly (readonly [FileKind, Readonly<Record<number, string>>])[] = [
  ['png', { 0: '\x89PNG\r\n\x1a\n' }],
  ['jpeg', { 0: '\xff\xd8\xff' }],
  ['gif', { 0: 'GIF87a' }],
  ['gif', { 0: 'GIF89a' }],
  ['webp', { 0: 'RIFF', 8: 'WEBP' }],
  ['wav', { 0: 'RIFF', 8: 'WAVE' }],
  ['avif', { 4: 'ftypavif' }],
  ['avif', { 4: 'ftypavis' }],
  ['heic', { 4: 'ftypheic' }],
  ['heic', { 4: 'ftypheix' }],
  ['heic', { 4: 'ftypmif1' }],
  ['mp4', { 4: 'ftyp' }],
  ['bmp', { 0: 'BM' }],
  ['ico', { 0: '\0\0\x01\0' }],
  ['webm', { 0: '\x1a\x45\xdf\xa3' }],
  ['ogg', { 0: 'OggS' }],
  ['flac', { 0: 'fLaC' }],
  ['mp3', { 0: 'ID3' }],
  ['zip', { 0: 'PK\x03\x04' }],
  ['zip', { 0: 'PK\x05\x06' }],
  ['zip', { 0: 'PK\x07\x08' }],
  ['ole', { 0: '\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1' }],
  ['exe-windows', { 0: 'MZ' }],
  ['exe-elf', { 0: '\x7fELF' }],
  ['exe-mac', { 0: '\xfe\xed\xfa\xce' }],
  ['exe-mac', { 0: '\xfe\xed\xfa\xcf' }],
  ['exe-mac', { 0: '\xce\xfa\xed\xfe' }],
  ['exe-mac', { 0: '\xcf\xfa\xed\xfe' }],
  ['exe-mac', { 0: '\xca\xfe\xba\xbe' }],
  ['script', { 0: '#!' }],
  ['shortcut-windows', { 0: 'L\0\0\0\x01\x14\x02\0' }],
];

const FAMILIES: Readonly<Record<FileKind, KindFamily>> = {
  png: 'image',
  jpeg: 'image',
  gif: 'image',
  webp: 'image',
  avif: 'image',
  heic: 'image',
  bmp: 'image',
  ico: 'image',
  svg: 'svg',
  pdf: 'pdf',
  mp4: 'media',
  webm: 'media',
  ogg: 'media',
  mp3: 'media',
  wav: 'media',
  flac: 'media',
  zip: 'archive',
  ole: 'ole',
  'exe-windows': 'program',
  'exe-elf': 'program',
  'exe-mac': 'program',
  script: 'program',
  'shortcut-windows': 'shortcut',
  text: 'text',
  unknown: 'unknown',
};

export const fileKindFamily = (kind: FileKind): KindFamily => FAMILIES[kind];

/** `bytes` is a file or its beginning. */
export function sniffFileKind(bytes: Uint8Array): FileKind {
  const head = bytes.subarray(0, SNIFFED_BYTES);
  const characters = String.fromCharCode(...head);
  const fits = (signature: Readonly<Record<number, string>>) =>
    Object.entries(signature).every(([offset, text]) => characters.startsWith(text, Number(offset)));
  const known = SIGNATURES.find(([, signature]) => fits(signature));
  if (known) return known[0];
  if (isMp3Frame(head)) return 'mp3';
  if (characters.includes('%PDF-')) return 'pdf';
  if (!isText(head)) return 'unknown';
  return looksLikeSvg(head) ? 'svg' : 'text';
}

/** Eleven set bits begin a frame. FF FE is the mark of a UTF-16 text instead. */
const isMp3Frame = ([first, second = 0]: Uint8Array): boolean => first === 0xff && second >= 0xe0 && second !== 0xfe;

function isText(bytes: Uint8Array): boolean {
  if (bytes.includes(0)) return false;
  try {
    // as a stream, because the last character may have been cut
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
    return true;
  } catch {
    return false;
  }
}

/** What may stand before the root element, and its end. */
const PROLOGUE = [
  ['<?', '?>'],
  ['<!--', '-->'],
  ['<!doctype', '>'],
] as const;

export function looksLikeSvg(bytes: Uint8Array): boolean {
  let rest = new TextDecoder().decode(bytes.subarray(0, SNIFFED_BYTES)).toLowerCase();
  while (true) {
    rest = rest.trimStart();
    const piece = PROLOGUE.find(([begin]) => rest.startsWith(begin));
    if (!piece) return /^<svg[\s/>]/.test(rest);
    const [begin, end] = piece;
    const at = rest.indexOf(end, begin.length);
    if (at < 0) return false;
    rest = rest.slice(at + end.length);
  }
}
