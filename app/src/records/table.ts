import { isHexKey } from '../../../lib/check.ts';

/** One kind of record that this device keeps. */
export type KeptRecord = {
  /** `person`: each persona has their own. */
  readonly of: 'device' | 'person';
  /** Belongs to a room, whose id stands in its name, and goes when the room is forgotten. */
  readonly room?: true;
  /** Goes when the storage is full, so that keys and messages can be kept: relays tell it again. It has no second copy. */
  readonly mayGo?: true;
  /**
   * Counts as never written when it cannot be read: it is chosen or told anew. Whoever asks for any other record, such as a key,
   * hears that it cannot be opened, since what is written in its place would end it for good.
   */
  readonly mayBeReplaced?: true;
  /** Earlier versions kept it in one place for all personas. */
  readonly wasShared?: true;
  /** Ends with the window, and no other window sees it. */
  readonly inWindow?: true;
  readonly why: string;
};

/** Begins the name of a room that stands in the list. */
export const SAVED_ROOM = 'quendle.room.';

/**
 * Everything that this page keeps in the browser's storage, by its name. After a name that ends with a dot stands what the
 * record is about. What has no row cannot be written.
 *
 * The sign-in library (`obrin:login.`), the boards page (`plosket`) and the second copy (`quendle-copy.`) keep records of their
 * own beside these. What a window keeps for itself beside a person's records ends with it, and needs no row.
 */
