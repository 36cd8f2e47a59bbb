import type { ComponentChildren } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { copyField } from '../../../lib/ui/copy-field.ts';
import { draft } from '../../../lib/ui/draft.ts';
import { GroupForm, Input, RoomChoice, RouteChoice } from './groups-fields.tsx';
import type { GroupsModel, PrivateBytes } from './groups-model.ts';
import { PRIVATELY } from './groups-texts.ts';

type PartProps = { readonly model: GroupsModel };

/** Three people bring somebody into a group, and each sees only what they do. */
const PARTS = {
  invite: { label: 'I invite', View: Inviter },
  invited: { label: 'I was invited', View: Guest },
  keep: { label: 'I keep the node', View: Keeper },
} as const;

export function InvitationsView({ model }: PartProps) {
  const [shown, show] = useState<keyof typeof PARTS>('invite');
  const { View } = PARTS[shown];
  return (
    <>
      <fieldset class="segments" aria-label="What you do here">
        {Object.entries(PARTS).map(([part, { label }]) => (
          <button
            key={part}
            type="button"
            aria-pressed={part === shown}
            onClick={() => show(part as keyof typeof PARTS)}
          >
            {label}
          </button>
        ))}
      </fieldset>
      <ol class="numbered">
        <View model={model} />
      </ol>
      <p class="hint">{PRIVATELY}</p>
    </>
  );
}

const Step = ({ title, children }: { readonly title: string; readonly children: ComponentChildren }) => (
  <li>
    <h3>{title}</h3>
    {children}
  </li>
);

type BytesProps = PartProps & {
  readonly name: PrivateBytes;
  readonly label: string;
  /** They came out of a step here, and are to be handed on. */
  readonly isResult?: boolean;
};

function Bytes({ model, name, label, isResult = false }: BytesProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const write = draft(model.bytes[name]);
  return (
    <div class="field">
      <label for={`mls-${name}`}>{label}</label>
      <textarea
        id={`mls-${name}`}
        ref={(element) => {
          field.current = element;
          write(element);
        }}
        rows={3}
        readOnly={isResult}
        spellcheck={false}
        onInput={({ currentTarget }) => {
          model.bytes[name] = currentTarget.value;
        }}
      />
      {isResult && (
        <div class="server-buttons">
          <button type="button" onClick={() => field.current && void copyField(field.current)}>
            Copy
          </button>
        </div>
      )}
    </div>
  );
}

function Inviter({ model }: PartProps) {
  const { isBusy, actions, rooms } = model;
  const [chosen, choose] = useState('');
  const session = chosen || (rooms?.[0]?.session ?? '');
  const button = (label: string, press: () => void) => (
    <button type="button" disabled={isBusy} onClick={press}>
      {label}
    </button>
  );
  return (
    <>
      <Step title="Choose the group and the guest">
        <GroupForm
          isBusy={isBusy}
          label="Review and issue private invitation"
          isPrimary
          send={(values) => {
            const key = (name: string) => values(name).trim();
            const guest = {
              persona: key('mlsGuest'),
              device: key('mlsGuestDevice'),
              rendezvous: key('mlsGuestRendezvous'),
              leafHome: key('mlsGuestHome'),
            };
            actions.issue(session, guest, Number(values('mlsInviteHours')));
          }}
          others={button('Recover last saved invitation', () => actions.recoverInvitation(session))}
        >
          <RoomChoice name="mlsInviteRoom" label="Saved private group" model={model} choose={choose} />
          {rooms === null && button('Check saved MLS rooms', actions.checkRooms)}
          <Input name="mlsGuest" label="Intended person’s public key" maxLength={64} />
          <Input name="mlsGuestDevice" label="Intended enrolled device" maxLength={64} />
          <Input name="mlsGuestRendezvous" label="Intended rendezvous key" maxLength={64} />
          <Input name="mlsGuestHome" label="Intended leaf home node" maxLength={64} />
          <Input name="mlsInviteHours" label="Invitation lifetime (hours, at most 168)" isNumber value={6} />
          <p class="hint">
            Joining needs more than one hour of validity remaining. Expiry must fit the inviter’s current room binding.
          </p>
        </GroupForm>
      </Step>
      <Step title="Send the invitation privately">
        <Bytes model={model} name="invitation" label="Private invitation bytes" isResult />
      </Step>
      <Step title="Record exact response with witness">
        <Bytes model={model} name="response" label="Private response envelope" />
        {button('Record exact response with witness', () => actions.useResponse(session, 'record'))}
      </Step>
      <Step title="Have the node’s keeper register the package">
        {button('Export private package registration request', () =>
          actions.useResponse(session, 'registration-request'),
        )}
        <Bytes
          model={model}
          name="request"
          label="Private package request (for a separately authorised keeper)"
          isResult
        />
      </Step>
      <Step title="Bring the guest in">
        <Bytes model={model} name="receipt" label="Private node-signed registration receipt" />
        {button('Verify keeper receipt and propose member Add', () => actions.useResponse(session, 'add'))}
        <p class="hint">
          Run explicit manual rounds for Commit, Welcome, Update and message delivery. No automatic round starts here.
        </p>
      </Step>
    </>
  );
}

