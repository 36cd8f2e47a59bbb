import { isHexKey } from '../../../lib/check.ts';

/** One kind of record that this device keeps. */
export type KeptRecord = {
  /** Whose record it is. `person`: each persona has their own. */
  readonly of: 'device' | 'person';
  /** Whether it belongs to a room. Then the room's id stands in its name, and it goes when the room is forgotten. */
  readonly room?: true;
  /**
   * Whether it goes when the storage is full, so that keys and messages can be kept. Relays tell it again, and it has no second
   * copy.
   */
  readonly mayGo?: true;
  /**
   * Whether it counts as never written when it cannot be read, because it is chosen or told anew. For any other record, such as a
   * key, the caller hears that it cannot be opened: a new one in its place would end it for good.
   */
  readonly mayBeReplaced?: true;
  /** Whether earlier versions kept it in one place for all personas. */
  readonly wasShared?: true;
  /** Whether it ends with the window, and no other window sees it. */
  readonly inWindow?: true;
  readonly why: string;
};

/** The beginning of the records of rooms that stand in the list. */
export const SAVED_ROOM = 'quendle.room.';

/**
 * Everything that this page keeps in the browser's storage, by its name. After a name that ends with a dot stands what the
 * record is about. What has no row cannot be written.
 *
 * The sign-in library (`obrin:login.`), the boards page (`plosket`) and the second copy (`quendle-copy.`) keep records of their
 * own beside these. What a window keeps for itself beside a person's records ends with it, and needs no row.
 */
