import type { FileHidingRule } from '../../../../../base/node/hidden-file';

/**
 * The permissions of a collaborator in a checkout on this computer: which files are hidden, which files may be
 * committed, and which commit may be pulled or merged.
 */
export interface CollaboratorAccess {
  hides: FileHidingRule;
  /** Returns whether the collaborator may commit a file, which lets others read it. */
  mayCommit: (path: string) => boolean;
  /** The only commit that the collaborator may pull or merge. */
  mergeableCommit: string | null;
}
