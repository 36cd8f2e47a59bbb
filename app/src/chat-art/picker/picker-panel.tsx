/*
 * Runs the picker: it holds the tab, the search and its results, and hands what is chosen to the
 * request it was opened with. Changes to the search go through `#look`, which finds the emoji
 * anew, draws a first few and leaves the rest to a timer. Choices go through `#hand`, which turns
 * a refusal into a note. A request with `add` comes from the message box and gets tabs and
 * artwork; one without it is a reaction, which gets emoji alone and closes after one.
 */
import { Component } from 'preact';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { readSkinTone, saveSkinTone } from '../../emoji/skin-tone-setting.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { type ChatArtItem, searchChatArt } from '../catalogue.ts';
import { type EmojiChoice, type EmojiCollection, type EmojiSearch, findEmoji } from './emoji-choices.ts';
import { EmojiGrid } from './emoji-grid.tsx';
import { ArtPreview, MediaGrid } from './media-grid.tsx';
import { Collections, Filters, Tabs } from './picker-controls.tsx';
import type { PickerPlace } from './picker-place.ts';
import type { ComposerRequest, ReactionRequest } from './picker-request.ts';
import { artLine, emojiLine, PICKER_TABS, type PickerTab } from './picker-words.ts';
import { readRecentEmoji, rememberEmoji } from './recent-emoji.ts';

export type PickerPanelProps = {
  readonly store: DeviceStore;
  readonly clock: Clock;
  readonly request: ReactionRequest | ComposerRequest;
  readonly place: PickerPlace;
  /** Escape, a press beside it, or its own button. */
  close(): void;
};

type PanelState = {
  readonly tab: PickerTab;
  readonly search: EmojiSearch;
  /**
   * Belongs to `search`: whoever sets one must set the other, as the constructor and `#look` do.
   */
  readonly choices: readonly EmojiChoice[];
  /** So many of them are drawn. */
  readonly shown: number;
  /** Where there is little room, these two come on request. */
  readonly hasField: boolean;
  readonly hasCollections: boolean;
  /** What came of the last choice. */
  readonly note: string | null;
  /** Shown large, with what gets the focus afterwards. */
  readonly preview: { readonly item: ChatArtItem; readonly card: HTMLElement } | null;
};

const LONGEST_QUERY = 80;
/** So many emoji are drawn; the next come when the last are nearly in sight. */
const PAGE = 240;
/**
 * Measured from the bottom edge of what is in sight to the end of the list.
 */
const NEARLY_PIXELS = 180;
/** More than can be seen at once. Whoever types waits for no others. */
const IN_SIGHT = 90;

export class PickerPanel extends Component<PickerPanelProps, PanelState> {
  #choices: HTMLElement | null = null;
  /**
   * Calls off the pending draw. It does nothing until one is planned, so it can be called at any
   * time.
   */
  #stopDrawing = () => {};

  constructor(props: PickerPanelProps) {
    super(props);
    // The tone outlasts the panel; the rest of the search starts afresh each time.
    const tone = readSkinTone(props.store);
    const search: EmojiSearch = { collection: 'familiar', query: '', category: '', tone, recents: [] };
    const closed = { hasField: false, hasCollections: false, note: null, preview: null };
    this.state = { ...closed, tab: 'emoji', search, choices: findEmoji(search), shown: IN_SIGHT };
    this.#drawRest();
  }

  override componentWillUnmount(): void {
    // Otherwise the timer could set the state of a panel that is gone.
    this.#stopDrawing();
  }

