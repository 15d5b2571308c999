/**
 * Files that the user has dropped on the window's page. The browser hides their paths from the page, so the page sends
 * this object to the main process, which calls `settle` with the paths.
 */
export interface DroppedFiles {
  files: File[];
  /** Receives the paths of the files. Those that aren't stored on a disk are left out. */
  settle(paths: string[]): void;
}
