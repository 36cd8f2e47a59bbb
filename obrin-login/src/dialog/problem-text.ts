/*
 * Translates errors into sentences for the person signing in. A refusal by the signer is
 * recognised by its error name and quoted; other errors are looked up in a table of patterns, and
 * what matches nothing keeps its own message. The order of the table matters, because the first
 * match wins.
 */
import { cleanText } from '../clean-text.ts';
import { SIGNER_REFUSAL } from '../remote/nip46-messages.ts';

const LONGEST_WORDS = 200;

/** What signing in fails with, in words that help. Codes are for callers and the log. */
const TEXTS: readonly (readonly [failure: RegExp, text: string])[] = [
  [/^wrong-password-or-invalid-ncryptsec$/, 'Wrong password, or this is not a valid ncryptsec.'],
  [
    /^(empty-nsec|not-an-nsec|invalid-nsec-\w+|invalid-pubkey-from-nsec)$/,
    'This is not a private key. One begins with nsec1 or ncryptsec1, or has 64 characters from 0 to 9 and a to f.',
  ],
  [/^no-nip07-provider$/, 'There is no signer extension in this browser.'],
  [/^nip07-\S+-timeout/, 'Your extension did not answer in time.'],
  [
    /^(empty|invalid)-bunker-uri$|^relay-url-required$|^invalid-relay-url$/,
    'This is not a bunker link. Copy it from your signer once more: it begins with bunker:// and names a relay.',
  ],
  [/^nostrconnect-timeout$/, 'No signer answered in time. Go back and try again with a new code.'],
  [
    /^nostrconnect-subscription-closed$|-publish-failed$|^relay-connection-failed$/,
    'Your signer’s relay could not be reached. Check your connection and try again.',
  ],
  [
    /^nip46-connect-timeout$/,
    'Your signer did not answer. Check that it is running and online. Most links work only once: copy a new one from ' +
      'your signer, then try again.',
  ],
  [/-timeout$/, 'Your signer did not answer. Check that it is running and online, then try again.'],
  [/^nip46-auth-url-invalid$/, 'Your signer asks for approval on a page that cannot be opened.'],
  [/^(auth-event-invalid:|invalid-pubkey-from-)|improperly signed/, 'Your signer gave an answer that does not fit.'],
  [/^camera-unavailable$|^NotFoundError$/, 'No camera was found.'],
  [/^NotAllowedError$/, 'The camera may not be used. Allow it for this page, or paste the link.'],
  [/^NotReadableError$/, 'The camera does not answer. Another program may be using it.'],
];

/** A signer's own words stay as they are. */
export function problemText(error: unknown): string {
  // The defaults let a thrown string through: it has neither field, so String(error) gives it back
  // at the end. Null or undefined would throw here.
  const { name = '', message = '' } = error as Partial<Error>;
  // Comes before the table, so that a signer's words are not mistaken for one of the codes.
  if (name === SIGNER_REFUSAL) return `Your signer refused: ${cleanText(message, LONGEST_WORDS)}`;
  // nip46-connect-timeout also fits the general -timeout pattern, and gets its own advice only
  // because its entry stands earlier. Names are tested too, since browser errors such as
  // NotAllowedError carry their code there.
  const known = TEXTS.find(([failure]) => failure.test(message) || failure.test(name));
  return known?.[1] ?? (message || String(error));
}
