/**
 * Files that were dropped on the window's page. It passes them to the main process to get their paths, which
 * the browser doesn't tell a page.
 */
export interface DroppedFiles {
  files: File[];
  /** Receives the paths of the files. Those that aren't stored on a disk are left out. */
  settle(paths: string[]): void;
}
