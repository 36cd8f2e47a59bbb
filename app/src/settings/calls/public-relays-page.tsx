/*
 * Lets a person look for public call relays through their Nostr relays, select one, and check that
 * test data passes through it. The PublicCallRelays object keeps the listing and the choice, while
 * the component holds the status text and the controller of a running check. Searches, checks and
 * clicks can overlap, so each takes a number from a shared counter and may speak only while that
 * number is the latest. With a relay of one's own set up, neither searching nor checking is done.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import { testRelayServer } from '../../../../lib/calls/ice/relay-check.ts';
import { SwitchSetting } from '../../../../lib/ui/switch-setting.tsx';
import type { ListedRelay, PublicCallRelays } from '../../calls/public-relays/public-call-relays.ts';
import type { SettingsPageProps } from '../pages.ts';
import { ownCallRelays, usePublicRelays } from './relay-settings-state.ts';
import { hasOwn } from './route-summary.ts';

const SEARCH_AGAIN_MS = 60_000;
const PAUSED =
  'Public call relay discovery is paused in private invitations. Paired nodes and manually configured connections remain available. Enable Nostr in Account network to search public relays.';

export function PublicRelaysPage(props: SettingsPageProps) {
  // The inner component begins a search when it mounts. Keeping it separate means that this, and
  // its state, start only once there is a relays object to work on.
  const relays = usePublicRelays(props.publicRelays);
  return relays && <PublicRelays {...props} relays={relays} />;
}

function PublicRelays(props: SettingsPageProps & { readonly relays: PublicCallRelays }) {
  const { relays, clock, network, openNetwork, change } = props;
  const [{ status }, say] = useState({ status: '' });
  const [check, setCheck] = useState<AbortController | null>(null);
  /** Whatever was begun before the person's last step says nothing any more. */
  const step = useRef(0);
  // One relay of the person's own is enough to set this. It stops search and checkChosen and hides
  // the list, but the switch stays usable.
  const isOutranked = hasOwn(ownCallRelays(props));
  const listed = relays.listing();
  // The chosen key may be missing from the present listing. Then no radio button is marked and the
  // check is disabled, while 'Stop using it' still shows.
  const isListed = listed.some(({ key }) => key === relays.chosen);

  const tell = (text: string) => say({ status: text });

  // Ends whatever ran before and returns a test for whether the caller is still the latest step.
  // For example, a search takes number 1 and a click on a relay takes 2; when the search answers,
  // 2 === 1 is false and its text is dropped. Callers mostly write their own status right after,
  // replacing the one set here.
  function begin(): () => boolean {
    step.current += 1;
    const mine = step.current;
    check?.abort();
    if (check) tell('Relay check stopped.');
    setCheck(null);
    return () => step.current === mine;
  }

  async function search(isAsked: boolean): Promise<void> {
    // Comes before the other conditions, so the pause is explained even on the unasked search at
    // mount. Only a person's own request goes on to open the network settings.
    if (!network.nostr) {
      tell(PAUSED);
      if (isAsked) openNetwork();
      return;
    }
    // Holds back only the search at mount. With searchedAt at 10,000 ms, reopening the page before
    // 70,000 ms sends nothing, while 'Look again' passes isAsked and searches regardless. A null
    // searchedAt counts as not fresh.
    const isFresh = relays.searchedAt !== null && clock.steadyMs() < relays.searchedAt + SEARCH_AGAIN_MS;
    if (!relays.isOn || isOutranked || (isFresh && !isAsked)) return;
    const isCurrent = begin();
    // Obtained before the request and called after it, like isCurrent, so an answer that arrives
    // once the network choice no longer permits it is not announced.
    const mayGoOn = network.current();
    tell('Asking your Nostr relays for public call relays…');
    // Both outcomes become a sentence, so a failed request does not reject search, whose callers
    // ignore its promise. The list on screen comes from relays.listing() at render; the result
    // here only supplies the count.
    const text = await relays
      .discover()
      .then(foundText, () => 'Your Nostr relays could not be asked. Try again later.');
    if (isCurrent() && mayGoOn()) tell(text);
  }

  // Runs once, on mount. The cleanup raises the counter so that a search or check still under way
  // finds itself outdated and sets no status after the page is gone.
  useEffect(() => {
    void search(false);
    return () => {
      step.current += 1;
    };
  }, []);
  // Aborts a running check when the page closes or the controller is replaced. After a completed
  // check it also runs, but by then the test has settled.
  useEffect(() => () => check?.abort(), [check]);

  function turn(on: boolean): void {
    begin();
    // Must come before the search below, which reads isOn from this same object and returns
    // without asking if it is still off.
    change(() => relays.turn(on));
    tell(on ? '' : 'Turned off. Everything it kept on this device has been cleared.');
    if (on) void search(true);
  }

  function select(key: string): void {
    begin();
    // Selecting does not mark the relay as good. That happens in checkChosen, after test data has
    // passed through it.
    relays.select(key);
    tell(
      'Selected for your calls on this visit. It is remembered on this device once a check or a call through it works.',
    );
  }

  async function checkChosen(): Promise<void> {
    const { chosen } = relays;
    if (!network.nostr) return openNetwork();
    // Taken before the next condition, so an earlier check is stopped even if no new one can
    // start.
    const isCurrent = begin();
    if (!chosen || isOutranked) return;
    const running = new AbortController();
    setCheck(running);
    tell('Asking the selected relay for a login and sending test data…');
    // Starts as the failure sentence and is replaced only after every step below has succeeded, so
    // the catch needs to do no more than log.
    let text = 'The check did not complete. The relay may be busy or unreachable from this network.';
    try {
      await testRelayServer(await relays.login(chosen), clock, running.signal);
      // Another relay may have been selected during the wait, and the login request itself is not
      // given the abort signal. Without this test the older choice would be selected again over
      // the newer one and marked as good.
      if (!isCurrent()) return;
      // Uses the key read at the start, so the relay marked as good is the one that was tested.
      relays.select(chosen);
      relays.markGood(chosen);
      text =
        'Test data passed through this relay. Your calls will use it when nothing you set yourself or the room’s own relay comes first.';
    } catch (error) {
      console.warn('A public call relay was checked in vain:', error);
    }
    // Reached after failures too. An outdated check must not clear the controller of a newer one
    // or write over its status.
    if (!isCurrent()) return;
    setCheck(null);
    tell(text);
  }

  function forget(): void {
    begin();
    relays.forgetChoice();
    tell('No public call relay is chosen. Calls use the room’s usual connection.');
  }

  return (
    <>
      <div class="rows">
        <SwitchSetting
          id="publicRelays"
          label="Find public call relays on my Nostr relays"
          hint="Public call relays are run by strangers. Quendle keeps no list of them and doesn’t check, rank or vouch for any. A relay you use sees your IP address and your call’s timing and volume, not what’s said."
          isOn={relays.isOn}
          choose={turn}
        />
      </div>
      <p class="hint">
        Looking asks your Nostr relays for adverts that operators publish. Each of those relays learns your IP address,
        the time and that you looked.
      </p>
      {relays.isOn && isOutranked && <p>You have your own relay, so public call relays aren’t looked up.</p>}
      {relays.isOn && !isOutranked && (
        <section class="rows" aria-labelledby="publicRelaysFound">
          <div class="rows-head">
            <h2 id="publicRelaysFound">Public call relays found</h2>
          </div>
          <div role="radiogroup" aria-labelledby="publicRelaysFound">
            {listed.map((relay) => (
              <RelayChoice
                key={relay.key}
                relay={relay}
                isChosen={relay.key === relays.chosen}
                choose={() => select(relay.key)}
              />
            ))}
          </div>
          <div class="settings-buttons">
            <button type="button" onClick={() => void search(true)}>
              Look again
            </button>
            <button type="button" disabled={!isListed || check !== null} onClick={() => void checkChosen()}>
              Check and use
            </button>
            {relays.chosen && (
              <button type="button" onClick={forget}>
                Stop using it
              </button>
            )}
          </div>
        </section>
      )}
      <p class="hint" role="status">
        {status}
      </p>
      {relays.isOn && !isOutranked && (
        <>
          <p class="hint">Region and notes are what each operator says about itself. Nothing here is checked.</p>
          <p class="hint">
            Checking contacts only the relay you selected. Its operator learns your IP address, the time and which web
            app asked, and gives this device a login for an hour. No camera or microphone is used.
          </p>
        </>
      )}
    </>
  );
}

