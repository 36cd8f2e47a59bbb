import { fromUtf8 } from '../../../lib/crypto/bytes.ts';
import type { AuthoredMessage, RoomView } from '../../../lib/mls/rooms/read.ts';
import { formatFullTime } from '../../../lib/ui/dates.ts';
import { shortNpub } from '../account/short-npub.ts';
import { labelPeople, type PersonLabel } from '../conversation/log/person-label.ts';
import type { KnownPeople } from '../people/known-people.ts';
import { GroupForm, Input } from './groups-fields.tsx';
import { type GroupsModel, routeOf } from './groups-model.ts';
import { ADMINS, MISSED, ONE_ADMIN, phaseText, splitText } from './groups-texts.ts';

type RoomPageProps = {
  readonly model: GroupsModel;
  readonly known: Pick<KnownPeople, 'nameOf' | 'inRooms'>;
  readonly room: RoomView;
};

/** Who is in a group, and what was said there. All of it is shown as text. */
export function RoomPage({ model, known, room }: RoomPageProps) {
  const { isBusy, actions, rooms, routes } = model;
  const { session, members, history, possibleSplit, hasOtherAdmin } = room;
  const own = members.find((member) => member.own);
  const route = routeOf(
    rooms?.find((each) => each.session === session),
    routes,
  );
  const nameOf = labelsIn(room, known);
  const authorOf = ({ direction, leaf, author }: AuthoredMessage): string => {
    if (direction === 'sent' || (own && author === own.identity)) return 'You';
    return author ? nameOf(author) : `Device ${leaf.slice(0, 12)}…`;
  };
  const button = (label: string, press: () => void) => (
    <button type="button" disabled={isBusy} onClick={press}>
      {label}
    </button>
  );
  return (
    <>
      {phaseText(room) && <p class="hint">{phaseText(room)}</p>}
      {possibleSplit && (
        <p class="hint">
          {splitText(
            possibleSplit.by === null ? 'a former member' : nameOf(possibleSplit.by),
            possibleSplit.unheard.map((each) => (each === own?.identity ? 'your other device' : nameOf(each))),
            hasOtherAdmin,
          )}
        </p>
      )}
      <ul class="rows" aria-label="Messages">
        {history.map((message) => (
          <li key={message.id} class="setting">
            <p dir="auto">{textOf(message.body)}</p>
            <p class="hint" dir="auto">
              {authorOf(message)}
            </p>
          </li>
        ))}
      </ul>
      <GroupForm
        isBusy={isBusy}
        label="Queue message"
        isPrimary
        send={(values, empty) => actions.write(values('mlsMessage'), () => empty('mlsMessage'))}
        others={
          <>
            {button('Run one manual round', () => actions.round(session, route))}
            {button('Read saved messages and members', () => actions.open(session))}
          </>
        }
      >
        <Input name="mlsMessage" label="Message" maxLength={4096} />
      </GroupForm>
      {members.length > 0 && <Members room={room} label={nameOf} model={model} />}
      {members.length > 1 && room.adminRoles?.adminLeafIds.length === 1 && <p class="hint">{ONE_ADMIN}</p>}
      {own && (
        <div class="folded-body">
          <p class="hint">
            This device holds its place in the group until {formatFullTime(own.bindingExpiresAt)}. Sign an update before
            then, and run a manual round.
          </p>
          {button('Sign required Update', actions.update)}
        </div>
      )}
      <p class="hint">{ADMINS}</p>
    </>
  );
}

/** The names of present and former members, as the reader knows them. */
function labelsIn(
  { members, history, possibleSplit }: RoomView,
  { nameOf, inRooms }: RoomPageProps['known'],
): PersonLabel {
  const identities = new Set([
    ...members.map(({ identity }) => identity),
    ...history.flatMap((each) => each.author ?? []),
    ...(possibleSplit?.by ? [possibleSplit.by] : []),
  ]);
  const people = Array.from(identities, (participant) => ({ participant, name: nameOf(participant) }));
  return labelPeople(people, undefined, inRooms.known);
}

type MembersProps = Pick<RoomPageProps, 'model' | 'room'> & { readonly label: PersonLabel };

function Members({ room, label, model: { isBusy, actions } }: MembersProps) {
  const { members, adminRoles } = room;
  const missed = new Set(room.missedGuests);
  const isAdmin = (leafId: string) => adminRoles?.adminLeafIds.includes(leafId) === true;
  return (
    <ul class="rows" aria-label="Members">
      {members.map(({ leafId, identity, own, pending }) => (
        <li key={leafId} class="setting">
          <div>
            <p>
              <bdi>{label(identity)}</bdi>
              {own && ' (you)'}
            </p>
            <p class="hint">
              {!label(identity).includes(shortNpub(identity)) && `${shortNpub(identity)} · `}
              {isAdmin(leafId) ? 'Admin device' : 'Device'} {leafId.slice(0, 12)}…
              {pending && !missed.has(leafId) && ', not told yet'}
            </p>
            {missed.has(leafId) && <p class="hint">{MISSED}</p>}
          </div>
          {adminRoles?.ownIsAdmin && (
            <div class="server-buttons">
              <button type="button" disabled={isBusy} onClick={() => actions.changeRole(leafId, !isAdmin(leafId))}>
                {isAdmin(leafId) ? 'Remove this device’s admin role' : 'Make this device an admin'}
              </button>
              {!own && (
                <button class="danger" type="button" disabled={isBusy} onClick={() => actions.remove(leafId)}>
                  Remove selected member
                </button>
              )}
            </div>
          )}
        </li>
      ))}
    </ul>
  );
}

/** Another program may have written what is no text. */
function textOf(body: Uint8Array): string {
  try {
    return fromUtf8(body);
  } catch {
    return `${body.length} bytes that are no text`;
  }
}
