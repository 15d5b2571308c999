import type { HidingRule } from '../../../../../base/node/hidden-file';

/** What a guest of this computer sees of a checkout, and gives to others. */
export interface GuestView {
  hides: HidingRule;
  /** Once a file is committed, others can read it. */
  mayCommit: (path: string) => boolean;
  /** The commit that he may pull or merge. */
  mayBring: string | null;
}