export const RECORDS: Readonly<Record<string, KeptRecord>> = {
  'quendle.textSize': { of: 'device', mayBeReplaced: true, why: 'a choice for all people here' },
  'quendle:emoji:recents': { of: 'device', mayBeReplaced: true, why: 'the emoji that were chosen last' },
  'quendle:emoji:skinTone': { of: 'device', mayBeReplaced: true, why: 'the colour that was chosen for hands' },
  'quendle.relays.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'the relays that were chosen here, for all rooms or for one',
  },
  'quendle.room-relays-fixed.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'the relays on which the people of a room meet',
  },
  'quendle.room-routes.v1': { of: 'device', why: 'that rooms may go over a relay of the person’s own, not which' },
  'quendle.standalone-vurn.v1': { of: 'device', mayBeReplaced: true, why: 'a relay of the person’s that stands alone' },
  'quendle.circle.v1': { of: 'device', mayBeReplaced: true, why: 'which relays are boxes of the person’s circle' },
  'quendle.account-network.v1': { of: 'device', why: 'whether public relays may be used' },
  'quendle.mls-coordinated-vault.revision': {
    of: 'device',
    mayBeReplaced: true,
    why: 'a text that changes with the keys for private groups',
  },
  'quendle.mls-invitation.local-installation.v1': {
    of: 'device',
    why: 'the mark of this browser: without it each private group counts as a copy, and can’t go on',
  },
  'quendle.rendezvous-vault.revision': {
    of: 'device',
    mayBeReplaced: true,
    why: 'a text that changes with the key by which private groups agree on keys',
  },
  'quendle.profiles.enabled': { of: 'device', why: 'whether public profiles are looked up' },
  'quendle.nip05.verify': { of: 'device', why: 'whether domains are asked about their people' },
  'quendle.file-storage.v1': { of: 'device', mayBeReplaced: true, why: 'the file server that was chosen' },
  'quendle.lasting-storage.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'when the browser was last asked to keep all this on a full disk',
  },
  'quendle.call-relay.v1': { of: 'device', why: 'the relay that the person runs or rents for calls, with its login' },
  'quendle.call-stun.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'the servers that tell calls where this device is',
  },
  'quendle.new-room-stun.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'the servers that tell calls where devices are, for all members of rooms that are started here',
  },
  'quendle.hide-ip.v1': { of: 'device', why: 'whether others on a call learn where this device is' },
  'quendle.agents-hear': { of: 'device', why: 'whether programs in a room hear its calls' },
  'quendle.call.micOnJoin': { of: 'device', why: 'whether the microphone is on when the person joins a call' },
  'quendle.call.voicePreset': { of: 'device', why: 'how the person sounds on calls' },
  'quendle.call.micDeviceId': { of: 'device', mayBeReplaced: true, why: 'the microphone that was chosen for calls' },
  'quendle.call.cameraDeviceId': { of: 'device', mayBeReplaced: true, why: 'the camera that was chosen for calls' },
  'quendle.call.speakerDeviceId': { of: 'device', mayBeReplaced: true, why: 'the speaker that was chosen for calls' },
  'quendle.mirror-self': { of: 'device', mayBeReplaced: true, why: 'whether the person sees their camera mirrored' },
  'quendle.public-call-relays.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'whether public call relays are looked for, and the last that worked',
  },
  'quendle.call-view': { of: 'device', mayBeReplaced: true, why: 'how people on a call are shown' },
  'quendle.call-self-corner': { of: 'device', mayBeReplaced: true, why: 'the corner with the person’s own picture' },
  'quendle.call-hide-self': { of: 'device', mayBeReplaced: true, why: 'whether a call hides the person’s own picture' },
  'quendle.call-hide-no-video': { of: 'device', mayBeReplaced: true, why: 'whether a call hides people without video' },
  'quendle.call-chat-panel': { of: 'device', mayBeReplaced: true, why: 'whether the chat stands beside a call' },
  'quendle.call-chat-divider': { of: 'device', mayBeReplaced: true, why: 'how wide the chat is beside a call' },
  'quendle.room-board-chat.v1': { of: 'device', mayBeReplaced: true, why: 'how much of the chat stands below a board' },
  'quendle.call.effectMode': { of: 'device', mayBeReplaced: true, why: 'what stands behind the person on camera' },
  'quendle.call.blurStrength': { of: 'device', mayBeReplaced: true, why: 'how strong the blur behind the person is' },
  'quendle.call.background': { of: 'device', mayBeReplaced: true, why: 'the picture behind the person on camera' },
  'quendle.fish.enabled': { of: 'device', mayBeReplaced: true, why: 'whether fish swim behind the person on camera' },
  'quendle.camera.framing': { of: 'device', mayBeReplaced: true, why: 'whether the camera follows the person' },
  'quendle.call.facePrivacy': { of: 'device', why: 'whether a drawing takes the place of the whole camera picture' },
  'quendle.delivery-receipts': { of: 'device', why: 'whether senders hear that their messages have arrived' },
  'quendle.send-delay': { of: 'device', mayBeReplaced: true, why: 'how long a message can be undone' },
  'quendle.notifications.enabled': { of: 'device', mayBeReplaced: true, why: 'whether this device notifies at all' },
  'quendle.notifications.showText': { of: 'device', mayBeReplaced: true, why: 'whether notices tell what was written' },
  'quendle.zen-bell': { of: 'device', mayBeReplaced: true, why: 'whether notices are heard' },
  'quendle.desktop-bell': { of: 'device', mayBeReplaced: true, why: 'whether notices are heard, in earlier versions' },
  'quendle.last-nostr-account': {
    of: 'device',
    mayBeReplaced: true,
    why: 'who was here last: a new window begins with them',
  },
  'quendle.last-nostr-method': { of: 'device', mayBeReplaced: true, why: 'how the last account here was signed in' },
  'quendle.forgetting': { of: 'device', why: 'that all records here are being removed' },
  'quendle.personas.v1': { of: 'device', why: 'whether each persona has their own records' },
  'quendle.records-divided.v1': { of: 'device', why: 'whether each persona has what earlier versions kept for all' },
  'quendle.destructed.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'that rooms have destroyed themselves, not which',
  },
  'quendle.meeting-code.v1.': { of: 'device', why: 'a code whose link leads to a room, and the way to end it' },
  'quendle.meeting-code-retire.v1': { of: 'device', why: 'ends codes that must lead nowhere any more' },
  'quendle.archive-streams.v1.': {
    of: 'device',
    room: true,
    mayBeReplaced: true,
    why: 'finds what the archive holds, which all people here share',
  },

  'quendle.name': { of: 'person', mayBeReplaced: true, why: 'what a guest is called in rooms' },
  'quendle.name-of.': { of: 'person', mayBeReplaced: true, why: 'what an account is called in rooms' },
  'quendle.name-taken': { of: 'person', mayBeReplaced: true, why: 'which account the guest with the name has' },
  'quendle.name-lent': {
    of: 'person',
    mayBeReplaced: true,
    why: 'whose name earlier versions find as that of a guest',
  },
  'quendle.participant.v1': { of: 'person', why: 'the key of a person who goes into rooms by name alone' },
  'quendle.room-participant.v1.': { of: 'person', room: true, why: 'a visitor’s key, where it is not their usual one' },
  'quendle.own-room-profile.v1.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'the person’s signed public profile, as rooms get it',
  },
  'quendle.participant-photo.v1.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'the photo that the person set for another one, whose key stands last',
  },
  'quendle.volume.v1.': { of: 'person', mayBeReplaced: true, why: 'how loud a member is, whose key stands last' },
  'quendle.nostr-people-inbox.v1.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'whether private messages are read on this device',
  },
  'quendle.bookmarks.': { of: 'person', why: 'the person’s rooms on all devices; for good, that one was forgotten' },
  'quendle.boards-page.v1': {
    of: 'person',
    mayBeReplaced: true,
    why: 'whether Boards shows the person’s own boards or their tasks',
  },
  'quendle.board-context.v1.': { of: 'person', why: 'the chat to which a board belongs' },
  'quendle.room-boards.v1.': { of: 'person', room: true, why: 'the boards that members have shared with the chat' },
  'quendle.invitation-owner.v1.': { of: 'person', why: 'the keys that serve and end an invitation, named by its id' },
  'quendle.admission-kept.v1.': { of: 'person', why: 'the room to which an invitation led' },
  'quendle.admission.v1.': {
    of: 'person',
    inWindow: true,
    mayBeReplaced: true,
    why: 'the room to which an invitation led, while the window is open',
  },
  'quendle.chats-as-guest.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'private chats that were offered there to the guest who the person was',
  },
  'quendle.invited.v1.': { of: 'person', room: true, why: 'the people whom the person has invited there by name' },
  'quendle.rotated-room.v1.': { of: 'person', why: 'access by the hand of a room’s owner; for good, who that is' },

  'quendle.rendezvous.v1': { of: 'person', why: 'the key that stands on the person’s contact cards' },

  [SAVED_ROOM]: {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'the room in the list, its link, and how far it was read',
  },
  'quendle.destruct-heads-up.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'that the person was told that the room will soon destroy itself',
  },
  'quendle.channels-read.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'how far the conversations beside the room’s own were read',
  },
  'quendle.conversation.v1.': {
    of: 'person',
    room: true,
    inWindow: true,
    mayBeReplaced: true,
    why: 'the conversation of the room that was on screen last',
  },
  'quendle.asked-rooms.v1': {
    of: 'person',
    mayBeReplaced: true,
    why: 'the rooms at whose doors the person waits, for as long as members can answer',
  },
  'quendle.knock.v1.': { of: 'person', room: true, mayBeReplaced: true, why: 'whether guests wait to be let in' },
  'quendle.retired-links.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'the events by which earlier links of the room have ended, for relays that missed them',
  },
  'quendle.room-owner.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'the key by which an account keeps the room; its bookmark has it, too',
  },
  'quendle.account-heard.v1.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'when this device last knew whom the account’s other devices had removed',
  },
  'quendle.notification-scopes.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'what the person wants to hear of, in one room or in all',
  },
  'quendle.mute-until.v1.': { of: 'person', room: true, mayBeReplaced: true, why: 'how long a room is silent' },
  'quendle.told.v1': { of: 'person', mayBeReplaced: true, why: 'the messages of which the person was told just now' },
  'quendle.pinned-rooms.v1': { of: 'person', mayBeReplaced: true, why: 'the rooms that stand on top of the list' },
  'quendle.wirrel-pairing.v1': { of: 'person', why: 'the call-relay node that the person has paired' },
  'quendle.wirrel-sync.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'whether the person’s other devices have heard of their call-relay node',
  },
  'quendle.wirrel-rooms.v1': { of: 'person', mayBeReplaced: true, why: 'the call relays that members lend to rooms' },
  'quendle.wirrel-share.v1': {
    of: 'person',
    mayBeReplaced: true,
    why: 'the rooms of other members to which this computer lends its call relay',
  },
  'quendle.wirrel-consent.v1': {
    of: 'person',
    mayBeReplaced: true,
    why: 'the members whose call relays may learn where the person is',
  },
  'quendle.forgotten-room.v1.': { of: 'person', why: 'a room of which not everything is removed yet' },
  'quendle.blob-deletes.v1': { of: 'person', mayGo: true, why: 'leave to delete files on servers that were away' },
  'quendle.deletion-material.v1.': {
    of: 'person',
    why: 'deletes elsewhere what the person left in a room that is gone here',
  },
  'quendle.device.': { of: 'person', room: true, why: 'the device’s key in the room, and those for other accounts' },
  'quendle.credential.': { of: 'person', room: true, why: 'the pass for the room from another device of the person' },
  'quendle.own-credential.': { of: 'person', room: true, mayBeReplaced: true, why: 'pass from the person’s signer' },
  'quendle.own-seal.': { of: 'person', room: true, why: 'opens the copies of room keys that are meant for the pass' },
  'quendle.room-epoch.v2.': { of: 'person', room: true, why: 'the room’s present key, and those before it' },
  'quendle.message-keys.v1.': {
    of: 'person',
    room: true,
    why: 'one key of the room, under which this device keeps messages: the person can read them however often it changes',
  },
  'quendle.room-people.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'who was seen in the room: members who only read would miss its next key',
  },
  'quendle.quiet.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'when this device has sent last in a quiet room, and to which keys',
  },
  'quendle.cadence-lease.v1.': {
    of: 'person',
    room: true,
    why: 'the keys of a quiet room to which a home node sends in this device’s place',
  },
  'quendle.node-pair.v1.': { of: 'person', mayBeReplaced: true, why: 'the home node that the person owns' },
  'quendle.node-operation.v1.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'the request by which the node tells whether it has ended a room',
  },
  'quendle.node-close-pending.v1.': { of: 'person', room: true, why: 'the word that the room is over, for its node' },
  'quendle.node-room.v1.': { of: 'person', room: true, why: 'the keys of a room that lives on a home node' },
  'quendle.node-device.v1.': { of: 'person', room: true, why: 'the key by which a home node knows this device' },
  'quendle.pending.': { of: 'person', room: true, why: 'messages that no relay has yet' },
  'quendle.draft.v1.': { of: 'person', room: true, wasShared: true, why: 'the message that is being written' },
  'quendle.recording.v1.': {
    of: 'person',
    room: true,
    why: 'a recording of the room’s call that the person has nowhere else; its pieces lie among the large records',
  },
  'quendle.room-name.v1.': {
    of: 'person',
    room: true,
    wasShared: true,
    mayBeReplaced: true,
    why: 'what its members call the room',
  },
  'quendle.room-logo.v1.': {
    of: 'person',
    room: true,
    wasShared: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'the room’s picture',
  },
  'quendle.whole-spans.v1.': {
    of: 'person',
    room: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'the parts of the room’s history that need not be asked for again',
  },
  'quendle.reseed-turns.v1.': {
    of: 'person',
    room: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'when relays are asked again whether they have lost some of the room',
  },
  'quendle.channel-checks.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'the words that the person compared with another member',
  },
  'quendle.uploads.v1.': { of: 'person', room: true, wasShared: true, why: 'files on servers that can be deleted' },
  'quendle.room-relays.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'the relays that the room’s owner added for all members',
  },
  'quendle.room-storage.v1.': { of: 'person', room: true, mayBeReplaced: true, why: 'where the room keeps its files' },
  'quendle.storage-grants.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'leave to store the room’s files',
  },
  'quendle.delivered.v1.': {
    of: 'person',
    room: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'the people who have the person’s messages',
  },
  'quendle.delivery-acks.v1.': {
    of: 'person',
    room: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'what other members heard of their own messages',
  },
};

const ROW = new RegExp(
  `^(?:${Object.keys(RECORDS)
    .map((name) => name.replaceAll('.', '\\.') + (name.endsWith('.') ? '' : '$'))
    .join('|')})`,
);

/** The row of a record. Quick, since lists of rooms ask it for all names. */
export function rowOf(name: string): KeptRecord | undefined {
  const row = ROW.exec(name)?.[0];
  return row === undefined ? undefined : RECORDS[row];
}

/** The rooms, people and invitations in a record's name. */
export const keysIn = (name: string): readonly string[] => name.split(/[."]/).filter(isHexKey);
