type FrameProps = {
  readonly name: string;
  readonly address: string;
  /** Gives the frame its file. */
  hand(frame: Window): void;
};

export const ViewerFrame = ({ name, address, hand }: FrameProps) => (
  <form method="dialog" class="sheet-body">
    <h2 id="attachmentTitle" dir="auto">
      {name}
    </h2>
    <iframe
      // it gets its file when it loads, so another file needs another frame
      key={hand}
      title={name}
      src={address}
      sandbox="allow-scripts"
      onLoad={({ currentTarget: { contentWindow } }) => contentWindow && hand(contentWindow)}
    />
    <div class="sheet-buttons">
      <button type="submit">Close</button>
    </div>
  </form>
);
