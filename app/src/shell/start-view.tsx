import { render } from 'preact';
import { Sprig } from './sprig.tsx';

export type StartElements = {
  /** `startWords` of the page's own markup. */
  readonly words: HTMLElement;
  /** The button `newRoom`. */
  readonly newRoom: HTMLElement;
};

/** What the main pane says while no room is on screen. */
export function drawStart({ words, newRoom }: StartElements, hasRooms: boolean): void {
  render(hasRooms ? <h1>Choose a room</h1> : <Welcome />, words);
  newRoom.textContent = hasRooms ? 'New room' : 'Start a room';
}

const Welcome = () => (
  <>
    <Sprig />
    <h1>Welcome to Quendle</h1>
    <p>Start a room and invite people with its link. Only those in the room can read what is written there.</p>
  </>
);
