import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { isNewer } from '../../../../lib/nostr/event.ts';
import {
  parseRosterProfile,
  type ReadStillImage,
  type RosterProfile,
  type StillImage,
} from '../../../../lib/room/wire/roster-profile.ts';
import type { PersonStore } from '../../records/stores.ts';
import { readProfile } from './profile.ts';

/** `omitPhoto`: the person chose to share none. */
export type OwnProfile = RosterProfile & { readonly omitPhoto?: true };

/** What the person's rooms see of them: a photo of their own, none, or the picture of their public profile. */
export type PhotoChoice = StillImage | 'none' | 'public';

export type OwnProfileNeeds = {
  recordsOf(account: string): PersonStore;
  readonly clock: Clock;
  readonly readImage: ReadStillImage;
  /** A small copy of a picture that this device holds already. Nothing is downloaded for it. */
  cachedPhoto(address: string): Promise<StillImage | null>;
};

const keyOf = (account: string) => `quendle.own-room-profile.v1.${account}`;
const LONGEST_RECORD = 40_000;
const NO_PROFILE = 'A photo goes along with your public Nostr profile, and none was found yet.';

/** The accounts' own signed profiles, as they are shared with rooms. */
export class OwnProfileStore {
  readonly #needs: OwnProfileNeeds;
  /** The same object as long as the record is the same: views compare it. */
  #last: { readonly key: string; readonly text: string | null; readonly profile: OwnProfile | null } | null = null;

  constructor(needs: OwnProfileNeeds) {
    this.#needs = needs;
  }

  get(account: string): OwnProfile | null {
    const key = keyOf(account);
    const text = this.#textOf(account);
    if (this.#last?.key !== key || this.#last.text !== text) {
      this.#last = { key, text, profile: text === null ? null : this.#read(text, account) };
    }
    return this.#last.profile;
  }

  /** Throws the sentence that is shown. The same event may be saved again, to change the photo. */
  save(account: string, record: unknown, { omitPhoto = false }: { omitPhoto?: boolean | undefined } = {}): void {
    const profile = this.#check(record, account);
    if (!profile) throw new Error('Paste a signed kind 0 from this Nostr account.');
    const saved = this.get(account);
    if (saved && isNewer(saved.event, profile.event)) {
      throw new Error('This device has a newer signed profile from this account.');
    }
    this.#needs.recordsOf(account).set(keyOf(account), JSON.stringify({ ...profile, ...(omitPhoto && { omitPhoto }) }));
  }

  /** Another profile of the same person. What they chose to show with it stays. */
  renew(account: string, event: unknown): void {
    const { photo, omitPhoto } = this.get(account) ?? {};
    this.save(account, { event, photo }, { omitPhoto });
  }

  /** Throws the sentence that is shown. */
  choosePhoto(account: string, choice: PhotoChoice): void {
    const saved = this.get(account);
    if (!saved) throw new Error(NO_PROFILE);
    const photo = typeof choice === 'string' ? undefined : choice;
    this.save(account, { event: saved.event, photo }, { omitPhoto: choice === 'none' });
  }

  /** With the photo that goes along with it, unless the person chose none. */
  async forRoom(account: string): Promise<OwnProfile | null> {
    const saved = this.get(account);
    if (!saved || saved.photo || saved.omitPhoto) return saved;
    const picture = readProfile(saved.event)?.profile.picture;
    const photo = picture ? await this.#needs.cachedPhoto(picture) : null;
    const now = this.get(account);
    return now === saved && photo ? { event: saved.event, photo } : now;
  }

  #textOf(account: string): string | null {
    try {
      return this.#needs.recordsOf(account).get(keyOf(account));
    } catch {
      return null; // a record that cannot be read is no profile: the relays have it
    }
  }

  #read(text: string, account: string): OwnProfile | null {
    if (text.length > LONGEST_RECORD) return null;
    try {
      const record = JSON.parse(text);
      const profile = this.#check(record, account);
      return profile && { ...profile, ...(record.omitPhoto === true && { omitPhoto: true }) };
    } catch {
      return null;
    }
  }

  #check(record: unknown, account: string): RosterProfile | null {
    return parseRosterProfile(record, account, nowSeconds(this.#needs.clock), this.#needs.readImage);
  }
}
