/*
 * Opens the sheet for private groups and draws its pages. `openPrivateGroups` hands over to
 * `groupsIn`, which wires one controller and one model to the sheet; `Groups` then shows a room,
 * the invitations or the list of forms from the model's state. The forms here read their fields
 * and call an action of the model, and the outcome comes back through `status`, `rooms`, `routes`
 * and `child`. The sheet is the owner of the work, so closing it ends what is running.
 */
import { useState } from 'preact/hooks';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { PasswordInput } from '../../../lib/ui/password-input.tsx';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { Signer } from '../../../obrin-login/src/signer.ts';
import type { AccountNetwork } from '../account/network/account-network.ts';
import type { KnownPeople } from '../people/known-people.ts';
import { closeOnChange } from './close-on-change.ts';
import { createRoomConsent } from './consent-dialog.tsx';
import { createMlsDevelopmentController } from './controller.ts';
import { Folded, GroupForm, Input, RoomChoice, RouteChoice, roomLabel } from './groups-fields.tsx';
import { createGroupsModel, type GroupsModel } from './groups-model.ts';
import { NOTE } from './groups-texts.ts';
import { InvitationsView } from './invitations-view.tsx';
import { RoomPage } from './room-page.tsx';
import type { WindowGroups } from './window-groups.ts';

type GroupsDialogNeeds = {
  readonly window: Window;
  readonly dialogs: Pick<DialogQueue, 'confirmInRoom'>;
  readonly network: Pick<AccountNetwork, 'listen'>;
  readonly groups: WindowGroups;
  readonly known: Pick<KnownPeople, 'nameOf' | 'inRooms'>;
  /** Of the account as it stands now. */
  readonly life: { readonly signal: AbortSignal };
  /** Null when nobody is signed in. */
  readonly signer: Signer | null;
};

/**
 * Where somebody makes and uses their private groups. It closes when something changes on which an answer rests, as the dialog about
 * their keys does; whatever is under way ends then.
 */
export const openPrivateGroups = (needs: GroupsDialogNeeds): Sheet =>
  openSheet(needs.window.document, {
    id: 'mlsRoomDevelopment',
    label: 'mlsRoomDevelopmentTitle',
    closedBy: 'closerequest',
    life: needs.life,
    view: (sheet) => groupsIn(sheet, needs),
  });

function groupsIn(sheet: Sheet, { window, dialogs, network, groups, known, signer }: GroupsDialogNeeds) {
  const { document, location } = window;
  sheet.dialog.classList.add('wide');
  const close = closeOnChange(sheet, { window, network });

  const principal = location.origin;
  // Null when nobody is signed in. The model is made all the same and has to do without a
  // controller.
  const controller =
    signer &&
    createMlsDevelopmentController({
      groups,
      signer,
      principal,
      owner: sheet,
      // Called for each operation, so a question lives no longer than the operation that asks.
      // With the signer's own key as `persona`, a request to sign for somebody else is denied
      // unshown.
      consentFor: (life) =>
        createRoomConsent({ document, clock: groups.clock, life, principal, persona: signer.pubkey }),
    });
  // Custody is not opened here: the model gets a function and opens it when it needs to.
  const model = createGroupsModel({ sheet, controller, ask: dialogs.confirmInRoom }, () =>
    groups.custody.open(sheet, close),
  );
  // Controller and model are made outside this function, so drawing again keeps them and their
  // state.
  return () => <Groups model={model} known={known} close={close} />;
}

type GroupsProps = Pick<GroupsDialogNeeds, 'known'> & { readonly model: GroupsModel; readonly close: () => void };

function Groups({ model, known, close }: GroupsProps) {
  // Stands above the early returns, as a hook has to run on each drawing. The value is kept while
  // a room is shown, so leaving a room entered from the invitations leads back to them.
  const [areInvitations, showInvitations] = useState(false);
  const { room, actions, status } = model;
  // Goes into the buttons of all three pages, so a message stays in view when the page changes;
  // the role has screen readers announce it.
  const said = (
    <p class="hint" role="status">
      {status}
    </p>
  );
  const id = 'mlsRoomDevelopmentTitle';
  if (room) {
    return (
      <SheetPage id={id} title={room.name} back={actions.leave} close={close} buttons={said}>
        <RoomPage model={model} known={known} room={room} />
      </SheetPage>
    );
  }
  if (areInvitations) {
    return (
      <SheetPage id={id} title="Private invitations" back={() => showInvitations(false)} close={close} buttons={said}>
        <InvitationsView model={model} />
      </SheetPage>
    );
  }
  // Until `isRead` is set, the body holds only the note, so no form can be sent before then.
  return (
    <SheetPage id={id} title="Private groups" close={close} buttons={said}>
      {model.isRead && (
        <div class="rows">
          <NewGroup model={model} />
          <button class="folded-row" type="button" onClick={() => showInvitations(true)}>
            Private invitations (named device admins)
            <Icon name="chevron" />
          </button>
          <SavedRooms model={model} />
          <Round model={model} />
          <Connection model={model} />
          <Skorl model={model} />
        </div>
      )}
      <p class="hint">{NOTE}</p>
    </SheetPage>
  );
}

