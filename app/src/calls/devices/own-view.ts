import type { DeviceStore } from '../../records/stores.ts';

/** Whether the person sees themselves as in a mirror. Others never do. */
export type OwnView = { readonly isMirrored: boolean; mirror(isMirrored: boolean): void };

const MIRROR_SELF = 'quendle.mirror-self';

/** The styles turn the picture. */
export function createOwnView(store: DeviceStore, { dataset }: HTMLElement): OwnView {
  const isMirrored = () => store.get(MIRROR_SELF) !== 'false';
  const show = () => {
    dataset.mirrorSelf = `${isMirrored()}`;
  };
  show();
  return {
    get isMirrored() {
      return isMirrored();
    },
    mirror(next) {
      store.set(MIRROR_SELF, `${next}`);
      show();
    },
  };
}
