/** What this device keeps in rows of its own, outside the tables of boards. Each id begins with the name of its kind. */
export type DeviceRowKind = {
  readonly begins: string;
  /** The owners of the row, in the order in which its id names them behind the kind. */
  readonly of: readonly ('person' | 'board')[];
  /** Whether it goes when its board leaves this device. By "content" when only the row itself says which board that is. */
  readonly goesWithBoard: boolean | 'by content';
  /** Whether it goes when its person signs out and takes their boards along. */
  readonly goesWithPerson?: true;
};

/** What has no line here can't be found again when its board goes. */
export const DEVICE_ROWS: readonly DeviceRowKind[] = [
  // the key to all other rows belongs to no board
  { begins: 'row-key', of: [], goesWithBoard: false },
  { begins: 'identity:key:', of: [], goesWithBoard: false },
  { begins: 'last-counter:', of: ['board'], goesWithBoard: false },
  { begins: 'identity:credential:', of: ['person'], goesWithBoard: false },
  { begins: 'identity:revocation:', of: ['person'], goesWithBoard: false },
  { begins: 'identity:obrin-login:', of: [], goesWithBoard: false },
  { begins: 'identity:stash-journal:', of: ['person'], goesWithBoard: false, goesWithPerson: true },
  { begins: 'identity:pending-invitation:', of: ['person', 'board'], goesWithBoard: true, goesWithPerson: true },
  { begins: 'identity:join-rekeys:', of: ['person', 'board'], goesWithBoard: true, goesWithPerson: true },
  { begins: 'identity:recovery-follow:', of: ['person', 'board'], goesWithBoard: true, goesWithPerson: true },
  { begins: 'identity:approval:', of: ['person'], goesWithBoard: 'by content', goesWithPerson: true },
  { begins: 'ui:board-name:', of: ['board'], goesWithBoard: true },
  { begins: 'ui:first-look:', of: ['board'], goesWithBoard: true },
  { begins: 'ui:board-removed:', of: ['person', 'board'], goesWithBoard: false },
  { begins: 'ui:view:', of: ['person', 'board'], goesWithBoard: true, goesWithPerson: true },
  { begins: 'ui:name-offered:', of: ['person', 'board'], goesWithBoard: true, goesWithPerson: true },
  { begins: 'ui:draft:', of: ['person', 'board'], goesWithBoard: true, goesWithPerson: true },
  { begins: 'ui:joined-link:', of: ['person'], goesWithBoard: 'by content' },
  { begins: 'agent:application:', of: ['person', 'board'], goesWithBoard: true },
  { begins: 'agent:association:', of: ['person', 'board'], goesWithBoard: true },
  { begins: 'portability:file:', of: ['person', 'board'], goesWithBoard: true, goesWithPerson: true },
  { begins: 'portability:import:', of: ['person'], goesWithBoard: 'by content', goesWithPerson: true },
  { begins: 'attachment:upload:', of: ['person', 'board'], goesWithBoard: true, goesWithPerson: true },
  { begins: 'attachment:progress:', of: ['person', 'board'], goesWithBoard: true, goesWithPerson: true },
  { begins: 'peer-sync:', of: ['board'], goesWithBoard: true },
  { begins: 'keeper:close:', of: ['board'], goesWithBoard: true },
  { begins: 'keeper:membership:', of: ['board'], goesWithBoard: true },
  { begins: 'keeper:membership-old:', of: ['board'], goesWithBoard: true },
  { begins: 'keeper:relay-change:', of: ['board'], goesWithBoard: true },
  { begins: 'keeper:request:', of: ['board'], goesWithBoard: true },
  { begins: 'keeper:carried-owners:', of: ['board'], goesWithBoard: true },
  { begins: 'sender:observations:', of: ['board', 'person'], goesWithBoard: true },
  { begins: 'sender:1470:', of: ['board'], goesWithBoard: true },
  { begins: 'sender:1471:', of: ['board'], goesWithBoard: true },
  { begins: 'sender:1471-pace:', of: ['board'], goesWithBoard: true },
  { begins: 'snapshot:', of: ['board'], goesWithBoard: true },
  { begins: 'note-pairs:', of: ['board'], goesWithBoard: true },
  { begins: 'people:', of: ['board'], goesWithBoard: true },
  { begins: 'revocation:', of: ['board'], goesWithBoard: true },
  { begins: 'revoked:', of: ['board'], goesWithBoard: true },
];

/** How the ids of all rows of a kind begin that belong to a person and a board. */
export const deviceRowsOf = (
  { begins, of }: DeviceRowKind,
  owner: { readonly person: string; readonly boardId: string },
): string => begins + of.map((part) => (part === 'board' ? owner.boardId : owner.person)).join(':');
