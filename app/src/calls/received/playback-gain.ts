/** Makes a voice louder than it is sent: by itself, the element that plays it cannot do that. */
export type PlaybackGain = {
  /** As loud as this, from 0 to 2. */
  apply(element: HTMLAudioElement, track: MediaStreamTrack, level: number): void;
  detach(element: HTMLAudioElement): void;
  /** An empty name is the system's own choice. */
  useSpeaker(id: string): void;
  close(): void;
};

/** The engine's types do not know yet that a context can play somewhere else. */
type Context = AudioContext & { setSinkId?(id: string): Promise<void> };

type Boost = { readonly source: AudioNode; readonly gain: GainNode };

/** The context is made when somebody is to be louder. */
export function createPlaybackGain(createContext: () => Context = () => new AudioContext()): PlaybackGain {
  const boosts = new Map<HTMLAudioElement, Boost>();
  let context: Context | null = null;
  let speaker = '';

  function open(): Context {
    const opened = createContext();
    if (speaker) playAt(opened, speaker);
    return opened;
  }

  /** Until the context runs, the element goes on: nobody falls silent because of it. */
  async function boost(element: HTMLAudioElement, track: MediaStreamTrack, level: number): Promise<void> {
    context ??= open();
    const made = {
      source: context.createMediaStreamSource(new MediaStream([track])),
      gain: new GainNode(context, { gain: level }),
    };
    boosts.set(element, made);
    await context.resume();
    if (boosts.get(element) !== made) return;
    made.source.connect(made.gain).connect(context.destination);
    element.muted = true;
  }

  function detach(element: HTMLAudioElement): void {
    const made = boosts.get(element);
    boosts.delete(element);
    made?.source.disconnect();
    made?.gain.disconnect();
    element.muted = false;
  }

  return {
    apply(element, track, level) {
      element.volume = Math.min(1, level);
      const made = boosts.get(element);
      if (level <= 1) detach(element);
      else if (made) made.gain.gain.value = level;
      else boost(element, track, level).catch((error) => console.warn('Somebody cannot be made louder:', error));
    },
    detach,
    useSpeaker(id) {
      if (id === speaker) return;
      speaker = id;
      if (context) playAt(context, id);
    },
    close() {
      for (const element of boosts.keys()) detach(element);
      void context?.close();
    },
  };
}

/** Where it is away, the one before goes on. */
function playAt(place: Pick<Context, 'setSinkId'>, id: string): void {
  place.setSinkId?.(id).catch((error) => console.warn('The speaker could not be changed:', error));
}
