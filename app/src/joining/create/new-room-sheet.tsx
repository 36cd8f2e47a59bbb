import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { SwitchSetting } from '../../../../lib/ui/switch-setting.tsx';
import { LifetimeControls } from './lifetime-controls.tsx';
import { changedLifetime, FIRST_CHOICE, type LifetimeChoice, roomLifetimeProblem } from './room-lifetime.ts';
import { roomStartFailureText } from './start-failure.ts';

export type NewRoomValues = {
  /** As it was typed; may be empty. */
  readonly roomName: string;
  /** What people in the room shall call this person, or null when that was known already. */
  readonly yourName: string | null;
  /** They want to let each person in. */
  readonly asks: boolean;
  /** The room is to live on their own home node. */
  readonly onNode: boolean;
  readonly lifetime: LifetimeChoice;
};

export type NewRoomSheetNeeds = {
  readonly document: Document;
  /** Whether nothing is known yet by which others could call this person. */
  needsName(): boolean;
  /** Whether the person has a home node, where the room then lives unless they choose otherwise. */
  hasNode(): boolean;
  readonly seconds: SecondHand;
  /** Gives what speaks against a room now, or null once it is made. The signal aborts when the person closes the sheet. */
  start(values: NewRoomValues, signal: AbortSignal, say: (progress: string) => void): Promise<string | null>;
};

type Choices = Omit<NewRoomValues, 'yourName'>;

/** Gives what opens the sheet. */
export function createNewRoomSheet({ document, needsName, hasNode, seconds, start }: NewRoomSheetNeeds): () => void {
  /** What the person had chosen for a room that was not started after all. */
  let unfinished: Choices | null = null;

  return () => {
    openSheet(document, {
      id: 'newRoomDialog',
      label: 'newRoomTitle',
      focus: '#roomName',
      closedBy: 'closerequest',
      view(sheet) {
        async function submit(values: NewRoomValues, say: (progress: string) => void): Promise<string | null> {
          unfinished = values;
          try {
            const problem = await start(values, sheet.signal, say);
            // a room that was started leaves no choice behind: the next one would destroy itself, too
            if (problem === null) unfinished = null;
            if (problem !== null || !sheet.current()) return problem;
            sheet.close({ returnFocus: false });
            return null;
          } catch (error) {
            if (!sheet.current()) return null;
            console.error('room create failed:', error);
            return roomStartFailureText(error);
          }
        }
        return (
          <NewRoomForm
            before={unfinished ?? { roomName: '', asks: false, onNode: true, lifetime: FIRST_CHOICE }}
            seconds={seconds}
            asksName={needsName()}
            hasNode={hasNode()}
            submit={submit}
            close={sheet.close}
          />
        );
      },
    });
  };
}

const ON_NODE_HINT =
  'People always ask to join. Calls use your node, files are off, and the room self-destructs when closed.';

/** More than a name may have: it is shortened where it is read, by what people see as characters. */
const MAX_TYPED = 64;

type NewRoomFormProps = {
  readonly before: Choices;
  readonly hasNode: boolean;
  readonly seconds: SecondHand;
  readonly asksName: boolean;
  readonly submit: (values: NewRoomValues, say: (progress: string) => void) => Promise<string | null>;
  readonly close: () => void;
};

function NewRoomForm({ before, seconds, asksName, hasNode, submit, close }: NewRoomFormProps) {
  const [lifetime, setLifetime] = useState(before.lifetime);
  const changeLifetime = (change: Partial<LifetimeChoice>) => setLifetime((choice) => changedLifetime(choice, change));
  const [onNode, setOnNode] = useState(hasNode && before.onNode);
  const [wantsToBeAsked, setAsks] = useState(before.asks);
  // there, people ask in any case
  const asks = wantsToBeAsked && !onNode;
  const [starting, setStarting] = useState(false);
  const [nameMissing, setNameMissing] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const roomField = useRef<HTMLInputElement>(null);
  const nameField = useRef<HTMLInputElement>(null);
  const button = useRef<HTMLButtonElement>(null);

  // it lost the focus while it was disabled
  useLayoutEffect(() => {
    if (problem !== null) button.current?.focus();
  }, [problem]);

  const onSubmit = async (event: SubmitEvent) => {
    event.preventDefault();
    if (starting) return;
    const yourName = sanitiseDisplayName(nameField.current?.value);
    setNameMissing(asksName && !yourName);
    if (asksName && !yourName) return nameField.current?.focus();
    const lifetimeProblem = asks ? null : roomLifetimeProblem(lifetime);
    setProblem(lifetimeProblem);
    if (lifetimeProblem !== null) return;
    setStarting(true);
    const values = { roomName: roomField.current?.value ?? '', yourName, asks, onNode, lifetime };
    setProblem(await submit(values, (progress) => setProblem(progress || null)));
    setStarting(false);
  };

  return (
    <form id="createRoomForm" autocomplete="off" noValidate aria-busy={starting} onSubmit={onSubmit}>
      <SheetPage
        id="newRoomTitle"
        title="New room"
        close={close}
        buttons={
          <>
            <button id="cancelNewRoom" type="button" onClick={close}>
              Cancel
            </button>
            <button id="create" ref={button} class="primary" type="submit" disabled={starting}>
              {starting ? 'Starting…' : 'Start a room'}
            </button>
          </>
        }
      >
        <div class="field">
          <label for="roomName">Room name (optional)</label>
          <input
            id="roomName"
            ref={roomField}
            defaultValue={before.roomName}
            maxLength={MAX_TYPED}
            placeholder="e.g. Saturday workshop"
          />
        </div>
        {asksName && (
          <div id="newRoomYourNameRow" class="field">
            <label for="newRoomYourName">Your name</label>
            <input
              id="newRoomYourName"
              ref={nameField}
              maxLength={MAX_TYPED}
              aria-invalid={nameMissing}
              aria-describedby="newRoomYourNameError"
            />
            <p id="newRoomYourNameError" class="error" hidden={!nameMissing}>
              Type the name people here will see.
            </p>
          </div>
        )}
        <div class="rows">
          <SwitchSetting
            id="roomAsk"
            label="Ask me before anyone joins"
            hint={asks && 'You let each person in yourself, so someone has to be in the room when they arrive.'}
            isOn={asks}
            disabled={onNode}
            choose={setAsks}
          />
          {hasNode && (
            <SwitchSetting
              id="roomOnNode"
              label="Host on my node"
              hint={onNode && ON_NODE_HINT}
              isOn={onNode}
              choose={setOnNode}
            />
          )}
        </div>
        {!asks && (
          <LifetimeControls choice={lifetime} change={changeLifetime} seconds={seconds} alwaysDestructs={onNode} />
        )}
        {problem !== null && (
          <p id="createError" class="error" role="alert">
            {problem}
          </p>
        )}
      </SheetPage>
    </form>
  );
}
