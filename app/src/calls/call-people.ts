import { createListeners } from '../../../lib/flow/listeners.ts';
import { isPrivateChat } from '../../../lib/room/access/room-policy.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import { labelsInRoom } from '../conversation/log/person-label.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { CheckChip } from '../people/check-chip.tsx';
import { type CallTile, callTiles, type SharedScreen, sharedScreens } from './call-tiles.ts';
import type { OwnCall } from './own-call.ts';
import { type CallPictures, createCallPictures, type SentPicture } from './received/call-pictures.ts';
import { type CalledPerson, createCalledPerson } from './ring/outgoing-ring.ts';
import type { RoomCall } from './room-call.ts';
import type { Speaking } from './speaking/speaking.ts';

/** All members on the call that this device is on, wherever they are shown. */
export type CallPeople = {
  tiles(): readonly CallTile[];
  screens(): readonly SharedScreen[];
  /** The listener is told when a member speaks, came or went, or looks different. */
  onChange(listener: () => void): () => void;
};

/** How the people of the room look. */
export type PeoplePhotos = {
  of(participant: string): StillImage | null;
  onChange(listener: () => void): () => void;
};

/** Whether they are who they seem to be. */
export type PeopleChecks = {
  chipOf(participant: string): CheckChip | null;
  onChange(listener: () => void): () => void;
};

/** Whether the other person of a private chat has been there. Until then no call rings at theirs. */
export type ChatOpening = {
  readonly isOpened: boolean;
  onChange(listener: () => void): () => void;
};

export type CallPeopleNeeds = {
  readonly speaking: Speaking;
  readonly photos: PeoplePhotos;
  readonly checks: PeopleChecks;
  readonly opening: ChatOpening;
};

type Joined = {
  readonly own: OwnCall;
  readonly pictures: CallPictures;
  /** The other person of a private chat, while they are called. */
  readonly called: CalledPerson | null;
};

export function followCallPeople(
  room: OpenRoom,
  call: RoomCall,
  { speaking, photos, checks, opening }: CallPeopleNeeds,
): CallPeople {
  const { session, page } = room;
  const changes = createListeners();
  let joined: Joined | null = null;

  function follow(): void {
    const { own } = call;
    if (joined && joined.own !== own) leave();
    if (own) {
      joined ??= join(own);
      joined.pictures.follow([...received(own), ...sent(own)]);
      joined.called?.follow();
    }
    changes.tell();
  }

  function join(own: OwnCall): Joined {
    const { clock, window } = page;
    const { participant: me } = session;
    const policy = room.access?.policy;
    const other = isPrivateChat(policy, me) && policy?.members?.find((member) => member !== me);
    return {
      own,
      pictures: createCallPictures({ clock, document: window.document, onChange: changes.tell }),
      called: other
        ? createCalledPerson(other, { own, clock, hasOpened: () => opening.isOpened, onEnd: changes.tell })
        : null,
    };
  }

  function leave(): void {
    joined?.pictures.close();
    joined?.called?.close();
    joined = null;
  }

  function received({ mesh }: OwnCall): readonly SentPicture[] {
    const advertised = new Set(
      session.participants().flatMap(({ tracks }) => tracks.map(({ device, role }) => `${device} ${role}`)),
    );
    return mesh.received().flatMap(({ role, ...track }) => {
      const isAdvertised = advertised.has(`${track.device} ${role}`);
      return isPicture(role) ? [{ ...track, role, isAdvertised, isOwn: false }] : [];
    });
  }

  const sent = (own: OwnCall): readonly SentPicture[] =>
    own.sent.flatMap(({ role, track }) =>
      isPicture(role)
        ? [
            {
              role,
              track,
              participant: session.participant,
              device: 'own',
              isOwn: true,
              isAdvertised: true,
              packetAt: () => 0,
            },
          ]
        : [],
    );

  room.onClose(call.onChange(follow));
  for (const { onChange } of [speaking, photos, checks, opening]) room.onClose(onChange(changes.tell));
  room.onClose(leave);
  follow();

  const shown = () => {
    const participants = session.participants();
    return { participants, labels: labelsInRoom(session), pictures: joined?.pictures.shown ?? [] };
  };
  return {
    tiles() {
      const callId = session.calls.current?.id;
      if (!joined || !callId) return [];
      return callTiles({
        callId,
        ...shown(),
        called: joined.called,
        roomTitle: room.title,
        hasRelay: call.hasRelay,
        stateOf: joined.own.mesh.stateOf,
        isLost: joined.own.mesh.isLost,
        helperOf: joined.own.mesh.helperOf,
        isSpeaking: speaking.has,
        photoOf: photos.of,
        checkOf: checks.chipOf,
      });
    },
    screens: () => sharedScreens({ ...shown(), share: call.share }),
    onChange: changes.add,
  };
}

const isPicture = (role: string): role is SentPicture['role'] => role === 'camera' || role === 'screen';
