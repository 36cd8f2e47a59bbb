import type { Profile } from './profile.ts';
import { type ProfileLookupNeeds, ProfileLookups } from './profile-lookups.ts';

/** The public profile of one person, such as the account at this window. */
export class PublicProfileLookup {
  readonly #needs: ProfileLookupNeeds;
  #selected: { readonly pubkey: string; readonly lookups: ProfileLookups } | null = null;
  #checksAddress = false;

  constructor(needs: ProfileLookupNeeds) {
    this.#needs = needs;
  }

  /** Null for nobody. Selecting the same person again goes on after a pause. */
  select(pubkey: string | null): void {
    if (pubkey !== (this.#selected?.pubkey ?? null)) {
      this.#selected?.lookups.close();
      this.#selected = pubkey === null ? null : { pubkey, lookups: new ProfileLookups(this.#needs) };
      this.#selected?.lookups.setNip05Automatic(this.#checksAddress);
    }
    this.#selected?.lookups.resume();
    if (pubkey !== null) this.#selected?.lookups.want([pubkey]);
  }

  get(pubkey: string): Profile | null {
    return this.#selected?.pubkey === pubkey ? this.#selected.lookups.get(pubkey) : null;
  }

  askAgain(): void {
    this.#selected?.lookups.askAgain();
  }

  pause(): void {
    this.#selected?.lookups.pause();
  }

  setNip05Automatic(on: boolean): void {
    this.#checksAddress = on;
    this.#selected?.lookups.setNip05Automatic(on);
  }
}
