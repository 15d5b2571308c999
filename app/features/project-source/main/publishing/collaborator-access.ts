import type { FileHidingRule } from '../../../../../base/node/hidden-file';

/** What a collaborator may see of a checkout on this computer, and share from it. */
export interface CollaboratorAccess {
  hides: FileHidingRule;
  /** Returns whether the collaborator may commit a file, which lets others read it. */
  mayCommit: (path: string) => boolean;
  /** The only commit that the collaborator may pull or merge. */
  mergeableCommit: string | null;
}
