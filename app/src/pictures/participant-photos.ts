import { parseLogoRecord } from '../../../lib/chat/logo-image.ts';
import { isHexKey } from '../../../lib/check.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { RecentMap } from '../../../lib/recent-map.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import type { PersonStore } from '../records/stores.ts';

/** The photos that a person sets for others. They never leave this device. */
export interface ParticipantPhotos {
  /** As somebody sees them who may be in each room under another key. The same object until it changes. */
  get(viewer: string, participant: string): StillImage | null;
  /** Null takes the photo away. Throws the sentence to show. */
  save(viewer: string, participant: string, photo: StillImage | null): void;
  onChange(listener: () => void): () => void;
}

const PHOTO = 'quendle.participant-photo.v1.';
const MOST_IN_MEMORY = 64;

export function createParticipantPhotos(store: PersonStore): ParticipantPhotos {
  const listeners = createListeners('participant photos');
  /** Each holds for as long as its record says the same: checking a photo takes longer than reading its text. */
  const checked = new RecentMap<string, { readonly text: string; readonly photo: StillImage | null }>(MOST_IN_MEMORY);

  return {
    get(viewer, participant) {
      const record = recordOf(viewer, participant);
      const text = record && store.get(record);
      if (!text) return null;
      const known = checked.get(record);
      if (known?.text === text) return known.photo;
      const photo = parseLogoRecord(parseJson(text));
      checked.set(record, { text, photo });
      return photo;
    },
    save(viewer, participant, photo) {
      const record = recordOf(viewer, participant);
      if (!record) throw new Error('Choose another participant.');
      if (photo && !parseLogoRecord(photo)) throw new Error('Choose a valid photo.');
      if (photo) store.set(record, JSON.stringify(photo));
      else store.remove(record);
      listeners.tell();
    },
    onChange: listeners.add,
  };
}

const recordOf = (viewer: string, participant: string): string | null =>
  isHexKey(viewer) && isHexKey(participant) && viewer !== participant ? `${PHOTO}${viewer}.${participant}` : null;
