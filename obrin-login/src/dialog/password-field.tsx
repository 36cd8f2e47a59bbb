import type { RefObject } from 'preact';
import { useState } from 'preact/hooks';
import { Icon } from '../../../lib/ui/icons.tsx';

/** For the password of a protected key. It may be looked at, since it was typed by heart. */
export function PasswordField({ field }: { readonly field: RefObject<HTMLInputElement | null> }) {
  const [shown, show] = useState(false);
  const label = shown ? 'Hide password' : 'Show password';
  return (
    <div class="field">
      <label for="obrin-login-nsec-password">Password for this encrypted key</label>
      <div class="sign-in-password">
        <input
          ref={field}
          id="obrin-login-nsec-password"
          {...(shown ? { type: 'text' } : { type: 'password' })}
          placeholder="Password"
          autocomplete="current-password"
          spellcheck={false}
        />
        <button
          type="button"
          class="icon-button"
          data-action="toggle-password"
          aria-label={label}
          aria-pressed={shown}
          title={label}
          onClick={() => show(!shown)}
        >
          <Icon name={shown ? 'eyeOff' : 'eye'} />
        </button>
      </div>
    </div>
  );
}
