/** The window that a signer opened, with its answer in the address. */
export type PopupWindow = Pick<Window, 'close'> & {
  readonly location: Pick<Location, 'search' | 'origin'>;
  readonly document: Pick<Document, 'referrer'>;
  readonly opener: Pick<Window, 'postMessage' | 'location'> | null;
};

export type PopupCallback = {
  /** All that the address asks. */
  readonly params: Readonly<Record<string, string>>;
  readonly isPopup: boolean;
  /** The page that opened the popup was told. */
  readonly posted: boolean;
};

/** Hands a signer's answer to the page that opened this window, and to no other: it may hold the way to the person's signer. */
export function handleCallback(
  popup: PopupWindow,
  { targetOrigin, closeAfterPost = true }: { readonly targetOrigin?: string; readonly closeAfterPost?: boolean } = {},
): PopupCallback {
  const params = Object.fromEntries(new URLSearchParams(popup.location.search));
  const { opener } = popup;
  if (!opener || opener === (popup as unknown)) return { params, isPopup: false, posted: false };

  const target = targetOrigin ?? ownOpener(popup) ?? originOf(popup.document.referrer);
  if (!target) {
    console.warn(
      'obrin-login: handleCallback could not determine the opener origin. ' +
        'The parameters were not posted: they can include a live bunker credential.',
    );
    return { params, isPopup: true, posted: false };
  }
  try {
    opener.postMessage({ type: 'obrin-login-callback', params }, target);
  } catch (error) {
    console.warn('obrin-login: the answer could not be posted:', error);
    return { params, isPopup: true, posted: false };
  }
  if (closeAfterPost) popup.close();
  return { params, isPopup: true, posted: true };
}

/** The page before this one was the signer's own. But only a page of our origin lets its address be read. */
function ownOpener({ opener, location }: PopupWindow): string | null {
  try {
    return opener?.location.origin === location.origin ? location.origin : null;
  } catch {
    return null;
  }
}

function originOf(address: string): string | null {
  const origin = URL.canParse(address) ? new URL(address).origin : 'null';
  return origin === 'null' ? null : origin;
}
