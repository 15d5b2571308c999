/**
 * Files that the user has dropped on the window's page. Since the browser doesn't tell the page their paths, the page
 * sends this object to the main process, which finds out the paths and calls `settle` with them.
 */
export interface DroppedFiles {
  files: File[];
  /**
   * Called with the paths of the requested files. Files that aren't on disk have no path, so they are missing from the
   * list.
   */
  settle(paths: string[]): void;
}
