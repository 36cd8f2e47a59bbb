import { type FileKind, fileKindFamily } from './sniff.ts';

/** What a person would call the file. */
export type FileLabel =
  | 'Image'
  | 'Video'
  | 'Audio'
  | 'PDF'
  | 'Text'
  | 'Document'
  | 'Spreadsheet'
  | 'Presentation'
  | 'Windows program'
  | 'Mac app'
  | 'Linux program'
  | 'Android app'
  | 'Script'
  | 'Shortcut'
  | 'Disk image'
  | 'Archive'
  | 'Office file with macros'
  | 'Web page'
  | 'File';

export type RiskClass = 'program' | 'script' | 'disk-image' | 'macros' | 'archive' | 'web-page';

type DangerousGroup = {
  /** None for shortcuts, which are refused outright. */
  readonly risk?: RiskClass;
  /** None where the content gives the better word. */
  readonly label?: FileLabel;
  readonly extensions: string;
};

/** Extensions by which a system runs what is inside, or opens what can run something. No extension stands twice. */
const DANGEROUS: readonly DangerousGroup[] = [
  {
    risk: 'program',
    label: 'Windows program',
    extensions:
      'exe com scr pif msi msix msixbundle appx appxbundle msp mst cpl dll sys drv ocx gadget application xbap hta jar',
  },
  { risk: 'program', label: 'Mac app', extensions: 'app pkg mpkg ipa dylib kext prefpane mobileconfig' },
  {
    risk: 'program',
    label: 'Linux program',
    extensions: 'deb rpm appimage flatpakref flatpakrepo snap run bin elf so',
  },
  { risk: 'program', label: 'Android app', extensions: 'apk aab xapk apks' },
  { risk: 'program', extensions: 'xpi crx vsix' },
  {
    risk: 'script',
    label: 'Script',
    extensions:
      'bat cmd ps1 psm1 psd1 ps1xml vbs vbe js jse mjs wsf wsh wsc sct msc reg inf sh bash zsh csh ksh fish command ' +
      'tool py pyw pyc rb pl php lua applescript scpt scptd workflow action',
  },
  {
    label: 'Shortcut',
    extensions:
      'lnk url website webloc inetloc fileloc desktop scf library-ms searchconnector-ms settingcontent-ms appref-ms ' +
      'glk terminal',
  },
  { risk: 'disk-image', label: 'Disk image', extensions: 'iso img dmg vhd vhdx vmdk sparseimage sparsebundle' },
  {
    risk: 'macros',
    label: 'Office file with macros',
    extensions: 'docm dotm xlsm xltm xlsb xlam xla xll pptm potm ppam ppsm sldm one iqy slk',
  },
  {
    risk: 'archive',
    label: 'Archive',
    extensions: 'zip 7z rar tar gz tgz bz2 tbz2 xz txz zst cab arj lzh lha ace',
  },
  { risk: 'web-page', label: 'Web page', extensions: 'html htm xhtml shtml mht mhtml xsl chm swf' },
  { risk: 'web-page', extensions: 'svg svgz' },
];

const OFFICE: readonly { readonly label: FileLabel; readonly extensions: string }[] = [
  { label: 'Document', extensions: 'doc docx odt rtf pages epub' },
  { label: 'Spreadsheet', extensions: 'xls xlsx ods csv numbers' },
  { label: 'Presentation', extensions: 'ppt pptx odp key' },
];

const byExtension = <Group extends { readonly extensions: string }>(groups: readonly Group[]) =>
  new Map(groups.flatMap((group) => group.extensions.split(' ').map((extension) => [extension, group] as const)));

const dangerous = byExtension(DANGEROUS);
const office = byExtension(OFFICE);

const PROGRAM_LABELS: Partial<Record<FileKind, FileLabel>> = {
  'exe-windows': 'Windows program',
  'exe-elf': 'Linux program',
  'exe-mac': 'Mac app',
  script: 'Script',
  'shortcut-windows': 'Shortcut',
};

/** For sentences. */
export const LABEL_PHRASES: Readonly<Record<FileLabel, string>> = {
  Image: 'a picture',
  Video: 'a video',
  Audio: 'an audio file',
  PDF: 'a PDF',
  Text: 'a text file',
  Document: 'a document',
  Spreadsheet: 'a spreadsheet',
  Presentation: 'a presentation',
  'Windows program': 'a Windows program',
  'Mac app': 'a Mac app',
  'Linux program': 'a Linux program',
  'Android app': 'an Android app',
  Script: 'a script',
  Shortcut: 'a shortcut',
  'Disk image': 'a disk image',
  Archive: 'an archive',
  'Office file with macros': 'an Office file with macros',
  'Web page': 'a web page',
  File: 'a file',
};

export type DeclaredClass = 'svg' | 'image' | 'pdf' | 'video' | 'audio' | 'text' | 'other';

/** A media type without its parameters. */
export const bareMediaType = (type: string): string => (type.split(';')[0] ?? '').trim().toLowerCase();

export function declaredTypeClass(declaredType: string): DeclaredClass {
  const type = bareMediaType(declaredType);
  if (type === 'image/svg+xml') return 'svg';
  if (type === 'application/pdf') return 'pdf';
  if (type === 'application/json' || type === 'application/xml') return 'text';
  const [, group] = /^(image|video|audio|text)\//.exec(type) ?? [];
  return (group as DeclaredClass | undefined) ?? 'other';
}

export type FileClues = {
  readonly ext?: string;
  readonly kind?: FileKind;
  readonly declaredType?: string;
};

/** The content counts most, then what the extension would do, and last what the sender's program says. */
export function fileFamilyLabel({ ext = '', kind = 'unknown', declaredType = '' }: FileClues): FileLabel {
  const family = fileKindFamily(kind);
  const declared = declaredTypeClass(declaredType);
  const known = PROGRAM_LABELS[kind];
  if (known) return known;
  if (family === 'image' || family === 'svg') return 'Image';
  if (family === 'pdf') return 'PDF';
  const danger = dangerous.get(ext)?.label;
  if (danger) return danger;
  if (family === 'media') {
    const holdsPictures = kind === 'mp4' || kind === 'webm' || kind === 'ogg';
    return holdsPictures && declared !== 'audio' ? 'Video' : 'Audio';
  }
  const document = office.get(ext)?.label;
  if (document) return document;
  if (kind === 'zip') return 'Archive';
  if (declared === 'image' || declared === 'svg') return 'Image';
  if (declared === 'video') return 'Video';
  if (declared === 'audio') return 'Audio';
  if (declared === 'pdf') return 'PDF';
  if (declared === 'text' || kind === 'text') return 'Text';
  return ext === 'svg' || ext === 'svgz' ? 'Image' : 'File';
}

export const isShortcut = (ext: string, kind: FileKind): boolean =>
  kind === 'shortcut-windows' || dangerous.get(ext)?.label === 'Shortcut';

/** Office files are zips too, so a zip's content counts as an archive only where something else is wrong with it. */
export function riskClass(ext: string, kind: FileKind, zipIsArchive: boolean): RiskClass | null {
  const risk = dangerous.get(ext)?.risk;
  if (risk) return risk;
  if (kind === 'script') return 'script';
  if (fileKindFamily(kind) === 'program') return 'program';
  return kind === 'zip' && zipIsArchive ? 'archive' : null;
}
