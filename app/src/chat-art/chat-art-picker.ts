import type { Clock } from '../../../lib/flow/clock.ts';
import type { DeviceStore } from '../records/stores.ts';
import type { Status } from '../shell/status-line.ts';
import type { ComposerRequest, ReactionRequest } from './picker/picker-request.ts';

/** The picker in which the person chooses emoji, stickers and GIFs. */
export interface ChatArtPicker {
  /**
   * Opens the picker for a message. It stays open until a sticker or a GIF was chosen. The button that opened it closes it as
   * well.
   */
  openComposer(request: ComposerRequest): Promise<void>;
  /** Opens the picker for a reaction, which is one emoji. */
  openReaction(request: ReactionRequest): Promise<void>;
  close(): void;
}

export type PickerNeeds = {
  readonly store: DeviceStore;
  readonly clock: Clock;
  say(status: Status): void;
};

const NOT_OPENED = 'The emoji could not be opened. Try again.';

/** The window's one picker. Most of it is loaded with its first use. */
export function createChatArtPicker({ store, clock, say }: PickerNeeds): ChatArtPicker {
  let wanted: ReactionRequest | null = null;
  let closeShown = () => {};

  function close(): void {
    wanted = null;
    const closeThis = closeShown;
    closeShown = () => {};
    closeThis();
  }

  async function open(request: ReactionRequest | ComposerRequest): Promise<void> {
    close();
    wanted = request;
    try {
      const { showPicker } = await import('./picker/show-picker.tsx');
      // the person may have gone elsewhere meanwhile
      if (wanted === request && request.anchor.isConnected) closeShown = showPicker({ store, clock, request, close });
    } catch (error) {
      if (wanted === request) wanted = null;
      console.warn('The picker could not be opened:', error);
      say({ kind: 'problem', text: NOT_OPENED });
    }
  }

  return {
    openComposer: async (request) => (wanted?.anchor === request.anchor ? close() : open(request)),
    openReaction: open,
    close,
  };
}
