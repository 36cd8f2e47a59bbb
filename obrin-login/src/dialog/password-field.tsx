import type { RefObject } from 'preact';
import { useState } from 'preact/hooks';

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
          <svg viewBox="0 0 16 16" aria-hidden="true">
            <path d="M1 8c2-3 4.2-4.5 7-4.5S13 5 15 8c-2 3-4.2 4.5-7 4.5S3 11 1 8z" />
            <circle cx="8" cy="8" r="2" />
            {shown && <path d="M2.5 13.5l11-11" />}
          </svg>
        </button>
      </div>
    </div>
  );
}
