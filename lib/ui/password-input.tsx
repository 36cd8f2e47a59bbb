import type { RefObject } from 'preact';
import { useState } from 'preact/hooks';
import { Icon } from './icons.tsx';

type PasswordInputProps = {
  readonly id: string;
  readonly field?: RefObject<HTMLInputElement | null>;
  readonly name?: string;
  readonly placeholder?: string;
  readonly defaultValue?: string;
  readonly autocomplete: 'off' | 'current-password';
  readonly 'aria-invalid'?: boolean;
  /** What the field takes, where that is another secret. */
  readonly secret?: string;
};

/** Phones begin a text with a capital letter, and correct it, unless they are told that it is none. */
export const AS_TYPED = { spellcheck: false, autocapitalize: 'none', autocorrect: 'off' } as const;

/** The person can make the password visible, because it may be typed from memory or copied from paper. */
export function PasswordInput({ field, secret = 'password', ...attributes }: PasswordInputProps) {
  const [isShown, show] = useState(false);
  const label = `${isShown ? 'Hide' : 'Show'} ${secret}`;
  return (
    <div class="password-input">
      <input
        {...(field && { ref: field })}
        {...attributes}
        {...(isShown ? { type: 'text' } : { type: 'password' })}
        {...AS_TYPED}
      />
      <button
        type="button"
        class="icon-button"
        data-action="toggle-password"
        aria-label={label}
        aria-pressed={isShown}
        title={label}
        onClick={() => show(!isShown)}
      >
        <Icon name={isShown ? 'eyeOff' : 'eye'} />
      </button>
    </div>
  );
}
