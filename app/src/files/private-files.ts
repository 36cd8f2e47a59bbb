import type { AttachmentRef } from '../../../lib/chat/attachments.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { SealNeeds, UploadOrder } from './attach/upload-file.ts';

/** The file store on a person's own home server, for rooms that go over it. */
export type PrivateFiles = {
  /** Asks the person first whether files of the room may go there. */
  upload(room: OpenRoom, file: File, order: UploadOrder, needs: SealNeeds): Promise<AttachmentRef>;
  /** Gives the envelope. */
  download(roomId: string, attachment: AttachmentRef): Promise<Blob>;
};

export const isPrivateFile = ({ url }: Pick<AttachmentRef, 'url'>): boolean => url.startsWith('tvt://');
