/** The host's answer to a page that shows a stored image. */
export interface StoredImage {
  /** The image's `data:` address; null when it no longer exists. */
  dataUrl: string | null;
  /** The number of the bytes that come apart; then the address is only their beginning. */
  bytesId?: number;
}
