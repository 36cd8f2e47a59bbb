/** A window, and the size of the text in it, in CSS pixels. */
export type WindowSize = { readonly width: number; readonly height: number; readonly text: number };

/** What fits together with the pictures of a call. */
export type CallFit = {
  /** The chat stands beside them. */
  readonly chat: boolean;
  /** The pictures would cover the conversation: they or the chat fill the room. */
  readonly oneAtATime: boolean;
  /** A phone, or a window as small: so it is without pictures, too. */
  readonly isPhone: boolean;
  /** How the call is shown can be chosen in the room's bar. */
  readonly views: boolean;
  /** Of the list of rooms, only their rounds. */
  readonly onlyRounds: boolean;
};

/** Narrower windows have no columns, and telephones that lie on their side no height for them. */
const LEAST_WIDTH = 900;
const LEAST_HEIGHT = 541;

const PHONE_WIDTH = 700;
const PHONE_LENGTH = 1024;

/** In the size of the text: the larger that is, the less fits. */
const WITH_CHAT = 47.5;
const WITH_VIEWS = 59;
const WITH_ROOMS = 87.5;
/** In a window as high, some lines of the conversation can be read below the pictures. */
const HEIGHT_WITH_BOTH = 50;

export function fitCall({ width, height, text }: WindowSize): CallFit {
  const hasColumns = width >= LEAST_WIDTH;
  const chat = hasColumns && height >= LEAST_HEIGHT && width >= WITH_CHAT * text;
  const isOnItsSide = width > height && height < LEAST_HEIGHT && width <= PHONE_LENGTH;
  const isPhone = width <= PHONE_WIDTH || isOnItsSide;
  return {
    chat,
    oneAtATime: isPhone || (!chat && height < HEIGHT_WITH_BOTH * text),
    isPhone,
    views: chat && width >= WITH_VIEWS * text,
    onlyRounds: hasColumns && width < WITH_ROOMS * text,
  };
}

export const windowSize = ({ innerWidth, innerHeight, document }: Window): WindowSize => ({
  width: innerWidth,
  height: innerHeight,
  text: Number.parseFloat(getComputedStyle(document.documentElement).fontSize),
});
