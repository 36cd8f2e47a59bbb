type FrameProps = {
  readonly name: string;
  readonly address: string;
  /** Gives the frame its file. */
  hand(frame: Window): void;
  close(): void;
};

export const ViewerFrame = ({ name, address, hand, close }: FrameProps) => (
  <div class="sheet-body">
    <h2 id="attachmentTitle" dir="auto">
      {name}
    </h2>
    <iframe
      title={name}
      src={address}
      sandbox="allow-scripts"
      onLoad={({ currentTarget: { contentWindow } }) => contentWindow && hand(contentWindow)}
    />
    <div class="sheet-buttons">
      <button type="button" onClick={close}>
        Close
      </button>
    </div>
  </div>
);
