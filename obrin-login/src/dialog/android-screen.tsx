import { useEffect, useState } from 'preact/hooks';
import { failureOf, hint, type Note, type ScreenProps, StatusLine, useLeft, WaitingScreen } from './screen.tsx';

/** The page leaves for the signer. It stays when no such app is installed: then the person needs a way back. */
export function AndroidScreen({ ways, back, cancel }: ScreenProps) {
  const left = useLeft();
  const [note, setNote] = useState<Note>(hint('Opening your signer…'));
  useEffect(() => {
    ways.withAndroidSigner(left).catch((error) => left.aborted || setNote(failureOf(error)));
  }, []);

  return (
    <WaitingScreen title="Approve in your signer app" back={back} cancel={cancel}>
      <p>This page opens again when you have approved. If nothing happens, no signer app is installed here.</p>
      <StatusLine id="obrin-login-android-status" note={note} />
    </WaitingScreen>
  );
}
