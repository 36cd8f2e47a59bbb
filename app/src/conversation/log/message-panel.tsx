import { Component } from 'preact';
import type { IconName } from '../../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import type { ChatArtPicker } from '../../chat-art/chat-art-picker.ts';
import { Emoji } from '../../emoji/emoji.tsx';
import { ButtonWords } from '../button-words.tsx';
import type { MessageActions } from '../send/message-actions.ts';
import type { MessageRow } from './log-model.ts';

export type PanelRequest = {
  /** What it stands beside, unless it was asked for with the pointer. */
  readonly anchor: HTMLElement;
  readonly pointer?: { readonly x: number; readonly y: number };
  readonly isForReaction: boolean;
};

/** With what one can react. */
export type ReactionChoices = {
  /** Those that are at hand, with hands in the person's colour. */
  quick(): readonly string[];
  readonly openAll: ChatArtPicker['openReaction'];
};

type PanelProps = {
  readonly row: MessageRow;
  readonly request: PanelRequest;
  readonly actions: MessageActions;
  readonly reactions: ReactionChoices;
  copy(): void;
  onClose(): void;
};

type ControlsProps = {
  readonly name: string;
  /** The pointer alone must not put them into the way of the Tab key. */
  readonly hasFocus: boolean;
  readonly isOpen: boolean;
  open(request: PanelRequest): void;
};

/** On a message, while the pointer or the focus is on it. */
export function Controls({ name, hasFocus, isOpen, open }: ControlsProps) {
  const control = (isForReaction: boolean, tip: string, label: string, icon: IconName) => (
    <button
      class="icon-button"
      type="button"
      tabIndex={hasFocus ? 0 : -1}
      title={tip}
      aria-label={`${label} message from ${name}`}
      aria-haspopup="dialog"
      aria-expanded={isOpen}
      // the press itself closes an open panel, and its end must not open it again
      onPointerDown={({ currentTarget }) => currentTarget.toggleAttribute('data-closes', isOpen)}
      onClick={({ currentTarget }) =>
        currentTarget.hasAttribute('data-closes') || open({ anchor: currentTarget, isForReaction })
      }
    >
      <Icon name={icon} />
    </button>
  );
  return (
    <>
      {control(true, 'Add a reaction', 'React to', 'smile')}
      {control(false, 'Reply, react and more', 'Actions for', 'more')}
    </>
  );
}

/** What can be done with one message. Escape and a press beside it close it. */
export class MessagePanel extends Component<PanelProps> {
  #element: HTMLElement | null = null;

  override componentDidMount(): void {
    this.#element?.showPopover({ source: this.props.request.anchor });
    this.#element?.querySelector('button')?.focus({ preventScroll: true });
  }

  override render({ row, request, actions, reactions: choices, copy, onClose }: PanelProps) {
    const { pointer, isForReaction } = request;
    const { key, name, canChange, reactions } = row;
    const zap = actions.zapFor?.(row.participant);
    const pressed = new Set(reactions.filter((mark) => mark.mine).map(({ emoji }) => emoji));
    const item = (shown: string, spoken: string, run: () => void, danger = false) => (
      <button type="button" class={danger ? 'danger' : undefined} onClick={() => this.#run(run)}>
        <ButtonWords shown={shown} spoken={spoken} />
      </button>
    );
    return (
      <div
        class={pointer ? 'menu message-panel at-pointer' : 'menu message-panel'}
        style={pointer && { '--x': `${pointer.x}px`, '--y': `${pointer.y}px` }}
        popover="auto"
        role="dialog"
        aria-label={`Message from ${name}`}
        ref={(element) => {
          this.#element = element;
        }}
        onToggle={({ newState }) => newState === 'closed' && onClose()}
      >
        <fieldset class="reaction-choices" aria-label="Reactions">
          {choices.quick().map((emoji) => (
            <button
              type="button"
              aria-pressed={pressed.has(emoji)}
              aria-label={`${pressed.has(emoji) ? 'Remove' : 'Add'} ${emoji} reaction`}
              onClick={() => this.#run(() => actions.react(key, emoji))}
            >
              <Emoji text={emoji} />
            </button>
          ))}
          <button type="button" aria-label="More emoji reactions" onClick={() => this.#run(this.#openAll)}>
            <Icon name="plus" />
          </button>
        </fieldset>
        {!isForReaction && (
          <>
            {item('Reply', `Reply to ${name}`, () => actions.reply(key))}
            {item('Copy text', 'Copy text', copy)}
            {actions.giveTask && item('Send as task', 'Send as task', () => actions.giveTask?.(key, false))}
            {actions.giveTask && item('Summarise this', 'Summarise this', () => actions.giveTask?.(key, true))}
            {zap && item('Zap', `Zap whoever runs ${name}`, zap)}
            {canChange && item('Edit message', 'Edit this message', () => actions.edit(key))}
            {canChange && item('Retract message', 'Retract this message', () => actions.retract(key), true)}
          </>
        )}
      </div>
    );
  }

  readonly #openAll = () => {
    const { request, row, actions, reactions } = this.props;
    // what was pressed goes away with the pointer
    const message = request.anchor.closest('.msg') as HTMLElement;
    const anchor = message.querySelector('.bubble') as HTMLElement;
    void reactions.openAll({ anchor, backTo: message, pick: (emoji) => void actions.react(row.key, emoji) });
  };

  /** Closed first, since it gives the focus back, and what was chosen may want it. */
  #run(action: () => void): void {
    this.#element?.hidePopover();
    action();
  }
}
