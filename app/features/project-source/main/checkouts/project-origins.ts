import { canonicalPathKey, isSameFolder } from '../../../../../base/node/canonical-path';
import type { ConfiguredProgram } from '../../../../../base/node/git';
import type { TrustedProjectRoot } from '../files/trusted-project-root';

/** Remembers, until the application quits, how each project folder was added (for example, created or opened). */
export class ProjectOrigins {
  private readonly withOurGit = new Set<string>();
  private readonly imported = new Set<string>();
  private readonly allowed = new Map<string, string>();
  private chosen: TrustedProjectRoot | null = null;
  /** Maps each folder that Vostrel created to the project registry's version number at that time. */
  private readonly created = new Map<string, number>();

  /** Records that Vostrel created the folder's repository, which therefore has no commits of the user yet. */
  recordRepositoryCreation = (folder: string): void =>
    void this.withOurGit.add(canonicalPathKey(folder));
  isRepositoryFromVostrel = (folder: string): boolean =>
    this.withOurGit.has(canonicalPathKey(folder));

  noteCreated(folder: string, generation: number): void {
    this.created.set(canonicalPathKey(folder), generation);
  }

  isCreatedIn = (folder: string, generation: number): boolean =>
    this.created.get(canonicalPathKey(folder)) === generation;

  /**
   * Records that the user has opened an existing folder as a project. Such a folder is only accepted if it has a git
   * repository.
   */
  recordOpenedExistingFolder = (folder: string): void =>
    void this.imported.add(canonicalPathKey(folder));

  /**
   * Records that the user picked this folder. From then on, it counts as an existing folder, even if Vostrel created
   * it.
   */
  recordPickedFolder(root: TrustedProjectRoot): void {
    this.chosen = root;
    this.created.delete(canonicalPathKey(root.path));
    this.recordOpenedExistingFolder(root.path);
  }

  /** Returns the path and identity of this folder if it is the one that the user picked last, otherwise null. */
  getPickedRoot = (folder: string): TrustedProjectRoot | null =>
    this.chosen && isSameFolder(this.chosen.path, folder) ? this.chosen : null;

  /** Records that the user lets git start these programs in the folder. */
  allow(folder: string, programs: readonly ConfiguredProgram[]): void {
    this.allowed.set(canonicalPathKey(folder), JSON.stringify(programs));
  }

  areAllowed = (folder: string, programs: readonly ConfiguredProgram[]): boolean =>
    this.allowed.get(canonicalPathKey(folder)) === JSON.stringify(programs);

  isImported = (folder: string): boolean => this.imported.has(canonicalPathKey(folder));
}