type RelayChoiceProps = { readonly relay: ListedRelay; readonly isChosen: boolean; choose(): void };

function RelayChoice({ relay, isChosen, choose }: RelayChoiceProps) {
  const { key, shortKey, host, region, note, privacy, isLastGood, hasNewKey } = relay;
  // Empty parts are filtered out before joining: region 'eu' with note 'fast' gives 'region eu ·
  // fast', and region alone leaves no stray dot. With neither, the string is empty and the
  // operator's line is not drawn.
  const claims = [region && `region ${region}`, note].filter(Boolean).join(' · ');
  // A privacy value that is present must be an absolute URL, or this throws while rendering. The
  // host is shown in the link so that people see where it leads before opening it.
  const privacyHost = privacy && new URL(privacy).host;
  const warning = `Opens ${privacyHost} in your browser. Quendle has not checked it.`;
  return (
    <div>
      <label class="choice">
        <input type="radio" name="publicRelay" value={key} checked={isChosen} onChange={choose} />
        <span>
          {host}
          <span class="hint">
            Key {shortKey}
            {isLastGood && ' · last worked on this device'}
          </span>
          {hasNewKey && (
            <span class="error">
              This address worked before under a different key. It may not be the same operator.
            </span>
          )}
          {claims && (
            <span class="hint">
              The operator says: <bdi>{claims}</bdi>
            </span>
          )}
        </span>
      </label>
      {privacy && (
        <a href={privacy} target="_blank" rel="noopener noreferrer" title={warning}>
          The operator’s privacy notice ({privacyHost})
        </a>
      )}
    </div>
  );
}

/**
 * One relay gives '1 public call relay found', three give '3 public call relays found'.
 */
function foundText({ length }: readonly ListedRelay[]): string {
  if (length === 0) return 'No public call relays were found on your Nostr relays.';
  return `${length} public call ${length === 1 ? 'relay' : 'relays'} found. Select one to use it.`;
}
