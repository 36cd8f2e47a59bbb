/*
 * Shows who can receive what goes into a room, and prints texts and records exactly as they will
 * be sent or were kept. The sharing details hold no state of their own: the caller passes the list
 * in, and each toggle goes back through its callback, so the caller decides what the next drawing
 * shows.
 */
import { formatFullTime } from '../../../lib/ui/dates.ts';
import type { AgentDesk, Audience } from './desk.ts';

/**
 * The list doubles as the open flag: null is folded, and any list, even an empty one, is unfolded.
 * A browser also fires the toggle event when drawing changes the open attribute, so a list already
 * held is passed back unchanged, and the room is asked for its people only when there is none.
 */
type AudienceProps = {
  readonly desk: AgentDesk;
  readonly seen: Audience;
  /** The person looks who can read along, or has folded that away. */
  see(seen: Audience): void;
};

const PROVIDERS =
  'The room does not attest model-provider destinations or tool permissions. Check those in your agent installation. Plosket offers work; the agent must separately enforce its execution authority.';

/** Shows who can read what is shared. In a room that the chat page lends, it stays as the person has unfolded it. */
export function SharingDetails({ desk: { room }, seen, see }: AudienceProps) {
  const { roomId, endsAt, destructs } = room;
  return (
    <details
      open={seen !== null}
      onToggle={({ currentTarget }) => see(currentTarget.open ? (seen ?? room.people()) : null)}
    >
      <summary>Sharing details</summary>
      <div class="hint">
        <p>
          Room {roomId.slice(0, 12)}…. Everyone admitted to this room can receive the assignment, including other
          devices. Selecting an agent does not narrow that audience. This presence list can omit offline members who can
          still decrypt room messages.
        </p>
        <p>{endsAt === null ? 'No room expiry was declared.' : `Room expires at ${formatFullTime(endsAt)}.`}</p>
        <ul>
          {seen?.map(({ participant, name, devices, agent }) => (
            <li key={participant} dir="auto">
              {name ?? `${participant.slice(0, 12)}…`} ({participant}); {devices.length} installation(s)
              {agent && '; agent'}
            </li>
          ))}
        </ul>
        <p>
          {destructs
            ? 'This room has a self-destruct policy. Recipients may still retain copies.'
            : 'This room has no self-destruct flag. Recipients may retain the task and result.'}
        </p>
        <p>{PROVIDERS}</p>
      </div>
    </details>
  );
}

type ExactlyProps = { readonly label: string; readonly text: string };

/** Letter by letter. */
export const Exactly = ({ label, text }: ExactlyProps) => (
  <figure>
    <figcaption class="hint">{label}</figcaption>
    <pre dir="auto">{text}</pre>
  </figure>
);

/**
 * Indented by two spaces, so nested fields can be read one per line; {"op":"accept"} takes three
 * lines.
 */
export const ExactRecord = ({ label, record }: { readonly label: string; readonly record: object }) => (
  <Exactly label={label} text={JSON.stringify(record, null, 2)} />
);
