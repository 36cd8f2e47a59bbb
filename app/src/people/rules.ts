import type { Account, AccountContext } from '../account/account-context.ts';
import type { KnownPeople } from './known-people.ts';

/** What may be offered to somebody, and why not. */
export type InviteOptions = {
  readonly privateChat: InviteOption & { readonly existing: boolean };
  readonly room: InviteOption;
};
type InviteOption = { readonly enabled: boolean; readonly reason: string | null };

export type MessagingNeeds = {
  readonly account: Pick<AccountContext, 'current' | 'remembered'>;
  readonly network: { readonly nostr: boolean };
  readonly known: Pick<KnownPeople, 'current' | 'isBlocked' | 'isContact'>;
  /** On a node of their own, people can chat with anybody. */
  ownsNode(): boolean;
};

/** Who may be called and invited from People. To write to somebody, their key is enough. */
export interface MessagingRules {
  /** The sentence to show, or null when they may. */
  whyCannotMessage(pubkey: string): string | null;
  /** Whether they may once one of the two has the other's contact card. */
  needsCard(pubkey: string): boolean;
  /** `hasChat`: the two have a private chat, or one has invited the other. */
  inviteOptions(pubkey: string, hasChat: boolean): InviteOptions;
}

export const SIGNED_OUT = 'Sign in with Nostr to message people.';
const CANNOT_SEAL = 'Your signer cannot encrypt, so it cannot start a private chat.';
const BLOCKED_HERE = 'Blocked on this device. Settings › Privacy lists who you have blocked.';
const BLOCKED_IN_SIGNER = 'You have blocked this person in Obrin.';
const NETWORK_OFF = 'Nostr networking is off. Switch it on in Settings first.';
const EXCHANGE_CARDS = 'Exchange contact cards first.';
const OR_PAIR_NODE = 'Pair your Quendle node in Settings › Calls to invite someone you don’t follow.';

const INVITE_SIGNED_OUT = 'Sign in with Nostr to invite people.';
const CANNOT_INVITE = 'Your signer can’t encrypt, so it can’t start a private chat.';

export const canSeal = ({ signer }: Account): boolean =>
  signer.capabilities.canSignEvents && signer.capabilities.hasNip44;

export function createMessagingRules({ account, network, known, ownsNode }: MessagingNeeds): MessagingRules {
  const isSignedIn = () => account.remembered !== null;
  // one that is away may be back by then
  const signerCannot = () => account.current !== null && !canSeal(account.current);
  /** Of people whom nothing else keeps apart. */
  const whyNotYet = (pubkey: string) =>
    !network.nostr ? NETWORK_OFF : known.isContact(pubkey) ? null : EXCHANGE_CARDS;

  function whyCannotMessage(pubkey: string): string | null {
    if (!isSignedIn()) return SIGNED_OUT;
    if (signerCannot()) return CANNOT_SEAL;
    if (known.current?.blocks.has(pubkey)) return BLOCKED_HERE;
    if (known.isBlocked(pubkey)) return BLOCKED_IN_SIGNER;
    return whyNotYet(pubkey);
  }

  return {
    whyCannotMessage,
    needsCard: (pubkey) => whyCannotMessage(pubkey) === EXCHANGE_CARDS,
    inviteOptions(pubkey, hasChat) {
      const isBlocked = known.isBlocked(pubkey);
      const reason = !isSignedIn()
        ? INVITE_SIGNED_OUT
        : signerCannot()
          ? CANNOT_INVITE
          : isBlocked
            ? BLOCKED_HERE
            : null;
      const notYet = hasChat ? null : whyNotYet(pubkey);
      const byNode = ownsNode() ? null : `${EXCHANGE_CARDS} ${OR_PAIR_NODE}`;
      const obstacle = reason ?? (notYet === EXCHANGE_CARDS ? byNode : notYet);
      const option: InviteOption = { enabled: obstacle === null, reason: obstacle };
      return { privateChat: { existing: reason === null && hasChat, ...option }, room: option };
    },
  };
}
