import { copyField } from './copy-field.ts';

const IN_PROGRAM = 'Open Quendle on your computer, press “Open an invite link” and paste this.';

/** Whether only the installed program opens a link. */
export const isForProgram = (link: string): boolean => link.startsWith('quendle:');

/** What others get of a link. Nothing happens when they press one of the program, so it says what to do with it. */
export const linkWithWords = (link: string): string => (isForProgram(link) ? `${IN_PROGRAM}\n${link}` : link);

/** Copies the link that a field shows, and says whether that worked. */
export const copyLink = (field: HTMLInputElement): Promise<boolean> => copyField(field, linkWithWords(field.value));

/** For the system's way to pass something on, which takes web addresses alone. */
export const linkToShare = (url: string, text?: string): ShareData =>
  isForProgram(url)
    ? { text: [text, linkWithWords(url)].filter(Boolean).join('\n') }
    : { url, ...(text !== undefined && { text }) };
