import {
  bareMediaType,
  type DeclaredClass,
  declaredTypeClass,
  type FileLabel,
  fileFamilyLabel,
  isShortcut,
  LABEL_PHRASES,
  type RiskClass,
  riskClass,
} from './file-labels.ts';
import { fileExtension, sanitiseFileName } from './file-names.ts';
import { type FileKind, fileKindFamily, type KindFamily, sniffFileKind } from './sniff.ts';

export type ReceivedFile = {
  /** At least the first 1024 bytes of the opened file. */
  readonly bytes: Uint8Array;
  /** The name inside the encrypted file. */
  readonly envelopeName: string;
  readonly declaredType: string;
  /** The name that the message announced. */
  readonly messageName?: string | undefined;
  /** As people see it. */
  readonly sender?: string | undefined;
};

export type FilePreview = 'none' | 'image' | 'audio' | 'video' | 'pdf' | 'text';

type Facts = {
  /** Under which the file is shown and saved. */
  readonly name: string;
  readonly ext: string;
  readonly kind: FileKind;
  readonly family: FileLabel;
};

/** How the file is shown and saved: not at all, after a question, at once in the page, or by saving only. */
export type FileDecision = Facts & { readonly preview: FilePreview; readonly mime: string } & (
    | {
        readonly tier: 'block';
        readonly reason: 'disguised-program' | 'shortcut';
        readonly save: 'block';
        readonly message: string;
      }
    | {
        readonly tier: 'warn';
        readonly reason: 'direction-controls' | 'name-changed' | 'mismatch' | RiskClass;
        readonly save: 'warn';
        readonly message: string;
        /** Asked before saving. */
        readonly confirmation: string;
      }
    | { readonly tier: 'inline'; readonly reason: 'inline'; readonly save: 'quiet' }
    | { readonly tier: 'save'; readonly reason: 'save'; readonly save: 'quiet' }
  );

const IMAGE_TYPES: Partial<Record<FileKind, string>> = {
  png: 'image/png',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  heic: 'image/heic',
  bmp: 'image/bmp',
  ico: 'image/x-icon',
};
const UNKNOWN_TYPE = 'application/octet-stream';
const NOTHING_SHOWN = { preview: 'none', mime: UNKNOWN_TYPE } as const;

/** Content that may stand under each declared type. A type of no class promises nothing. */
const EXPECTED: Readonly<Record<Exclude<DeclaredClass, 'other'>, readonly KindFamily[]>> = {
  image: ['image'],
  svg: ['svg'],
  pdf: ['pdf'],
  text: ['text', 'svg'],
  video: ['media', 'unknown'],
  audio: ['media', 'unknown'],
};

/** Decides what may be done with a file that somebody sent: by its content, its names and its declared type together. */
export function judgeIncomingFile(file: ReceivedFile): FileDecision {
  const { bytes, envelopeName, declaredType, messageName } = file;
  const kind = sniffFileKind(bytes);
  const { name, ext, hadDirectionControls } = sanitiseFileName(envelopeName, defaultExtension(kind));
  const declared = declaredTypeClass(declaredType);
  const family = fileFamilyLabel({ ext, kind, declaredType });
  const facts: Facts = { name, ext, kind, family };

  const extensionRisk = riskClass(ext, 'unknown', false);
  if (fileKindFamily(kind) === 'program' && extensionRisk !== 'program' && extensionRisk !== 'script') {
    const claimed = fileFamilyLabel(declared === 'other' ? { ext } : { declaredType });
    const message = `Quendle won’t open or save this. It’s named like ${LABEL_PHRASES[claimed]}, but it’s really ${LABEL_PHRASES[family]}. That’s a common way to hide an attack.`;
    return { ...facts, ...NOTHING_SHOWN, tier: 'block', reason: 'disguised-program', save: 'block', message };
  }
  if (isShortcut(ext, kind)) {
    const message =
      'Quendle won’t save shortcuts. A shortcut runs something on your computer, and there’s nothing in it to read.';
    return { ...facts, ...NOTHING_SHOWN, tier: 'block', reason: 'shortcut', save: 'block', message };
  }

  const mismatch = declared !== 'other' && !EXPECTED[declared].includes(fileKindFamily(kind));
  const announced = messageName ? sanitiseFileName(messageName).name : name;
  const warning = findWarning(facts, {
    hadDirectionControls,
    announced,
    declaredType,
    mismatch,
    sender: file.sender?.trim() || 'the sender',
  });
  if (warning) {
    const shown = warning.reason === 'web-page' ? showWebPage(declared) : NOTHING_SHOWN;
    return { ...facts, ...shown, tier: 'warn', save: 'warn', ...warning };
  }
  if (declared === 'other') return { ...facts, ...NOTHING_SHOWN, tier: 'save', reason: 'save', save: 'quiet' };
  return { ...facts, ...showInline(kind, declared, declaredType), tier: 'inline', reason: 'inline', save: 'quiet' };
}

