import { fromUtf8 } from '../../../lib/crypto/bytes.ts';
import type { RoomView } from '../../../lib/mls/rooms/read.ts';
import { formatFullTime } from '../../../lib/ui/dates.ts';
import { shortNpub } from '../account/short-npub.ts';
import type { KnownPeople } from '../people/known-people.ts';
import { GroupForm, Input } from './groups-fields.tsx';
import { type GroupsModel, routeOf } from './groups-model.ts';
import { ADMINS, phaseText } from './groups-texts.ts';

type RoomPageProps = {
  readonly model: GroupsModel;
  readonly known: Pick<KnownPeople, 'nameOf'>;
  readonly room: RoomView;
};

/** Who is in a group, and what was said there. All of it is shown as text. */
export function RoomPage({ model, known, room }: RoomPageProps) {
  const { isBusy, actions, rooms, routes } = model;
  const { session, members, history } = room;
  const own = members.find((member) => member.own);
  const route = routeOf(
    rooms?.find((each) => each.session === session),
    routes,
  );
  const nameOf = (leaf: string): string => {
    const member = members.find(({ leafId }) => leafId === leaf);
    // whoever was removed has no name here any more
    return member ? (known.nameOf(member.identity) ?? shortNpub(member.identity)) : `Device ${leaf.slice(0, 12)}…`;
  };
  const button = (label: string, press: () => void) => (
    <button type="button" disabled={isBusy} onClick={press}>
      {label}
    </button>
  );
  return (
    <>
      {phaseText(room.phase) && <p class="hint">{phaseText(room.phase)}</p>}
      <ul class="rows" aria-label="Messages">
        {history.map(({ id, direction, leaf, body }) => (
          <li key={id} class="setting">
            <p dir="auto">{textOf(body)}</p>
            <p class="hint" dir="auto">
              {direction === 'sent' ? 'You' : nameOf(leaf)}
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
      <Members room={room} known={known} model={model} />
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

function Members({ room: { members, adminRoles }, known, model: { isBusy, actions } }: RoomPageProps) {
  const isAdmin = (leafId: string) => adminRoles?.adminLeafIds.includes(leafId) === true;
  return (
    <ul class="rows" aria-label="Members">
      {members.map(({ leafId, identity, own, pending }) => (
        <li key={leafId} class="setting">
          <div>
            <p>
              <bdi>{known.nameOf(identity) ?? shortNpub(identity)}</bdi>
              {own && ' (you)'}
            </p>
            <p class="hint">
              {known.nameOf(identity) && `${shortNpub(identity)} · `}
              {isAdmin(leafId) ? 'Admin device' : 'Device'} {leafId.slice(0, 12)}…{pending && ', not told yet'}
            </p>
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
