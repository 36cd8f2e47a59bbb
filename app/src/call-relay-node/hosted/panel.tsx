/*
 * Draws the settings panel of the relay on this computer and carries out its buttons.
 * `useHostedRelay` gathers the relay's live state, the saved server and the time into one view,
 * from which the panel takes its words and its main button. A press goes to the relay, in some
 * cases after a question; the new state comes back through `onChange` and draws the panel again.
 * Nothing about the relay is copied into component state, so what is shown cannot drift from what
 * the relay says.
 */
import { Fragment } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { loadCallRelayServer } from '../../../../lib/calls/ice/turn-settings.ts';
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import type { DialogQueue } from '../../../../lib/ui/dialog-queue.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { SwitchSetting } from '../../../../lib/ui/switch-setting.tsx';
import { hidesAddress } from '../../calls/connections/hidden-address.ts';
import type { DeviceStore } from '../../records/stores.ts';
import type { PairedNode } from '../paired/paired-node.ts';
import { openCheckSheet } from './check-sheet.tsx';
import type { HostedRelay } from './hosted-relay.ts';
import { CONTROL_LABELS, type Fact, type HostControl, type HostStatusView, hostStatusView } from './status.ts';
import { RELAY_WORDS, REMOVE_KEYS_QUESTION, turnOnQuestion } from './words.ts';

export type HostedRelayPanelNeeds = {
  readonly relay: HostedRelay;
  readonly pairedNode: Pick<PairedNode, 'state'>;
  readonly window: Window;
  readonly clock: Clock;
  readonly store: DeviceStore;
  readonly dialogs: DialogQueue;
};

const REFRESH_MS = 3000;

/** The view of the relay, drawn anew at each change, and every few seconds for the times in it. Null where no relay can run. */
export function useHostedRelay(
  needs: Pick<HostedRelayPanelNeeds, 'clock' | 'store' | 'pairedNode'> & { relay: HostedRelay | null },
) {
  const { relay, clock, store, pairedNode } = needs;
  // The state holds nothing of use: each new object differs from the last, which is enough to make
  // Preact draw again.
  const [, redraw] = useState({});
  useEffect(() => {
    const draw = () => redraw({});
    // Without a relay both entries are empty, which is why the clean-up calls them with `?.`. With
    // one, both the listener and the timer must end, or they would go on drawing a panel that has
    // gone.
    const ends = [relay?.onChange(draw), relay && every(clock, REFRESH_MS, draw)];
    return () => {
      for (const end of ends) end?.();
    };
  }, [relay]);
  // This return has to stay below the hooks, which must run in the same order at each draw.
  if (!relay?.state) return null;
  const { state, check, room, source } = relay;
  // The relay's getters are read at each draw. `room` is null when no room is on offer or the
  // relay is not running, and `canCheck` is then false.
  const needed = { state, check, source, canCheck: room !== null, serverSaved: hasServer(store), now: clock.nowMs() };
  return hostStatusView({ ...needed, handPaired: pairedNode.state !== 'none' });
}

/** True also when the saved server cannot be read. */
function hasServer(store: DeviceStore): boolean {
  // Reading may throw. The error is caught here because it would otherwise break the drawing of
  // the whole panel.
  try {
    return loadCallRelayServer(store) !== null;
  } catch {
    return true;
  }
}

export function HostedRelayPanel(needs: HostedRelayPanelNeeds) {
  const { relay, window, store, dialogs } = needs;
  // A second redraw, apart from the one in the hook, for the switch: when a choice is not kept,
  // the relay may have no change to tell, yet the switch must go back.
  const [, redraw] = useState({});
  const view = useHostedRelay(needs);
  if (!view) return null;
  const { startOnOpen, control } = view;

  // Acts on the control that was on screen when the button was drawn. Turning on and removing keys
  // wait for a yes, while stopping asks nothing. For any other control, a press does nothing.
  async function press(): Promise<void> {
    if (control === 'turn-on') {
      // The question depends on the daily limit and on whether the person hides their address,
      // both read at the moment of the press.
      const question = turnOnQuestion(relay.state?.dailyLimit ?? 0, hidesAddress(store));
      if (await dialogs.confirmAction(question)) await relay.start();
    }
    if (control === 'stop') await relay.stop();
    if (control === 'remove-keys' && (await dialogs.confirmAction(REMOVE_KEYS_QUESTION))) await relay.removeKeys();
  }

  // `data-runs` is undefined rather than false while the relay is off, so that the attribute is
  // left out and a style can go by its presence.
  return (
    <>
      <section class="server" data-runs={view.running || undefined} aria-live="polite">
        <span class="server-icon">
          <Icon name="router" />
        </span>
        <h2>{view.head}</h2>
        {view.lines.map((line) => (
          <p key={line}>{line}</p>
        ))}
        {view.ownCalls && <p>{view.ownCalls}</p>}
        {view.use && (
          <div class="server-meter">
            <progress aria-label="Relayed today" max={1} value={view.use.part} />
            <p class="hint">{view.use.text}</p>
          </div>
        )}
        <Buttons view={view} press={press} check={() => openCheckSheet(window.document, relay)} />
      </section>
      {startOnOpen.isShown && (
        <div class="rows">
          <SwitchSetting
            id="relayStartOnOpen"
            label="Start it when Quendle opens"
            isOn={startOnOpen.isOn}
            // a choice that could not be kept is taken back on screen
            choose={(on) => void relay.setStartOnOpen(on).then((isKept) => isKept || redraw({}))}
          />
        </div>
      )}
      {view.details.length > 0 && <Details facts={view.details} />}
      {view.running && <p class="rows-text">{RELAY_WORDS.noteOn}</p>}
    </>
  );
}

type ButtonsProps = { readonly view: HostStatusView; press(): Promise<void>; check(): void };

/**
 * Gives false, which draws nothing, when there is no control; the check button then goes too, even
 * if it has a label.
 */
const Buttons = ({ view: { control, checkLabel }, press, check }: ButtonsProps) =>
  control !== 'none' && (
    <div class="server-buttons">
      <button
        type="button"
        class={PRIMARY.includes(control) ? 'primary' : undefined}
        disabled={control === 'stopping'}
        onClick={() => void press()}
      >
        {CONTROL_LABELS[control]}
      </button>
      {checkLabel && (
        <button type="button" disabled={checkLabel === 'Checking…'} onClick={check}>
          {checkLabel}
        </button>
      )}
    </div>
  );

/**
 * Defined below `Buttons`, which is fine because it is read only when the buttons are drawn, after
 * the module has loaded.
 */
const PRIMARY: readonly HostControl[] = ['turn-on'];

/**
 * Goes through the facts twice: those with a name form the list of terms, and those with an empty
 * name follow as plain paragraphs. The name or the text is the key, so neither should occur twice
 * within its group.
 */
const Details = ({ facts }: { readonly facts: readonly Fact[] }) => (
  <details class="rows folded">
    <summary>
      Details
      <Icon name="chevron" />
    </summary>
    <dl class="facts">
      {facts.map(
        ([name, text]) =>
          name && (
            <Fragment key={name}>
              <dt>{name}</dt>
              <dd>{text}</dd>
            </Fragment>
          ),
      )}
    </dl>
    {facts.map(
      ([name, text]) =>
        !name && (
          <p key={text} class="rows-text">
            {text}
          </p>
        ),
    )}
  </details>
);
