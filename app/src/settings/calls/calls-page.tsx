/*
 * Draws the main calls page: how calls connect now, a row for each kind of relay, and the switches
 * for joining and hiding the address. The short line and the full page take their words from the
 * same route hook, so the two describe the connection alike. Rows lead on by passing a page key to
 * open, while the switches write their settings through change.
 */
import { SwitchSetting } from '../../../../lib/ui/switch-setting.tsx';
import { useHostedRelay } from '../../call-relay-node/hosted/panel.tsx';
import { hideAddress, hidesAddress } from '../../calls/connections/hidden-address.ts';
import { setSpeaksOnJoin, speaksOnJoin } from '../../calls/join-choices.ts';
import { hostOf } from '../../home-node/own-node.ts';
import { readNodePairing } from '../../records/node-pairing.ts';
import type { SettingsPageProps } from '../pages.ts';
import { SettingsRow } from '../setting-rows.tsx';
import { useCallRelayRoute } from './relay-settings-state.ts';

/** How this device's calls connect, in a few words. */
export const CallsLine = (props: SettingsPageProps) => <>{useCallRelayRoute(props).rootSub}</>;

export function CallsPage(props: SettingsPageProps) {
  // The switches take their position from the store at each render, and no copy is held in
  // component state here. Their writes therefore go through change instead of straight to the
  // store.
  const { store, people, open, change } = props;
  const { head, body, failure, rows } = useCallRelayRoute(props);
  const { remembered } = people.account;
  // A node pairing is looked up by the remembered account's public key, so without such an account
  // the lookup is skipped. The node row then falls back to its general text, as it does when the
  // account has no pairing.
  const pairing = remembered && readNodePairing(people.current.records, remembered.pubkey);
  // Called even when hostedRelay is absent, because hooks must run in the same order at every
  // render. The relay is passed under the name relay, and a falsy result leaves the row for this
  // computer out.
  const hosted = useHostedRelay({ ...props, relay: props.hostedRelay });
  return (
    <>
      <div class="rows">
        <div class="setting">
          <h2 aria-live="polite">{head}</h2>
          <p class="hint">{body}</p>
          {failure && <p class="hint">{failure}</p>}
        </div>
      </div>
      <section class="rows" aria-labelledby="callRelaysHeading">
        <div class="rows-head">
          <h2 id="callRelaysHeading">Relays for your calls</h2>
        </div>
        {hosted && (
          <SettingsRow
            icon="router"
            title="Call relay on this computer"
            line={hosted.row}
            opens="callRelay"
            onClick={() => open('callRelay')}
          />
        )}
        <SettingsRow
          icon="relay"
          title="Your Wirrel node"
          line={rows.paired}
          opens="callWirrel"
          onClick={() => open('callWirrel')}
        />
        <SettingsRow
          icon="relay"
          title="Relay server"
          line={rows.server}
          opens="callServer"
          onClick={() => open('callServer')}
        />
        <SettingsRow
          icon="people"
          title="Public call relays"
          line={rows.publicRelays}
          opens="callPublic"
          onClick={() => open('callPublic')}
        />
      </section>
      <div class="rows">
        <SettingsRow
          icon="home"
          title="Your Quendle node"
          line={pairing ? hostOf(pairing) : 'Host rooms and calls on your node'}
          opens="homeNode"
          onClick={() => open('homeNode')}
        />
      </div>
      <div class="rows">
        <SwitchSetting
          id="micOnJoin"
          label="Turn my microphone on when I join"
          isOn={speaksOnJoin(store)}
          choose={(on) => change(() => setSpeaksOnJoin(store, on))}
        />
        <SwitchSetting
          id="hideIp"
          label="Hide my IP address on calls"
          hint="Calls always go through a relay, so people on the call don’t see your IP address. Calls can be slower, and Quendle asks before using a relay someone in the room runs."
          isOn={hidesAddress(store)}
          choose={(on) => change(() => hideAddress(store, on))}
        />
        <SettingsRow
          icon="settings"
          title="Advanced"
          line={rows.advanced}
          opens="callAdvanced"
          onClick={() => open('callAdvanced')}
        />
      </div>
    </>
  );
}
