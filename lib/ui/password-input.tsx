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
};

/** The person can make the password visible, because it may be typed from memory or copied from paper. */
export function PasswordInput({ field, ...attributes }: PasswordInputProps) {
  const [isShown, show] = useState(false);
  const label = isShown ? 'Hide password' : 'Show password';
  return (
    <div class="password-input">
      <input
        {...(field && { ref: field })}
        {...attributes}
        {...(isShown ? { type: 'text' } : { type: 'password' })}
        spellcheck={false}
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
