type FilmProps = {
  readonly picture: MediaProvider;
  /** The engine wants a press first. */
  refused?(): void;
  /** It has another shape. */
  resized?(video: HTMLVideoElement): void;
};

/** Somebody's picture once more, beside where the call shows it. */
export const Film = ({ picture, refused = () => {}, resized = () => {} }: FilmProps) => (
  <video
    muted
    playsInline
    onResize={({ currentTarget }) => resized(currentTarget)}
    ref={(video) => {
      if (!video || video.srcObject === picture) return;
      video.srcObject = picture;
      video.play().catch((error: Error) => error.name === 'NotAllowedError' && refused());
    }}
  />
);
