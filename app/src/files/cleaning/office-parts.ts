import { refusal } from './refusals.ts';

/** Text documents, tables and presentations: the kinds of office files that are known well enough to be cleaned. */
const TYPES: Readonly<Record<string, string>> = {
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  odt: 'application/vnd.oasis.opendocument.text',
  ods: 'application/vnd.oasis.opendocument.spreadsheet',
  odp: 'application/vnd.oasis.opendocument.presentation',
};

export function officeType(fileName: string): string {
  const type = TYPES[/\.(\w+)$/.exec(fileName)?.[1]?.toLowerCase() ?? ''];
  if (!type) throw refusal('document');
  return type;
}

/** Programs, files inside the file, and signatures, which name who signed and break with the first change. */
export const CANNOT_BE_CLEANED =
  /\.\.|^\/|vbaProject|embeddings\/|_xmlsignatures\/|^META-INF\/\w*signatures|(^|\/)(Basic|Scripts)\//i;

/** Parts about the document, its authors and their machines; none of them shows on a page. */
const TELLS =
  /^(docProps|customXml|Configurations2)\/|\/(printerSettings|revisions|changesInfos)\/|(^|\/)(comments|threadedComments)\/|(^|\/)(comments[^/]*|commentAuthors|authors|people|person[^/]*|revisionInfo)\.xml$|(^|\/)thumbnail\.[^/]*$/i;
/** In OpenDocument these are printers and windows. The file of the same name in a Word document says how it looks. */
const OPEN_DOCUMENT_SETTINGS = /(^|\/)settings\.xml$/i;

export const tellsAboutSender = (part: string, openDocument: boolean): boolean =>
  TELLS.test(part) || (openDocument && OPEN_DOCUMENT_SETTINGS.test(part));

export const isPicture = (part: string): boolean => /(^|\/)(media|Pictures)\//i.test(part);