type Suspicions = {
  readonly hadDirectionControls: boolean;
  /** The cleaned name of the message. */
  readonly announced: string;
  readonly declaredType: string;
  readonly mismatch: boolean;
  readonly sender: string;
};

type Warning = Pick<Extract<FileDecision, { tier: 'warn' }>, 'reason' | 'message' | 'confirmation'>;

function findWarning({ name, ext, kind, family }: Facts, suspicions: Suspicions): Warning | null {
  const { hadDirectionControls, announced, declaredType, mismatch, sender } = suspicions;
  const risk = riskClass(ext, kind, mismatch);
  const warn = (reason: Exclude<Warning['reason'], RiskClass>, message: string): Warning => ({
    reason,
    message,
    confirmation: risk ? `${message} ${riskWarningText(risk, sender, 'it')}` : message,
  });

  const declared = fileFamilyLabel({ declaredType });
  if (hadDirectionControls) {
    const isOther = declaredTypeClass(declaredType) !== 'other' && kind !== 'unknown' && declared !== family;
    const really = isOther ? ` It’s ${LABEL_PHRASES[family]}, not ${LABEL_PHRASES[declared]}.` : '';
    const removed = 'This file’s name had hidden characters that make it read differently. Quendle removed them.';
    return warn('direction-controls', removed + really);
  }
  if (fileExtension(announced) !== ext) {
    return warn('name-changed', `This file was sent as ${announced}, but the file inside is ${name}.`);
  }
  if (mismatch) {
    // without the declared type, which would only say its own word again
    const found = fileFamilyLabel({ ext, kind });
    const really = LABEL_PHRASES[found === declared ? 'File' : found];
    return warn('mismatch', `This file says it’s ${LABEL_PHRASES[declared]}, but it’s really ${really}.`);
  }
  if (!risk) return null;
  return {
    reason: risk,
    message: riskWarningText(risk, sender, 'this'),
    confirmation: `It’s ${LABEL_PHRASES[family]}. ${riskWarningText(risk, sender, 'it')}`,
  };
}

export function riskWarningText(risk: RiskClass, sender: string, pronoun: 'it' | 'this'): string {
  const onlyIfAsked = `Only save ${pronoun} if you asked ${sender} for it`;
  const onlyIfExpected = `Only save ${pronoun} if you were expecting it.`;
  const texts: Readonly<Record<RiskClass, string>> = {
    program: `Programs can take over your computer. ${onlyIfAsked}.`,
    script: `Scripts can change or take over your computer. ${onlyIfAsked}.`,
    'disk-image': `A disk image can hold programs. ${onlyIfAsked}.`,
    macros: `Macros are programs inside a document. ${onlyIfAsked}, and don’t turn macros on.`,
    archive: `An archive can hold programs. ${onlyIfExpected}`,
    'web-page': `Opened from your computer, a web page can run code. ${onlyIfExpected}`,
  };
  return texts[risk];
}

type Shown = { readonly preview: FilePreview; readonly mime: string };

/** A web page is shown as its text, and a drawing as a picture: neither runs anything then. */
function showWebPage(declared: DeclaredClass): Shown {
  if (declared === 'text') return { preview: 'text', mime: 'text/plain' };
  return declared === 'svg' ? { preview: 'image', mime: 'image/svg+xml' } : NOTHING_SHOWN;
}

function showInline(kind: FileKind, declared: Exclude<DeclaredClass, 'other'>, declaredType: string): Shown {
  switch (declared) {
    case 'image':
      return { preview: 'image', mime: IMAGE_TYPES[kind] ?? UNKNOWN_TYPE };
    case 'svg':
      return { preview: 'image', mime: 'image/svg+xml' };
    case 'pdf':
      return { preview: 'pdf', mime: 'application/pdf' };
    case 'text':
      return { preview: 'text', mime: 'text/plain' };
    default:
      return { preview: declared, mime: bareMediaType(declaredType) };
  }
}

/** For a file that came without a name. */
function defaultExtension(kind: FileKind): string {
  if (kind === 'jpeg') return 'jpg';
  if (kind === 'text') return 'txt';
  return ['image', 'svg', 'pdf', 'media', 'archive'].includes(fileKindFamily(kind)) ? kind : '';
}
