import type { ChatArtItem } from '../catalogue.ts';

/** Takes what was chosen, or throws the sentence that says why it cannot. */
type Take<Chosen> = (chosen: Chosen) => void;

export type ReactionRequest = {
  /** What the picker stands beside. */
  readonly anchor: HTMLElement;
  /** Gets the focus when the picker closes. */
  readonly backTo: HTMLElement;
  readonly pick: Take<string>;
};

export type ComposerRequest = ReactionRequest & {
  /** Stays in sight, and can be used all the while. */
  readonly form: HTMLFormElement;
  readonly add: Take<ChatArtItem>;
};