export const RECORDS: Readonly<Record<string, KeptRecord>> = {
  'quendle.textSize': { of: 'device', mayBeReplaced: true, why: 'a choice for everybody here' },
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
  'quendle.standalone-vurn.v1': { of: 'device', mayBeReplaced: true, why: 'such a relay that stands by itself' },
  'quendle.circle.v1': { of: 'device', mayBeReplaced: true, why: 'which relays are boxes of the person’s circle' },
  'quendle.account-network.v1': { of: 'device', why: 'whether public relays may be used' },
  'quendle.mls-coordinated-vault.revision': {
    of: 'device',
    mayBeReplaced: true,
    why: 'another text after each change of keys for private groups',
  },
  'quendle.mls-invitation.local-installation.v1': {
    of: 'device',
    why: 'the mark of this browser: without it every private group counts as a copy, and can’t go on',
  },
  'quendle.rendezvous-vault.revision': {
    of: 'device',
    mayBeReplaced: true,
    why: 'another text after each change of the key by which private groups agree on keys',
  },
  'quendle.profiles.enabled': { of: 'device', why: 'whether public profiles are looked up' },
  'quendle.nip05.verify': { of: 'device', why: 'whether domains are asked about their people' },
  'quendle.file-storage.v1': { of: 'device', mayBeReplaced: true, why: 'the file server that was chosen' },
  'quendle.call-relay.v1': { of: 'device', why: 'the relay that the person runs or rents for calls, with its login' },
  'quendle.call-stun.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'the servers that tell calls where this device is',
  },
  'quendle.new-room-stun.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'the same, for everybody in rooms that are started here',
  },
  'quendle.hide-ip.v1': { of: 'device', why: 'whether others on a call learn where this device is' },
  'quendle.agents-hear': { of: 'device', why: 'whether programs in a room hear its calls' },
  'quendle.call.micOnJoin': { of: 'device', why: 'whether people are heard as soon as they join a call' },
  'quendle.call.voicePreset': { of: 'device', why: 'how the person sounds on calls' },
  'quendle.call.micDeviceId': { of: 'device', mayBeReplaced: true, why: 'the microphone that was chosen for calls' },
  'quendle.call.cameraDeviceId': { of: 'device', mayBeReplaced: true, why: 'the same of cameras' },
  'quendle.call.speakerDeviceId': { of: 'device', mayBeReplaced: true, why: 'the same of speakers' },
  'quendle.mirror-self': { of: 'device', mayBeReplaced: true, why: 'whether people see themselves as in a mirror' },
  'quendle.public-call-relays.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'whether public relays are looked for, and the last that worked',
  },
  'quendle.call-view': { of: 'device', mayBeReplaced: true, why: 'how people on a call are shown' },
  'quendle.call-self-corner': { of: 'device', mayBeReplaced: true, why: 'where one’s own picture lies' },
  'quendle.call-hide-self': { of: 'device', mayBeReplaced: true, why: 'whether it is left out' },
  'quendle.call-hide-no-video': { of: 'device', mayBeReplaced: true, why: 'whether people without a camera are' },
  'quendle.call-chat-panel': { of: 'device', mayBeReplaced: true, why: 'whether the chat stands beside a call' },
  'quendle.call-chat-divider': { of: 'device', mayBeReplaced: true, why: 'how wide it is there' },
  'quendle.room-board-chat.v1': { of: 'device', mayBeReplaced: true, why: 'how much of the chat stands below a board' },
  'quendle.call.effectMode': { of: 'device', mayBeReplaced: true, why: 'what becomes of the room behind the person' },
  'quendle.call.blurStrength': { of: 'device', mayBeReplaced: true, why: 'how much of it is blurred' },
  'quendle.call.background': { of: 'device', mayBeReplaced: true, why: 'the picture that takes its place' },
  'quendle.fish.enabled': { of: 'device', mayBeReplaced: true, why: 'whether fish swim through it' },
  'quendle.camera.framing': { of: 'device', mayBeReplaced: true, why: 'whether the camera follows the person' },
  'quendle.call.facePrivacy': { of: 'device', why: 'whether a drawing takes the place of all' },
  'quendle.delivery-receipts': { of: 'device', why: 'whether others hear that their messages have arrived' },
  'quendle.send-delay': { of: 'device', mayBeReplaced: true, why: 'how long a message can be undone' },
  'quendle.notifications.enabled': { of: 'device', mayBeReplaced: true, why: 'whether this device notifies at all' },
  'quendle.notifications.showText': { of: 'device', mayBeReplaced: true, why: 'whether notices tell what was written' },
  'quendle.zen-bell': { of: 'device', mayBeReplaced: true, why: 'whether they are heard' },
  'quendle.desktop-bell': { of: 'device', mayBeReplaced: true, why: 'the same, as earlier versions called it' },
  'quendle.last-nostr-account': {
    of: 'device',
    mayBeReplaced: true,
    why: 'who was here last: a new window begins with them',
  },
  'quendle.last-nostr-method': { of: 'device', mayBeReplaced: true, why: 'how they had signed in' },
  'quendle.forgetting': { of: 'device', why: 'that everything here is being removed' },
  'quendle.personas.v1': { of: 'device', why: 'whether each persona has their own records' },
  'quendle.records-divided.v1': { of: 'device', why: 'whether they also have what earlier versions kept for all' },
  'quendle.destructed.v1': {
    of: 'device',
    mayBeReplaced: true,
    why: 'that rooms have destroyed themselves, not which',
  },
  'quendle.meeting-code.v1.': {
    of: 'device',
    why: 'a code that leads to a room, which stands in it, and ends the code',
  },
  'quendle.meeting-code-retire.v1': { of: 'device', why: 'ends codes that must lead nowhere any more' },
  'quendle.archive-streams.v1.': {
    of: 'device',
    room: true,
    mayBeReplaced: true,
    why: 'finds what the archive holds, which all share',
  },

  'quendle.name': { of: 'person', mayBeReplaced: true, why: 'what others in rooms call them' },
  'quendle.participant.v1': { of: 'person', why: 'the key of who goes in by name alone' },
  'quendle.room-participant.v1.': { of: 'person', room: true, why: 'the same, where they were there with another key' },
  'quendle.own-room-profile.v1.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'their signed public profile, as rooms get it',
  },
  'quendle.participant-photo.v1.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'the photo that they set for somebody, who stands last',
  },
  'quendle.volume.v1.': { of: 'person', mayBeReplaced: true, why: 'how loud somebody is for them, who stands last' },
  'quendle.nostr-people-inbox.v1.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'whether private messages are read on this device',
  },
  'quendle.bookmarks.': { of: 'person', why: 'their rooms on all devices; for good, that one was forgotten' },
  'quendle.board-context.v1.': { of: 'person', why: 'the chat to which a board belongs' },
  'quendle.invitation-owner.v1.': { of: 'person', why: 'serves and ends an invitation, which stands in its name' },
  'quendle.admission-kept.v1.': { of: 'person', why: 'the room to which an invitation led' },
  'quendle.admission.v1.': {
    of: 'person',
    inWindow: true,
    mayBeReplaced: true,
    why: 'the same, so that nobody is asked twice while the window is open',
  },
  'quendle.invited.v1.': { of: 'person', room: true, why: 'whom they have invited there by name' },
  'quendle.rotated-room.v1.': { of: 'person', why: 'access by the hand of a room’s owner; for good, who that is' },

  'quendle.rendezvous.v1': { of: 'person', why: 'the key that stands on their contact cards' },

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
    why: 'that they were told of its coming self-destruct',
  },
  'quendle.channels-read.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'how far the conversations beside its own were read',
  },
  'quendle.conversation.v1.': {
    of: 'person',
    room: true,
    inWindow: true,
    mayBeReplaced: true,
    why: 'the one of its conversations that was on screen last',
  },
  'quendle.knock.v1.': { of: 'person', room: true, mayBeReplaced: true, why: 'whether guests wait to be let in' },
  'quendle.retired-links.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'the word that its earlier links have ended, for relays that missed it',
  },
  'quendle.room-owner.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'the key by which an account keeps the room; its bookmark has it, too',
  },
  'quendle.notification-scopes.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'of what they want to hear, in one room or in all',
  },
  'quendle.mute-until.v1.': { of: 'person', room: true, mayBeReplaced: true, why: 'how long a room is silent' },
  'quendle.told.v1': { of: 'person', mayBeReplaced: true, why: 'the messages of which they were told just now' },
  'quendle.pinned-rooms.v1': { of: 'person', mayBeReplaced: true, why: 'the rooms that stand above the others' },
  'quendle.wirrel-pairing.v1': { of: 'person', why: 'the call-relay node that they have paired' },
  'quendle.wirrel-sync.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'whether their other devices have heard of that node',
  },
  'quendle.wirrel-rooms.v1': { of: 'person', mayBeReplaced: true, why: 'the call relays that members lend to rooms' },
  'quendle.wirrel-share.v1': {
    of: 'person',
    mayBeReplaced: true,
    why: 'the rooms of others to which this computer lends its call relay',
  },
  'quendle.wirrel-consent.v1': {
    of: 'person',
    mayBeReplaced: true,
    why: 'whose call relays may learn where the person is',
  },
  'quendle.forgotten-room.v1.': { of: 'person', why: 'a room of which not everything is removed yet' },
  'quendle.blob-deletes.v1': { of: 'person', mayGo: true, why: 'leave to delete files on servers that were away' },
  'quendle.deletion-material.v1.': {
    of: 'person',
    why: 'deletes elsewhere what they left in a room that is gone here',
  },
  'quendle.device.': { of: 'person', room: true, why: 'the key with which this device speaks' },
  'quendle.credential.': { of: 'person', room: true, why: 'the pass from another device of the person' },
  'quendle.own-credential.': { of: 'person', room: true, mayBeReplaced: true, why: 'the pass from their signer' },
  'quendle.own-seal.': { of: 'person', room: true, why: 'opens the copies of room keys that are meant for the pass' },
  'quendle.room-epoch.v2.': { of: 'person', room: true, why: 'the room’s present key, and those before it' },
  'quendle.quiet.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'when this device has sent last in a quiet room, and to which keys',
  },
  'quendle.cadence-lease.v1.': {
    of: 'person',
    room: true,
    why: 'the keys there to which a home node sends in its place',
  },
  'quendle.node-pair.v1.': { of: 'person', mayBeReplaced: true, why: 'the home node that they own' },
  'quendle.node-operation.v1.': {
    of: 'person',
    mayBeReplaced: true,
    why: 'by which the node tells whether it has ended a room',
  },
  'quendle.node-close-pending.v1.': { of: 'person', room: true, why: 'their word that the room is over, for its node' },
  'quendle.node-room.v1.': { of: 'person', room: true, why: 'the keys of a room that lives on a home node' },
  'quendle.node-device.v1.': { of: 'person', room: true, why: 'by which the node knows this device there' },
  'quendle.pending.': { of: 'person', room: true, why: 'messages that no relay has yet' },
  'quendle.draft.v1.': { of: 'person', room: true, wasShared: true, why: 'what is being written' },
  'quendle.room-name.v1.': {
    of: 'person',
    room: true,
    wasShared: true,
    mayBeReplaced: true,
    why: 'what its people call it',
  },
  'quendle.room-logo.v1.': {
    of: 'person',
    room: true,
    wasShared: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'its picture',
  },
  'quendle.whole-spans.v1.': {
    of: 'person',
    room: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'what of its history need not be asked for again',
  },
  'quendle.reseed-turns.v1.': {
    of: 'person',
    room: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'when relays are asked again whether they have lost something of it',
  },
  'quendle.channel-checks.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'the words that were compared with somebody there',
  },
  'quendle.uploads.v1.': { of: 'person', room: true, wasShared: true, why: 'files on servers, to delete them there' },
  'quendle.room-relays.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'the relays that its owner added for everybody',
  },
  'quendle.room-storage.v1.': {
    of: 'person',
    room: true,
    mayBeReplaced: true,
    why: 'where the room keeps its files',
  },
  'quendle.storage-grants.v1.': { of: 'person', room: true, mayBeReplaced: true, why: 'leave to keep files there' },
  'quendle.delivered.v1.': {
    of: 'person',
    room: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'who has the person’s messages',
  },
  'quendle.delivery-acks.v1.': {
    of: 'person',
    room: true,
    mayGo: true,
    mayBeReplaced: true,
    why: 'what others heard of theirs',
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
