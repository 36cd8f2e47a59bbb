/*
 * Draws the bar above a conversation: the way back, the person's avatar and name, call buttons and
 * up to two menus. It keeps no state; a press ends in a callback from the actions object that the
 * caller hands in. PersonBar passes most of its props on to moreMenu, so one call callback serves
 * both the bar and the menu. Both menus give MenuButton a function instead of a finished list, so
 * the invite options and the window width are read when that function runs, not when the bar is
 * drawn.
 */
import type { IconName } from '../../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuItem, type MenuSections } from '../../../../lib/ui/menu.tsx';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import type { PersonPicture } from '../../pictures/people-pictures.ts';
import type { InviteOptions } from '../rules.ts';

/** What can be done with the chosen person. What is missing has no control. */
export type PersonActions = {
  leave(): void;
  showInfo(): void;
  copyKey(): void;
  block(): void;
  openChat?: (() => void) | undefined;
  /**
   * The argument is true for video and false for voice. One callback stands for both, so the two
   * kinds cannot be offered separately.
   */
  call?: ((video: boolean) => void) | undefined;
  readonly invite?: InviteActions | undefined;
  checkWords?: (() => void) | undefined;
  /** Ways to exchange contact cards, where nothing else is missing for all that. */
  readonly cards: readonly CardItem[];
};

/**
 * A MenuItem can do without an icon, as the invite items below do. Here it is required, because
 * PersonInfo draws the same cards as rows and hands the icon straight to Icon.
 */
export type CardItem = Pick<MenuItem, 'label'> & { readonly icon: IconName; run(): void };

type InviteActions = {
  /** Worked out when the menu opens. */
  options(): InviteOptions;
  /**
   * Either way may be absent on its own. With both absent, the first section of the invite menu is
   * an empty list and only the cards remain.
   */
  toPrivateChat?: (() => void) | undefined;
  toRoom?: (() => void) | undefined;
};

type BarProps = {
  readonly pubkey: string;
  readonly name: string;
  readonly picture: PersonPicture | null;
  readonly isRequest: boolean;
  readonly isInfoOpen: boolean;
  /** Something is under way. */
  readonly isBusy: boolean;
  /** Why words cannot be compared with them. */
  readonly obstacle: string | null;
  readonly actions: PersonActions;
};

/** Stands above what the two have written, and says who it is. */
export function PersonBar({ pubkey, name, picture, isRequest, isInfoOpen, ...more }: BarProps) {
  const { leave, showInfo, call, invite, cards } = more.actions;
  return (
    <>
      <button
        class="icon-button to-list"
        type="button"
        aria-label="Back to people"
        title="Back to people"
        onClick={leave}
      >
        <Icon name="back" />
      </button>
      <PersonAvatar pubkey={pubkey} name={isRequest ? 'Somebody' : name} picture={picture} />
      <div class="room-names">
        <h1 id="peoplePaneTitle" tabIndex={-1}>
          <button class="link-button" type="button" aria-expanded={isInfoOpen} dir="auto" onClick={showInfo}>
            {name}
          </button>
        </h1>
        <p>{isRequest ? 'Message request' : 'Nostr messages'}</p>
      </div>
      {call && (
        <>
          <BarButton icon="phone" label="Voice call" press={() => call(false)} />
          <BarButton icon="video" label="Video call" press={() => call(true)} />
        </>
      )}
      {invite && <InviteMenu name={name} invite={invite} cards={cards} />}
      <MenuButton
        id="peopleMoreMenu"
        label={`More for ${name}`}
        class="icon-button"
        sections={() => moreMenu({ name, ...more })}
      >
        <Icon name="moreVert" />
      </MenuButton>
    </>
  );
}

type BarButtonProps = { readonly icon: 'phone' | 'video'; readonly label: string; press(): void };

const BarButton = ({ icon, label, press }: BarButtonProps) => (
  <button class="icon-button in-wide-bar" type="button" aria-label={label} title={label} onClick={press}>
    <Icon name={icon} />
  </button>
);

type InviteMenuProps = Pick<PersonActions, 'cards'> & { readonly name: string; readonly invite: InviteActions };

/**
 * The note about the Nostr message is given only while there are no cards; otherwise false is
 * spread, which adds no prop at all.
 */
const InviteMenu = ({ name, invite: { options, toPrivateChat, toRoom }, cards }: InviteMenuProps) => (
  <MenuButton
    id="peopleInviteMenu"
    label="Invite to Quendle"
    class="icon-button"
    {...(cards.length === 0 && { note: `${name} gets it as a Nostr message with a link to join.` })}
    sections={() => {
      // Asked for on each run of this function, so the line about an existing chat does not depend
      // on when the bar was last drawn.
      const { privateChat, room } = options();
      const chatLine = privateChat.existing ? 'You already have one. Open it.' : `Starts a Quendle chat with ${name}`;
      const roomLine = 'Choose one of your rooms';
      // A disabled item stays in the menu and shows its reason in place of the usual line. With
      // enabled false and no reason, the usual line remains.
      const item = (
        label: string,
        line: string,
        run: () => void,
        { enabled, reason }: InviteOptions['room'],
      ): MenuItem => ({
        label,
        run,
        disabled: !enabled,
        detail: enabled ? line : (reason ?? line),
      });
      return [
        [
          ...(toPrivateChat ? [item('A private chat', chatLine, toPrivateChat, privateChat)] : []),
          ...(toRoom ? [item('A room…', roomLine, toRoom, room)] : []),
        ],
        cards,
      ];
    }}
  >
    <Icon name="personAdd" />
  </MenuButton>
);

function moreMenu({
  name,
  isBusy,
  obstacle,
  actions,
}: Pick<BarProps, 'name' | 'isBusy' | 'obstacle' | 'actions'>): MenuSections {
  const { showInfo, openChat, call, checkWords, copyKey, block } = actions;
  // Read once per call, without listening for changes: at 599px the calls are listed, at 600px
  // they are not.
  const isSmall = window.matchMedia('(width < 600px)').matches;
  const calls: readonly MenuItem[] = call
    ? [
        { label: 'Voice call', icon: 'phone', run: () => call(false) },
        { label: 'Video call', icon: 'video', run: () => call(true) },
      ]
    : [];
  // Being busy and having an obstacle both disable the item, but only an obstacle is put into
  // words as its detail.
  const check: MenuItem | null = checkWords
    ? {
        label: 'Check words together',
        icon: 'shield',
        run: checkWords,
        disabled: isBusy || obstacle !== null,
        ...(obstacle && { detail: obstacle }),
      }
    : null;
  return [
    [
      { label: 'Contact info', icon: 'info', run: showInfo },
      ...(openChat ? [{ label: 'Open private chat', icon: 'chat', run: openChat } as const] : []),
      ...(isSmall ? calls : []),
    ],
    [...(check ? [check] : []), { label: 'Copy public key', icon: 'copy', run: copyKey }],
    [{ label: `Block ${name}`, icon: 'block', danger: true, run: block }],
  ];
}
