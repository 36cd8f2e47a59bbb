export type TextPiece = { readonly text: string; readonly isLink: boolean };

/** Web addresses, and those that this program opens. Invisible characters end one: they could make it look like another. */
const LINK = /\b(?:https?:\/\/|quendle:\/\/(?:join|c)[/?#])[^\s\p{C}<>"]+/giu;
const CLOSING = /[.,;:!?'’”»…*_)\]}]$/u;
const BRACKETS = ['()', '[]', '{}'] as const;

/** A text as it was written, cut where links begin and end. */
export function splitLinks(text: string): readonly TextPiece[] {
  const pieces: TextPiece[] = [];
  let end = 0;
  for (const match of text.matchAll(LINK)) {
    const link = withoutPunctuation(match[0]);
    if (!URL.canParse(link)) continue;
    pieces.push({ text: text.slice(end, match.index), isLink: false }, { text: link, isLink: true });
    end = match.index + link.length;
  }
  pieces.push({ text: text.slice(end), isLink: false });
  return pieces.filter((piece) => piece.text !== '');
}

/** The links of a text that a person has pasted: people copy whole messages. */
export const linksIn = (text: string): readonly string[] =>
  splitLinks(text).flatMap((piece) => (piece.isLink ? piece.text : []));

/** For a field that takes one link: the first of the text, or the text itself. */
export const firstLinkIn = (text: string): string => linksIn(text)[0] ?? text.trim();

/** What ends the sentence is not part of the link. A bracket is, when it was opened inside. */
function withoutPunctuation(link: string): string {
  const start = link.indexOf('//');
  const openedAt = new Map(BRACKETS.map(([opening = '', closing]) => [closing, link.indexOf(opening, start)]));
  let end = link.length;
  // private messages are long, and anybody writes them: each character is looked at once
  for (; CLOSING.test(link.charAt(end - 1)); end--) {
    const opening = openedAt.get(link.charAt(end - 1)) ?? -1;
    if (opening >= 0 && opening < end) break;
  }
  return link.slice(0, end);
}
