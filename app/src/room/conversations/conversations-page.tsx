/*
 * Lists the conversations of a room as rows to go to, and below them offers to discard a draft,
 * close a conversation or open a new one. The last two are for admins and go through run, which
 * puts the outcome, good or bad, into one status line. The rows and the current conversation are
 * read at each render, and the buttons below act on that current conversation.
 */
import { useRef, useState } from 'preact/hooks';
import { messageOf } from '../../../../lib/message-of.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import type { HostActions } from '../control/host-actions.ts';
import { isAgentChannel, MAIN_CONVERSATION, wordsOf } from './conversation-list.ts';
import { Draft } from './conversation-tabs.tsx';
import type { FollowedConversations } from './follow-conversations.ts';

type ConversationsPageProps = {
  readonly conversations: FollowedConversations;
  readonly host: Pick<HostActions, 'isAdmin' | 'openNewChannel' | 'closeChannel'>;
  /** Once the person has gone to one. */
  close(): void;
};

/** All conversations of a room, with what can be done about them. */
export function ConversationsPage({ conversations, host, close }: ConversationsPageProps) {
  const { current, selectConversation, discardDraft } = conversations;
  const rows = conversations.rows();
  // Undefined where rows() is empty because the room has a single conversation; there is then no
  // discard button either.
  const shown = rows.find(({ name }) => name === current);
  const [status, setStatus] = useState('');
  const canBeClosed = current !== MAIN_CONVERSATION && !isAgentChannel(current) && !shown?.isClosed;

  /** Gives whether it went well. */
  async function run(work: () => Promise<string>): Promise<boolean> {
    // The text that work resolves to and the message of its error both end in the status line, so
    // callers never see a rejection. NewChannel needs the boolean to decide whether to empty its
    // field.
    try {
      setStatus(await work());
      return true;
    } catch (error) {
      setStatus(messageOf(error));
      return false;
    }
  }

  return (
    <>
      <div id="channelBar" class="rows">
        {rows.map((row) => (
          <button
            key={row.name}
            class="row"
            type="button"
            aria-current={row.name === current || undefined}
            onClick={() => {
              close();
              selectConversation(row.name);
            }}
          >
            <span class="row-icon">
              <Icon name="chat" />
            </span>
            <span class="row-title">
              {wordsOf(row.name).label} <Draft row={row} />
            </span>
            <span class="row-line">{wordsOf(row.name).about}</span>
          </button>
        ))}
      </div>
      {shown?.hasDraft && (
        <button id="discardDraft" type="button" onClick={() => void discardDraft(current)}>
          Discard draft
        </button>
      )}
      {host.isAdmin && canBeClosed && (
        <CloseChannel key={current} name={current} close={() => run(() => host.closeChannel(current))} />
      )}
      {host.isAdmin && <NewChannel open={(name) => run(() => host.openNewChannel(name))} />}
      <p class="hint" role="status">
        {status}
      </p>
    </>
  );
}

/** Asks again before it does anything. */
function CloseChannel({ name, close }: { readonly name: string; close(): void }) {
  // The parent gives this component the conversation's name as key, so going to another
  // conversation starts with a fresh question. Without the key, a first press on one could confirm
  // the closing of another.
  const [isSure, setSure] = useState(false);
  const press = () => {
    // The first press changes the label, the second calls close and turns the label back, so a
    // third press asks again.
    if (isSure) close();
    setSure(!isSure);
  };
  return (
    <button id="channelClose" type="button" onClick={press}>
      {isSure ? `Really close ${name}? Nothing is deleted` : `Close ${name}`}
    </button>
  );
}

function NewChannel({ open }: { open(name: string): Promise<boolean> }) {
  const field = useRef<HTMLInputElement>(null);
  const submit = async (event: SubmitEvent) => {
    // Keeps the browser from submitting the form itself and loading the page anew.
    event.preventDefault();
    // The typed name stays in the field when opening failed, so that it can be corrected.
    if (field.current && (await open(field.current.value))) field.current.value = '';
  };
  return (
    <form id="channelNew" class="field" noValidate autocomplete="off" onSubmit={submit}>
      <label for="channelName">New conversation</label>
      <div class="with-button">
        <input id="channelName" ref={field} maxLength={64} />
        <button type="submit">Open</button>
      </div>
    </form>
  );
}
