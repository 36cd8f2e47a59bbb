/*
 * Shows one sign-in request for approval in the signer's web application and follows it to a
 * session or a failure. Mounting starts `ways.withSignerApp` once and hands it callbacks:
 * `showRequest` brings the link that fills the QR code, the anchor and the countdown, and
 * `connecting` ends the countdown. The session goes to `done` unless the screen was left
 * meanwhile; a failure becomes the note in the status line. `sameDevice` picks the wording and
 * whether a window is opened.
 */
import { useEffect, useState } from 'preact/hooks';
import { every, nowSeconds } from '../../../lib/flow/clock.ts';
import { ApprovalFailure } from '../approval-wait.ts';
import type { ApprovalScreen } from '../login-types.ts';
import { LoginQr } from './login-qr.tsx';
import { problemText } from './problem-text.ts';
import { failure, hint, type Note, type ScreenProps, StatusLine, useLeft, WaitingScreen } from './screen.tsx';

/**
 * Taken from the callback's own parameter, so this screen follows whatever `ApprovalScreen` hands
 * over.
 */
type Request = Parameters<ApprovalScreen['showRequest']>[0];

const HERE = {
  title: 'Open My Obrin',
  words: 'Approve in My Obrin and keep that tab open so it can sign for this app.',
  waiting: 'Waiting for My Obrin approval…',
};
const ELSEWHERE = {
  title: 'Sign in with Obrin',
  words: 'Open the link on your phone, or scan the QR code.',
  waiting: 'Waiting for approval…',
};

/** The signer web application approves on another device, or in a tab of its own on this one. */
export function SignerAppScreen({ ways, page, back, cancel, done, sameDevice }: ScreenProps & { sameDevice: boolean }) {
  const { title, words, waiting } = sameDevice ? HERE : ELSEWHERE;
  const left = useLeft();
  // Null until `showRequest` is called; the QR code, link and countdown have nothing to show
  // before that.
  const [request, setRequest] = useState<Request | null>(null);
  const [note, setNote] = useState<Note>(hint(waiting));
  // Goes to false on connecting or on failure and is not set back, so no countdown runs beside a
  // result.
  const [counting, setCounting] = useState(true);
  // Changes only the text of the back button, to 'Start again'.
  const [expired, setExpired] = useState(false);

  // The empty dependency list matters: running this again on a later render would ask for a second
  // request.
  useEffect(() => {
    const screen: ApprovalScreen = {
      signal: left,
      showRequest(next) {
        setRequest(next);
        // The link stays: the browser may refuse the window.
        if (sameDevice) page.defaultView?.open(next.link, '_blank', 'noopener,noreferrer');
      },
      connecting() {
        setCounting(false);
        setNote(hint('Connecting signer…'));
      },
    };
    // Both handlers go into one `then`, so an error thrown by `done` is not shown as a failed
    // approval. A session that arrives after the screen was left has no taker, and its signer is
    // closed here.
    ways.withSignerApp(screen).then(
      (session) => (left.aborted ? session.signer.close() : done(session)),
      (error) => {
        if (left.aborted) return;
        setCounting(false);
        setExpired(error instanceof ApprovalFailure && error.code === 'expired');
        setNote(failure(approvalProblem(error)));
      },
    );
  }, []);

  return (
    <WaitingScreen title={title} back={back} backText={expired ? 'Start again' : undefined} cancel={cancel}>
      <p>{words}</p>
      {request && (
        <div class="sign-in-pairing">
          <LoginQr id="obrin-login-qr" text={request.link} quietZone={2} />
          <a
            id="obrin-login-open-obrin"
            class={sameDevice ? 'sign-in-open' : 'sign-in-link'}
            href={request.link}
            target="_blank"
            rel="noopener noreferrer"
            // an address of hundreds of letters is nothing to listen to
            aria-label={sameDevice ? undefined : 'Open the sign-in request'}
          >
            {sameDevice ? 'Open My Obrin' : `${request.link.slice(0, 80)}…`}
          </a>
        </div>
      )}
      <StatusLine id="obrin-login-status" note={note} />
      {request && counting && <TimeLeft expiresAt={request.expiresAt} clock={ways.clock} />}
    </WaitingScreen>
  );
}

type TimeLeftProps = { readonly expiresAt: number; readonly clock: ScreenProps['ways']['clock'] };

/** Not read out: it would speak every second. */
function TimeLeft({ expiresAt, clock }: TimeLeftProps) {
  // `expiresAt` is in seconds, like `nowSeconds`. Zero is the floor, so a late tick cannot show a
  // negative time.
  const secondsLeft = () => Math.max(0, expiresAt - nowSeconds(clock));
  const [seconds, setSeconds] = useState(secondsLeft);
  // Each tick reads the clock again instead of subtracting one, so late or skipped ticks do not
  // add up. What `every` returns is the effect's cleanup.
  useEffect(() => every(clock, 1000, () => setSeconds(secondsLeft())), []);
  // 125 seconds give 2 whole minutes and a rest of 5, padded to '2:05'.
  const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
  return (
    <p id="obrin-login-countdown" class="hint">
      {seconds > 0 ? `Approve on your phone · ${time} remaining` : 'This sign-in request has expired.'}
    </p>
  );
}

/**
 * Errors of other kinds go to `problemText`; codes without a case of their own end in the words
 * about the relay.
 */
function approvalProblem(error: unknown): string {
  if (!(error instanceof ApprovalFailure)) return problemText(error);
  switch (error.code) {
    case 'expired':
      return 'This sign-in request expired. Start again to get a fresh one.';
    case 'relay-refused':
      return `The relay refused to deliver your approval${error.reason ? ` (${error.reason})` : ''}.`;
    case 'denied':
      return 'The sign-in was refused in your signer.';
    case 'timeout':
      return 'No approval came in time. Go back and try again.';
    default:
      return 'The relay could not be reached. Check your connection and try again.';
  }
}
