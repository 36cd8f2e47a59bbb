import { discard } from './blossom-request.ts';

/** A server has no more to say about an upload. */
const MAX_ANSWER_BYTES = 65_536;

/**
 * A `fetch` for uploads that tells how many bytes are out, where it can. The engine's own does not say. The older way does, and
 * takes a file wherever the server sends it: so the server is asked first, with nothing in hand. `onUntold` is called where
 * nobody can tell.
 */
export function fetchWithProgress(onSent: (bytes: number) => void, onUntold: () => void = () => {}): typeof fetch {
  return async (input, init) => {
    if (await answersItself(input, init)) return sendWithProgress(input, init, onSent);
    onUntold();
    return fetch(input, init);
  };
}

/** Some servers let no page read their refusals, which looks the same as being sent elsewhere. */
async function answersItself(...[input, init]: Parameters<typeof fetch>): Promise<boolean> {
  const answer = await fetch(input, { ...init, headers: {}, body: null }).catch(() => null);
  discard(answer);
  return answer !== null;
}

/** Takes what uploads need: text headers, one body, a signal. */
function sendWithProgress(
  input: RequestInfo | URL,
  { method = 'GET', headers, body, signal }: RequestInit = {},
  onSent: (bytes: number) => void,
): Promise<Response> {
  return new Promise((resolve, reject) => {
    const url = String(input);
    const request = new XMLHttpRequest();
    const failed = () => reject(signal?.aborted ? signal.reason : new TypeError('The upload failed.'));
    const abort = () => {
      request.abort();
      // a request that is just ending tells nobody that it was stopped
      failed();
    };
    request.open(method, url);
    request.responseType = 'blob';
    for (const [name, value] of new Headers(headers)) request.setRequestHeader(name, value);
    request.upload.onprogress = ({ loaded }) => onSent(loaded);
    request.onprogress = ({ loaded }) => {
      if (loaded > MAX_ANSWER_BYTES) request.abort();
    };
    request.onerror = failed;
    request.onabort = failed;
    request.onload = () => {
      // an upload that went elsewhere is none: the server was asked not to send us on
      if (request.responseURL !== url) failed();
      else resolve(toResponse(request));
    };
    request.onloadend = () => signal?.removeEventListener('abort', abort);
    signal?.addEventListener('abort', abort);
    if (signal?.aborted) failed();
    else request.send(body as XMLHttpRequestBodyInit);
  });
}

/** Answers that by their nature have no body, and would not take an empty one. */
const WITHOUT_BODY = [204, 205, 304];

function toResponse(request: XMLHttpRequest): Response {
  const { status, response } = request;
  const lines = request.getAllResponseHeaders().trim().split('\r\n').filter(Boolean);
  const headers = lines.map((line): [string, string] => {
    const colon = line.indexOf(':');
    return [line.slice(0, colon), line.slice(colon + 1).trim()];
  });
  return new Response(WITHOUT_BODY.includes(status) ? null : response, { status, headers });
}
