import type { Life } from '../../../../lib/flow/life.ts';
import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { ChannelCheck, ChannelChecks } from './channel-checks.ts';

export type VerifyNeeds = {
  readonly checks: ChannelChecks;
  readonly peer: string;
  readonly name: string;
  /** The name under which the person has checked another key, if any. */
  readonly checkedAs: string | null;
  readonly seconds: SecondHand;
  /** The room in which they meet. */
  readonly life: Pick<Life, 'signal'>;
  /** Keeps that the person has found the words to match. */
  onCompared(): Promise<void>;
};

/** Has two people read words to each other, by which each learns whether the other is who they seem to be. */
export function showVerifyDialog(document: Document, needs: VerifyNeeds): void {
  const { life } = needs;
  openSheet(document, {
    id: 'verifyDialog',
    label: 'verifyTitle',
    life,
    view: (sheet) => verifyIn(sheet, needs),
  });
}

const STATUS = {
  words: 'Compare both sets of words before marking this person checked.',
  asked: 'They asked to compare words. Accept to make your own random contribution.',
  waiting:
    'Waiting for the other person. They need to open your check button and accept. Older apps cannot complete this check.',
  none: 'Start a new check, then ask the other person to open your check button and accept.',
} as const;
type At = keyof typeof STATUS;

function verifyIn(sheet: Sheet, { checks, peer, name, checkedAs, seconds, onCompared }: VerifyNeeds) {
  let shown: string | null = null;
  let problem: string | null = null;
  let isBusy = false;

  /** Words that are being read out stay, whatever else arrives. */
  function pick(): ChannelCheck | null {
    const all = checks.with(peer);
    const found =
      all.find((check) => check.request.id === shown && checks.wordsOf(check)) ??
      all.find((check) => !checks.isOver(check)) ??
      all.findLast((check) => checks.wordsOf(check));
    shown = found?.request.id ?? null;
    return found ?? null;
  }

  async function run(work: () => Promise<void>): Promise<void> {
    problem = null;
    isBusy = true;
    sheet.redraw();
    await work().catch((error) => {
      problem = messageOf(error) || 'This check could not finish. Try again.';
    });
    isBusy = false;
    sheet.redraw();
  }

  async function confirm(id: string): Promise<void> {
    await checks.confirm(id);
    await onCompared();
    sheet.close();
  }

  sheet.onClose(checks.onChange(sheet.redraw));
  // a check runs out by itself
  sheet.onClose(seconds.listen(sheet.redraw));
  return () => {
    const check = pick();
    const id = check?.request.id ?? '';
    const words = check && checks.wordsOf(check);
    const at: At = words ? 'words' : !check ? 'none' : check.nonce ? 'waiting' : 'asked';
    const button = (text: string, work: () => Promise<void>, isMain = true) => (
      <button class={isMain ? 'primary' : ''} type="button" disabled={isBusy} onClick={() => void run(work)}>
        {text}
      </button>
    );
    const buttons: Readonly<Record<At, () => preact.VNode>> = {
      words: () => button('They match, mark them checked', () => confirm(id)),
      asked: () => (
        <>
          {button('Decline check', () => checks.decline(id), false)}
          {button('Accept word check', () => checks.accept(id))}
        </>
      ),
      waiting: () => button('Retry delivery', () => checks.retry(id), false),
      none: () => button('Start word check', () => checks.start(peer)),
    };
    return (
      <SheetPage
        id="verifyTitle"
        title={`Is this really ${setApart(name)}?`}
        close={sheet.close}
        buttons={buttons[at]()}
      >
        {checkedAs !== null && (
          <p class="notice" role="alert">
            You checked a different key for “{checkedAs}” before. Compare the words and recognise the person before
            marking this key checked.
          </p>
        )}
        <p>
          Say your words out loud on the call, where you can see them and hear their voice. They should answer with
          theirs.
        </p>
        <div class="check-words">
          <Words title="You say" words={words?.youSay} />
          <Words title="They should say back" words={words?.theySay} />
        </div>
        <p class="hint">
          Matching words show that you both see the same two keys. They are a check, not a secret, and prove no legal
          identity. Compare them where you recognise the person.
        </p>
        <p class={problem ? 'error' : 'hint'} role="status">
          {problem ?? STATUS[at]}
        </p>
      </SheetPage>
    );
  };
}

const Words = ({ title, words = '—' }: { readonly title: string; readonly words?: string | undefined }) => (
  <div class="part">
    <h3>{title}</h3>
    <p>
      {words.split(' ').map((word) => (
        <span key={word}>{word}</span>
      ))}
    </p>
  </div>
);
