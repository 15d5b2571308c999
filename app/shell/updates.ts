/** The address at which new versions of the application are announced. */
export interface UpdateFeed {
  url: string;
  /** Request headers, which are sent only to the origin of `url`. */
  headers?: Record<string, string>;
}

export interface OfferedUpdate {
  version: string;
  /** The URL of the archive that contains the new version. */
  url: string;
  size: number;
  /** The SHA-512 hash of the archive, in Base64. */
  sha512: string;
}

export interface UpdateProgress {
  percent: number;
  bytesPerSecond: number;
  transferred: number;
  total: number;
}

export interface ShellUpdates {
  /** Returns the version that the feed offers if it is newer than the current one, otherwise null. */
  check(
    feed: UpdateFeed,
    current: { version: string; allowsPrerelease: boolean },
    signal: AbortSignal,
  ): Promise<OfferedUpdate | null>;
  /**
   * Downloads the update to `folder`, checks its size and hash, and returns the archive's path. Deletes all other files
   * in the folder unless the download fails.
   */
  download(
    feed: UpdateFeed,
    update: OfferedUpdate,
    folder: string,
    onProgress: (progress: UpdateProgress) => void,
    signal: AbortSignal,
  ): Promise<string>;
}