  #drawRest(): void {
    // A draw still pending from the last search would enlarge the new list too early.
    this.#stopDrawing();
    // A delay of 0 lets the browser handle what is waiting, such as the next key, before the
    // larger list is drawn.
    this.#stopDrawing = this.props.clock.later(() => this.setState({ shown: PAGE }), 0);
  }

  /** Looks for something else. */
  readonly #look = (change: Partial<EmojiSearch>) => {
    // Preact applies `setState` later, so this reads the search as last drawn. Two calls in one
    // handler would lose the first change; callers therefore pass everything in one.
    const search = { ...this.state.search, ...change };
    this.setState({ search, choices: findEmoji(search), shown: IN_SIGHT, note: null, preview: null });
    this.#drawRest();
    // The section stays in place between searches and would keep its old scroll position. Before
    // the first drawing there is no element yet.
    this.#choices?.scrollTo(0, 0);
  };

  /**
   * Collection and tone are kept for the return to the emoji. Both state changes end up in one
   * redraw.
   */
  readonly #select = (tab: PickerTab) => {
    this.setState({ tab });
    this.#look({ query: '', category: '' });
  };

  readonly #chooseCollection = (collection: EmojiCollection) => {
    this.setState({ hasCollections: false });
    // Recents are read here and not while choosing, so the list does not shift under the pointer;
    // a newly used emoji shows up when a collection is next chosen.
    this.#look({ collection, query: '', category: '', recents: readRecentEmoji(this.props.store) });
  };

  /**
   * `currentTarget` is taken out at once because the event no longer has it when the callback
   * runs.
   */
  readonly #toggleField = ({ currentTarget }: { readonly currentTarget: HTMLElement }) => {
    const hasField = !this.state.hasField;
    // The field exists only after the redraw, hence the callback. When it has just been folded
    // away, nothing is found and nothing gets the focus.
    this.setState({ hasField }, () => currentTarget.closest('.picker')?.querySelector('input')?.focus());
    // A query left behind would go on filtering with no field to show it.
    if (!hasField) this.#look({ query: '' });
  };

  /**
   * Goes up by whole pages: 240, 480, 720. A new search starts again from the small number.
   */
  readonly #showMore = () => this.setState({ shown: this.state.shown + PAGE });

  readonly #chooseEmoji = ({ emoji, name }: EmojiChoice) => {
    const { request, store, close } = this.props;
    // When refused, the panel stays open with the reason, and the emoji does not count as recent.
    if (!this.#hand(() => request.pick(emoji))) return;
    rememberEmoji(store, emoji);
    // A draft can take several emoji, so the panel stays; a reaction is one, so it closes.
    if ('add' in request) this.setState({ note: `${name} added to your draft.` });
    else close();
  };

  readonly #add = (item: ChatArtItem) => {
    const { request, close } = this.props;
    // Closes only once the item was taken; a refusal leaves the panel open with its note.
    if ('add' in request && this.#hand(() => request.add(item))) close();
  };

  /** Whether it was taken. */
  #hand(take: () => void): boolean {
    // Catches what is thrown before `take` returns; a promise that fails later would count as
    // taken.
    try {
      take();
      return true;
    } catch (error) {
      // Ends the preview too, so that the choices can be used again beside the note.
      this.setState({ note: messageOf(error), preview: null });
      return false;
    }
  }

  readonly #endPreview = () => {
    // Read before the state is cleared, since the callback still needs the card.
    const { preview } = this.state;
    // The choices are inert while the preview is open, and an inert button cannot take the focus.
    // So the focus waits for the redraw.
    this.setState({ preview: null }, () => preview?.card.focus());
  };

  override render({ request, place, clock, close }: PickerPanelProps, state: PanelState) {
    const { tab, search, choices, shown, hasField, hasCollections, preview } = state;
    const { left, top, width, height, isCompact, isPhone } = place;
    const words = PICKER_TABS[tab];
    const isEmoji = tab === 'emoji';
    // Artwork is searched at each drawing and not kept in the state, unlike the emoji.
    const art = isEmoji ? [] : searchChatArt(search.query, kindOf(tab));
    // The count ignores the short first drawing: with 150 found and 90 drawn, the larger number
    // 240 gives "150 emoji." at once, with no passing hint to scroll.
    const line = isEmoji
      ? emojiLine(choices.length, Math.max(shown, PAGE), search.collection === 'recents' && search.query === '')
      : artLine(art.length, kindOf(tab));
    return (
      <div
        class="picker"
        popover="manual"
        role="dialog"
        aria-label={words.label}
        style={`left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`}
      >
        <div class="picker-head">
          {'add' in request ? <Tabs tab={tab} select={this.#select} /> : <h2>React with an emoji</h2>}
          {isCompact && isEmoji && (
            <button
              class="icon-button"
              type="button"
              title="Choose an emoji collection"
              aria-label="Emoji collections"
              aria-expanded={hasCollections}
              onClick={() => this.setState({ hasCollections: !hasCollections })}
            >
              <Icon name="menu" />
            </button>
          )}
          {isPhone && (
            <button
              class="icon-button"
              type="button"
              title="Search artwork"
              aria-label="Search artwork"
              aria-expanded={hasField}
              onClick={this.#toggleField}
            >
              <Icon name="search" />
            </button>
          )}
          <button
            class={isPhone ? 'icon-button' : 'link-button'}
            type="button"
            aria-label={words.close}
            onClick={close}
          >
            {isPhone ? <Icon name="close" /> : 'Close'}
          </button>
        </div>
        {(!isPhone || hasField) && (
          <input
            // another tab or collection begins with an empty field
            key={isEmoji ? search.collection : tab}
            type="search"
            maxLength={LONGEST_QUERY}
            aria-label={words.search}
            placeholder={words.hint}
            inert={preview !== null}
            onInput={({ currentTarget: { value: query } }) => this.#look({ query, ...(query && { category: '' }) })}
          />
        )}
        {isEmoji && (!isCompact || hasCollections) && (
          <Collections chosen={search.collection} choose={this.#chooseCollection} />
        )}
        {isEmoji && !isCompact && (
          <Filters
            search={search}
            chooseCategory={(category) => this.#look({ category })}
            chooseTone={(tone) => {
              // Saved for the next panel, whose constructor reads it; `#look` then applies it to
              // this one.
              saveSkinTone(this.props.store, tone);
              this.#look({ tone });
            }}
          />
        )}
        <section
          class="choices"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
          tabIndex={0}
          aria-label="Artwork choices"
          inert={preview !== null}
          ref={(element) => {
            // Becomes null when the section goes, which is why `#look` asks with `?.`.
            this.#choices = element;
          }}
          onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
            // With a height of 2000, scrolled to 1400 and 450 in sight, 150 pixels remain: fewer
            // than 180, so more are drawn.
            const isNearEnd = scrollHeight - scrollTop - clientHeight < NEARLY_PIXELS;
            // Stops once everything is drawn, or the number would grow with each scroll at the
            // end. Artwork has no pages.
            if (isEmoji && isNearEnd && choices.length > shown) this.#showMore();
          }}
        >
          {isEmoji ? (
            <EmojiGrid choices={choices} shown={shown} choose={this.#chooseEmoji} showMore={this.#showMore} />
          ) : (
            <MediaGrid
              items={art}
              clock={clock}
              add={this.#add}
              preview={(item, card) => this.setState({ preview: { item, card } })}
            />
          )}
        </section>
        <p class="hint" role="status">
          {state.note ?? line}
        </p>
        {preview && <ArtPreview item={preview.item} add={this.#add} back={this.#endPreview} />}
      </div>
    );
  }
}

/**
 * Meant for the two artwork tabs: 'emoji' would give 'sticker' as well, so `render` asks only when
 * another tab is open.
 */
const kindOf = (tab: PickerTab) => (tab === 'gifs' ? 'gif' : 'sticker');