type PartProps = { readonly model: GroupsModel };

/**
 * Open once there is a route, since a group is made on one; without any, the connection part below
 * is open instead. The days go on as a number, and an empty field becomes 0: nothing is checked
 * here, and `createGroup` refuses a lifetime that is too long.
 */
const NewGroup = ({ model }: PartProps) => (
  <Folded title="Create a local MLS room" isOpen={model.routes.length > 0}>
    <GroupForm
      isBusy={model.isBusy}
      label="Create private group (named device admins)"
      isPrimary
      send={(values) => model.actions.create(values('mlsNewRoute'), values('mlsNewName'), Number(values('mlsNewDays')))}
    >
      <Input name="mlsNewName" label="Room name" maxLength={120} />
      <div class="field-pair">
        <RouteChoice name="mlsNewRoute" model={model} />
        <Input name="mlsNewDays" label="Binding lifetime in days" isNumber value={7} />
      </div>
      <p class="hint">
        Prepare and enrol your MLS device in witness settings and provision this browser’s rendezvous child through
        Skorl or its retained bunker ceremony first. Creation authenticates the selected Yarnel installation twice. It
        does not deliver messages.
      </p>
    </GroupForm>
  </Folded>
);

/**
 * Until there are `rooms` the list is empty; the button asks for them. `dir="auto"` lets a room
 * name run in the direction of its own script.
 */
const SavedRooms = ({ model: { rooms, isBusy, actions } }: PartProps) => (
  <Folded title="Saved MLS rooms">
    <div class="folded-body">
      <button type="button" disabled={isBusy} onClick={actions.checkRooms}>
        Check saved MLS rooms
      </button>
      <ul>
        {rooms?.map((room) => (
          <li key={room.session}>
            <button
              class="folded-row"
              type="button"
              dir="auto"
              disabled={isBusy}
              onClick={() => actions.open(room.session)}
            >
              {roomLabel(room)}
              <Icon name="chevron" />
            </button>
          </li>
        ))}
      </ul>
    </div>
  </Folded>
);

/**
 * `values` takes a field's `name`, so the names here and on the two choices below have to change
 * together.
 */
const Round = ({ model }: PartProps) => (
  <Folded title="One manual delivery round">
    <GroupForm
      isBusy={model.isBusy}
      label="Run one manual round"
      send={(values) => model.actions.round(values('mlsRoundRoom'), values('mlsRoundRoute'))}
    >
      <p class="hint">
        Select this room’s exact home-box route. A round retains uncertain work and holds other destinations. It does
        not run again automatically.
      </p>
      <RoomChoice name="mlsRoundRoom" label="Saved room" model={model} />
      <RouteChoice name="mlsRoundRoute" model={model} />
    </GroupForm>
  </Folded>
);

const Connection = ({ model: { isBusy, routes, actions } }: PartProps) => (
  <Folded title="Dedicated room connection" isOpen={routes.length === 0}>
    <GroupForm
      isBusy={isBusy}
      label="Pair room connection"
      send={(values, empty) => {
        actions.pair(values('mlsRoomCode'), values('mlsRoomRelays'));
        // Emptied right after it was handed on, without waiting for the outcome, so the code does
        // not stay in the form. After a failed pairing it has to be typed again; the relays are
        // kept.
        empty('mlsRoomCode');
      }}
      others={
        <button type="button" disabled={isBusy} onClick={actions.readRoutes}>
          Read saved room routes
        </button>
      }
    >
      <p class="hint">
        This connection has its own saved routes. Tovrel relays can observe connection timing and volume.
      </p>
      <Input name="mlsRoomRelays" label="Tovrel relay addresses" placeholder="wss://…" />
      <div class="field">
        <label for="mlsRoomCode">Room pairing code</label>
        <PasswordInput id="mlsRoomCode" name="mlsRoomCode" autocomplete="off" placeholder="yarnel:…" />
      </div>
    </GroupForm>
    <ul>
      {routes.map(({ routeId }) => (
        <li key={routeId} class="rows-text key">
          {routeId}
        </li>
      ))}
    </ul>
  </Folded>
);

/**
 * Asks only for the index. The ceremony adds the expiry, 480 seconds from now, and refuses while a
 * saved group goes by the present child.
 */
const Skorl = ({ model: { isBusy, child, actions } }: PartProps) => (
  <Folded title="Skorl rendezvous device">
    <GroupForm
      isBusy={isBusy}
      label="Review Skorl device provisioning"
      send={(values) => actions.provision(Number(values('mlsRendezvousIndex')))}
    >
      <p class="hint">
        After witness enrolment, ask Skorl for a root-derived child encrypted to this browser’s protected dedicated
        target key. The signer must approve this exact target, index and expiry. The current child remains usable only
        until that bounded expiry.
      </p>
      <Input name="mlsRendezvousIndex" label="Rendezvous index" isNumber value={0} />
      {child && <pre class="key">{child}</pre>}
    </GroupForm>
  </Folded>
);
