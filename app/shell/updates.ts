/** Where newer versions of the application are announced. */
export interface UpdateFeed {
  url: string;
  /** For the feed's own origin only. */
  headers?: Record<string, string>;
}

export interface OfferedUpdate {
  version: string;
  /** Of the archive with the new application. */
  url: string;
  size: number;
  /** In Base64. */
  sha512: string;
}

export interface UpdateProgress {
  percent: number;
  bytesPerSecond: number;
  transferred: number;
  total: number;
}

export interface ShellUpdates {
  /** The feed's version when it is newer than this one, else null. */
  check(
    feed: UpdateFeed,
    current: { version: string; allowsPrerelease: boolean },
    signal: AbortSignal,
  ): Promise<OfferedUpdate | null>;
  /**
   * The path of the whole archive, as the feed describes it. Others in the folder go once it is there;
   * a failure leaves them.
   */
  download(
    feed: UpdateFeed,
    update: OfferedUpdate,
    folder: string,
    onProgress: (progress: UpdateProgress) => void,
    signal: AbortSignal,
  ): Promise<string>;
}