function Guest({ model }: PartProps) {
  const { isBusy, actions, details, rooms } = model;
  const joined = rooms?.filter(({ hasJoined }) => hasJoined) ?? [];
  return (
    <>
      <Step title="Tell the inviter who you are">
        <GroupForm
          isBusy={isBusy}
          label="Show my keys for an invitation"
          send={(values) => actions.showDetails(values('mlsDetailsRoute'))}
        >
          <RouteChoice name="mlsDetailsRoute" model={model} />
          {details && (
            <dl class="facts">
              {[
                ['Public key', details.persona],
                ['Enrolled device', details.device],
                ['Rendezvous key', details.rendezvous],
                ['Leaf home node', details.leafHome],
              ].map(([name, key]) => [
                <dt key={name}>{name}</dt>,
                <dd key={`${name} key`} class="key">
                  {key}
                </dd>,
              ])}
            </dl>
          )}
        </GroupForm>
      </Step>
      <Step title="Accept the invitation">
        <Bytes model={model} name="invitation" label="Private invitation bytes" />
        <GroupForm
          isBusy={isBusy}
          label="Review trusted inviter and accept privately"
          isPrimary
          send={(values) => actions.accept(values('mlsAcceptRoute'), values('mlsInviter'), values('mlsJoinedName'))}
        >
          <RouteChoice name="mlsAcceptRoute" model={model} />
          <Input
            name="mlsInviter"
            label="Expected inviter from your trusted private contact (enter independently)"
            maxLength={64}
          />
          <Input name="mlsJoinedName" label="Local joined room name" maxLength={120} />
        </GroupForm>
      </Step>
      <Step title="Send the response back privately">
        <Bytes model={model} name="response" label="Private response envelope" isResult />
        {rooms === null && (
          <button type="button" disabled={isBusy} onClick={actions.checkRooms}>
            Check saved MLS rooms
          </button>
        )}
        {joined.map(({ session, name }) => (
          <button key={session} type="button" disabled={isBusy} onClick={() => actions.recoverResponse(session)}>
            Recover exact saved response: {name}
          </button>
        ))}
        <p class="hint">
          A separately authorised keeper registers the package. Then a current admin device invites you: run manual
          rounds until you see the group. Your place in it lasts as long as the invitation, so choose Sign required
          Update soon after.
        </p>
      </Step>
    </>
  );
}

function Keeper({ model }: PartProps) {
  return (
    <>
      <Step title="Register the package">
        <Bytes model={model} name="request" label="Private package request (for a separately authorised keeper)" />
        <GroupForm
          isBusy={model.isBusy}
          label="Register package as the selected node’s keeper"
          isPrimary
          send={(values) => model.actions.register(values('mlsKeeperRoute'))}
        >
          <RouteChoice name="mlsKeeperRoute" model={model} />
        </GroupForm>
      </Step>
      <Step title="Return the signed receipt">
        <Bytes model={model} name="receipt" label="Private node-signed registration receipt" isResult />
      </Step>
    </>
  );
}
