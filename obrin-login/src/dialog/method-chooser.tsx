/*
 * Shows the sign-in methods as buttons and reports the one that is pressed. The hook below works
 * out which methods are plain and which are advanced, and repeats this while the chooser is open
 * if a browser extension is among the configured ways. The advanced ones stay folded behind a
 * button unless there is nothing plain to show.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import { every } from '../../../lib/flow/clock.ts';
import { methodChoice, methodLabel } from '../login-methods.ts';
import type { LoginMethod, LoginWays } from '../login-types.ts';
import { MethodIcon } from './method-icon.tsx';
import { Screen } from './screen.tsx';

/** Extensions finish loading, and are switched on, while the person looks at the choice. */
const LOOK_MS = 250;

type ChooserProps = {
  readonly ways: LoginWays;
  readonly choose: (method: LoginMethod) => void;
  readonly cancel: () => void;
};

export function MethodChooser({ ways, choose, cancel }: ChooserProps) {
  const [unfolded, unfold] = useState(false);
  const { plain, advanced, primary } = useMethodChoice(ways);
  // Derived and not stored: if a plain method turns up later, the advanced ones fold again, unless
  // the person unfolded them.
  const showAdvanced = unfolded || plain.length === 0;
  const shown = showAdvanced ? [...plain, ...advanced] : plain;
  const firstAdvanced = useRef<HTMLButtonElement>(null);
  // In place of the button that unfolded them.
  useEffect(() => {
    // The pressed button disappears on unfolding and would take the keyboard focus with it.
    // Advanced methods that are shown from the start leave the focus alone.
    if (unfolded) firstAdvanced.current?.focus();
  }, [unfolded]);

  return (
    <Screen
      title={`Sign in to ${ways.appName}`}
      buttons={
        <button type="button" data-choice="cancel" data-action="cancel" onClick={cancel}>
          Cancel
        </button>
      }
    >
      <p>{ways.intro ?? 'Choose how you want to sign in. Your keys never leave your control.'}</p>
      {plain.length + advanced.length === 0 && <p>No configured sign-in methods are available on this device.</p>}
      <div class="sign-in-methods">
        {shown.map((method) => {
          const { title, hint } = methodLabel(method, ways);
          return (
            <button
              key={method}
              ref={method === advanced[0] ? firstAdvanced : null}
              type="button"
              class={`sign-in-method ${method === primary ? 'primary' : ''}`}
              data-choice={method}
              onClick={() => choose(method)}
            >
              <MethodIcon method={method} />
              <strong>{title}</strong>
              <small>{hint}</small>
            </button>
          );
        })}
        {!showAdvanced && advanced.length > 0 && (
          <button type="button" data-action="advanced" aria-expanded="false" onClick={() => unfold(true)}>
            Advanced
          </button>
        )}
      </div>
    </Screen>
  );
}

function useMethodChoice(ways: LoginWays) {
  const [choice, setChoice] = useState(() => methodChoice(ways));
  useEffect(() => {
    // Only the extension is waited for, so without it the first answer stands and no timer runs.
    if (!ways.methods.includes('nip07')) return;
    return every(ways.clock, LOOK_MS, () =>
      setChoice((before) => {
        const now = methodChoice(ways);
        // Compares the names joined into one string. Handing back the old object when they are
        // equal lets Preact skip the drawing, which would otherwise come four times a second.
        return String([now.plain, now.advanced]) === String([before.plain, before.advanced]) ? before : now;
      }),
    );
  }, [ways]);
  return choice;
}
