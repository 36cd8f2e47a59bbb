import { render } from 'preact';
import { Meeting } from './meeting.tsx';
import { readWeeklyLink } from './weekly-link.ts';

/** What a guest sees who opens a meeting's link in their browser. */
function draw(): void {
  const meeting = readWeeklyLink(location.href);
  render(
    meeting ? (
      <>
        <Meeting meeting={meeting} nowMs={Date.now()} />
        <a class="button primary" href={`../j/#${meeting.invite}`} referrerpolicy="no-referrer">
          Join the room
        </a>
      </>
    ) : (
      <p>This meeting link is not whole, or the host of its room did not write it. Ask for it again.</p>
    ),
    document.body,
  );
}

draw();
addEventListener('hashchange', draw);
