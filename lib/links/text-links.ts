export type TextPiece = { readonly text: string; readonly isLink: boolean };

/** Web addresses, and those that this program opens. Invisible characters end one: they could make it look like another. */
const LINK = /\b(?:https?:\/\/|quendle:\/\/(?:join|c)[/?#])[^\s\p{C}<>"]+/giu;
const CLOSING = /[.,;:!?'’”»…*_)\]}]$/u;
/** What carries a key behind the "#" may end with this character. */
const OF_KEYS = '_';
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

/** For a field that takes one link of this program: the first of the text that may carry a key, or the text itself. */
export function firstLinkIn(text: string): string {
  const links = linksIn(text);
  return links.find((link) => link.includes('#')) ?? links[0] ?? text.trim();
}

/** What ends the sentence is not part of the link. A bracket is, when it was opened inside. */
function withoutPunctuation(link: string): string {
  const start = link.indexOf('//');
  const openedAt = new Map(BRACKETS.map(([opening = '', closing]) => [closing, link.indexOf(opening, start)]));
  const hasFragment = link.includes('#');
  let end = link.length;
  // private messages are long, and anybody writes them: each character is looked at once
  for (; CLOSING.test(link.charAt(end - 1)); end--) {
    if (hasFragment && link.charAt(end - 1) === OF_KEYS) break;
    const opening = openedAt.get(link.charAt(end - 1)) ?? -1;
    if (opening >= 0 && opening < end) break;
  }
  return link.slice(0, end);
}
