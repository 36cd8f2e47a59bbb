import type { RefObject } from 'preact';
import { PasswordInput } from '../../../lib/ui/password-input.tsx';

/** For the password of a protected key. */
export const PasswordField = ({ field }: { readonly field: RefObject<HTMLInputElement | null> }) => (
  <div class="field">
    <label for="obrin-login-nsec-password">Password for this encrypted key</label>
    <PasswordInput
      field={field}
      id="obrin-login-nsec-password"
      placeholder="Password"
      autocomplete="current-password"
    />
  </div>
);
