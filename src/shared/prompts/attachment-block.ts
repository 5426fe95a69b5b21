/** One file that a prompt refers to. */
export interface AttachmentReference {
  path: string;
  /** 0 when unknown or not an image. */
  width: number;
  height: number;
  name?: string;
}
