import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useState } from 'preact/hooks';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { LoginWays, SignerSession } from '../login-types.ts';
import type { Signer } from '../signer.ts';
import { problemText } from './problem-text.ts';

/** What the dialog hands to each of its screens. A screen that is left is unmounted, and ends what it began. */
export type ScreenProps = {
  readonly ways: LoginWays;
  /** The page that the dialog stands in. */
  readonly page: Document;
  /** To the choice of ways. */
  readonly back: () => void;
  /** Out of the dialog, not signed in. */
  readonly cancel: () => void;
  readonly done: (session: SignerSession) => void;
  /** For a remote signer that is connected: it gives the login proof, and the dialog ends either way. */
  readonly proveWith: (signer: Signer, left: AbortSignal) => void;
};

type FrameProps = {
  readonly title: string;
  /** One of them is the way back. */
  readonly buttons: ComponentChildren;
  readonly children: ComponentChildren;
};

/** A section with a name is read out when the focus comes into it: the dialog itself is named only when it opens. */
export const Screen = ({ title, buttons, children }: FrameProps) => (
  <section class="sign-in-screen" aria-labelledby="obrin-login-heading">
    <SheetPage id="obrin-login-heading" title={title} buttons={buttons}>
      {children}
    </SheetPage>
  </section>
);

type BackButtonProps = { readonly back: () => void; readonly text?: string | undefined };

export const BackButton = ({ back, text = '← Back' }: BackButtonProps) => (
  <button type="button" data-action="back" onClick={back}>
    {text}
  </button>
);

type WaitingProps = {
  readonly title: string;
  readonly back: () => void;
  readonly backText?: string | undefined;
  readonly cancel: () => void;
  readonly children: ComponentChildren;
};

/** As long as a signer has to answer, the ways out are all that there is to press. */
export const WaitingScreen = ({ title, back, backText, cancel, children }: WaitingProps) => (
  <Screen
    title={title}
    buttons={
      <>
        <BackButton back={back} text={backText} />
        <button type="button" data-action="cancel" onClick={cancel}>
          Cancel
        </button>
      </>
    }
  >
    {children}
  </Screen>
);

/** What a screen says about how things stand. */
export type Note = { readonly kind: 'hint' | 'error'; readonly text: ComponentChildren };

export const hint = (text: ComponentChildren): Note => ({ kind: 'hint', text });
/** The sign in front is how whoever dresses the dialog up knows a failure. */
export const failure = (text: string): Note => ({ kind: 'error', text: `✗ ${text}` });
export const failureOf = (error: unknown): Note => failure(problemText(error));

/** Stands there from the start, also when it is empty: a line that comes with its text is not read out. */
export const StatusLine = ({ id, note }: { readonly id: string; readonly note: Note | null }) => (
  <p id={id} class={`sign-in-note ${note?.kind ?? ''}`} role="status">
    {note?.text}
  </p>
);

/** Aborts when the screen is left: at once, where an ordinary effect would end only after the next drawing. */
export function useLeft(): AbortSignal {
  const [left] = useState(() => new AbortController());
  useLayoutEffect(() => () => left.abort(), []);
  return left.signal;
}
