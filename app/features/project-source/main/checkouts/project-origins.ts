import { canonicalPathKey, isSameFolder } from '../../../../../base/node/canonical-path';
import type { ConfiguredProgram } from '../../../../../base/node/git';
import type { TrustedProjectRoot } from '../files/trusted-project-root';

/** How projects came to this computer, as far as this run of the application has seen it. */
export class ProjectOrigins {
  private readonly withOurGit = new Set<string>();
  private readonly imported = new Set<string>();
  private readonly allowed = new Map<string, string>();
  private chosen: TrustedProjectRoot | null = null;
  /** From the folder to the generation of access in which it was made. */
  private readonly created = new Map<string, number>();

  /** Vostrel made the folder's repository, so its history is nobody's yet. */
  noteOurGit = (folder: string): void => void this.withOurGit.add(canonicalPathKey(folder));
  hasOurGit = (folder: string): boolean => this.withOurGit.has(canonicalPathKey(folder));

  noteCreated(folder: string, generation: number): void {
    this.created.set(canonicalPathKey(folder), generation);
  }

  isCreatedIn = (folder: string, generation: number): boolean =>
    this.created.get(canonicalPathKey(folder)) === generation;

  /** The user brought it: it has to have a repository of its own. */
  noteImported = (folder: string): void => void this.imported.add(canonicalPathKey(folder));

  /** What the user picks is no new project, wherever it came from. */
  notePicked(root: TrustedProjectRoot): void {
    this.chosen = root;
    this.created.delete(canonicalPathKey(root.path));
    this.noteImported(root.path);
  }

  /** The folder that was picked last, when it is this one. */
  chosenRoot = (folder: string): TrustedProjectRoot | null =>
    this.chosen && isSameFolder(this.chosen.path, folder) ? this.chosen : null;

  /** The user lets git start these there. */
  allow(folder: string, programs: readonly ConfiguredProgram[]): void {
    this.allowed.set(canonicalPathKey(folder), JSON.stringify(programs));
  }

  areAllowed = (folder: string, programs: readonly ConfiguredProgram[]): boolean =>
    this.allowed.get(canonicalPathKey(folder)) === JSON.stringify(programs);

  isImported = (folder: string): boolean => this.imported.has(canonicalPathKey(folder));
}
