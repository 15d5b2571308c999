/**
 * Files that the user has dropped on the window's page. Since the browser doesn't tell the page their paths, the page
 * sends this object to the main process, which finds out the paths and calls `settle` with them.
 */
export interface DroppedFiles {
  files: File[];
  /** Receives the paths of the files. Those that aren't stored on a disk are left out. */
  settle(paths: string[]): void;
}
