import { nextMeeting, type WeeklyMeeting } from './weekly-link.ts';

/** When a weekly meeting is, for a guest who may live elsewhere than its host. */
export const Meeting = ({ meeting, nowMs }: { readonly meeting: WeeklyMeeting; readonly nowMs: number }) => {
  const { title, first, zone, minutes } = meeting;
  const next = nextMeeting(meeting, nowMs);
  const here = new Intl.DateTimeFormat(undefined, { dateStyle: 'full', timeStyle: 'short' });
  const there = new Intl.DateTimeFormat(undefined, { weekday: 'long', timeStyle: undefined, timeZone: zone });
  return (
    <section class="part weekly-meeting">
      <h3 dir="auto">{title}</h3>
      <p>
        {next <= nowMs ? 'On now, since ' : 'Next: '}
        <time dateTime={new Date(next).toISOString()}>{here.format(next)}</time>
      </p>
      <p class="hint">
        Each {there.format(next)} at {first.slice(-5)} in {zone.replaceAll('_', ' ')}, for {minutes} minutes
      </p>
    </section>
  );
};
