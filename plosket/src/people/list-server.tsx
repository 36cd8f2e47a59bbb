import { fileServerOrigin } from '../../../lib/board/places/file-server-origin.ts';
import { saveFileServers } from '../../../lib/board/store/boards-here.ts';
import { AddressForm } from './address-form.tsx';
import type { PageProps } from './pages.ts';

/** The person's own list of boards has to lie somewhere. */
export function ListServerPage({ pages: { board, model } }: PageProps) {
  const { database, person } = board.boards;

  async function save(address: string): Promise<string | null> {
    const server = fileServerOrigin(address);
    if (!server) return 'Use a file server address starting with https://';
    await saveFileServers(database, person.pubkey, [server]);
    await model.saveList();
    return null;
  }

  return (
    <AddressForm
      id="list-server"
      label="Your file server"
      hint="Your encrypted board list is saved here. Your signer may ask you to approve."
      button="Add file server"
      isOff={model.list === 'saving'}
      submit={save}
    />
  );
}
