import { hint, type Note } from './screen.tsx';

/** Opens the web page on which a signer wants the person to approve. The link stays: the browser may refuse the window. */
export function showApprovalLink(page: Document, url: string): Note {
  page.defaultView?.open(url, '_blank', 'noopener,noreferrer');
  return hint(
    <>
      Your signer needs approval:{' '}
      <a href={url} target="_blank" rel="noopener noreferrer">
        open the approval page
      </a>
      . Waiting…
    </>,
  );
}
