import { createLife, type Life } from '../../../lib/flow/life.ts';
import type { Person } from './person.ts';

/** A person who acts with an account, until they act with another one. */
export type SignedInPerson = Person & { readonly pubkey: string };

/** Begins what belongs to the account. A visitor may sign in, or a person change accounts, and stay the same person here. */
export function whileSignedIn<Parts>(
  person: Person,
  begin: (signedIn: SignedInPerson) => Parts,
): { readonly current: Parts | null } {
  let here: { readonly pubkey: string; readonly life: Life; readonly parts: Parts } | null = null;

  function update(): void {
    const { pubkey } = person;
    if (!person.current() || pubkey === (here?.pubkey ?? null)) return;
    void here?.life.close();
    const life = createLife();
    here = pubkey === null ? null : { pubkey, life, parts: begin({ ...person, ...life, pubkey }) };
  }

  person.onClose(person.account.onChange(update));
  person.onClose(() => here?.life.close());
  update();
  return {
    get current() {
      return here?.parts ?? null;
    },
  };
}
