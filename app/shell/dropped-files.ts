/** The window's page asks the main process where files lie: a document itself never learns that. */
export interface DroppedFiles {
  files: File[];
  /** Gets the paths of those that lie on a disk. */
  settle(paths: string[]): void;
}
