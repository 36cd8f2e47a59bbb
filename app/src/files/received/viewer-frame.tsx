import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';

type FrameProps = {
  readonly name: string;
  readonly address: string;
  /** Gives the frame its file. */
  hand(frame: Window): void;
  close(): void;
};

export const ViewerFrame = ({ name, address, hand, close }: FrameProps) => (
  <SheetPage id="attachmentTitle" title={name} close={close}>
    <iframe
      title={name}
      src={address}
      sandbox="allow-scripts"
      onLoad={({ currentTarget: { contentWindow } }) => contentWindow && hand(contentWindow)}
    />
  </SheetPage>
);
