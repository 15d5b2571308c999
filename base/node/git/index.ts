export { correctCaseSetting } from './case-of-names';
export { isChatWorktree, projectOfWorktree, worktreeContainer } from './chat-worktree';
export {
  belongsToCheckout,
  readCheckoutFolders,
} from './checkout-folders';
export { removeStaleLock, removeStaleLocks, removeStaleLocksIn } from './dead-locks';
export { excludeFromGit } from './exclude-from-git';
export { type CommitExtent, listHiddenFilesInCommit } from './files-shown-by-commit';
export { GitUnanswered, isConfirmedByGit, returnOnGitError } from './git-answers';
export { bootstrapGitEnvironment, resolvedGitPath } from './git-environment';
export {
  commonGitFolderOf,
  gitFolderOf,
  hasGitEntry,
  indexLockOf,
  parseLinkedGitFolder,
  readCurrentBranch,
  readRefFile,
  topLevelOf,
} from './git-folder';
export {
  branchNameOf,
  findSettingValue,
  ignoreRuleFor,
  type ListedWorktree,
  parseGitSettings,
  parseWorktrees,
  splitAtNul,
  trimGitOutput,
} from './git-lists';
export {
  areHooksOff,
  createGitEnvironment,
  type GitSetting,
  gitSettingsForAgents,
  gitSettingsForHost,
  gitSettingsFromEnvironment,
  isolatedFromInheritedRepository,
  offlineGitEnvironment,
  withGitSettings,
  withoutGitHooks,
} from './git-settings';
export { isGuestWorktree, markGuestWorktree, unmarkGuestWorktree } from './guest-worktree';
export { getHookSettings } from './hooks-below-git';
export { isIgnoredByGit } from './ignored-by-git';
export {
  flushAfterGit,
  flushNewFolder,
  flushWorktreeLinks,
  getMissingFsyncSettings,
} from './lasting-changes';
export {
  describeExcludedFiles,
  excludeEnvFilesNamedIn,
  excludeNewEnvFiles,
  isPrivateEnvFile,
  listNewEnvFiles,
  takeExcludedFilesMessage,
  withoutSecrets,
} from './leave-out-secrets';
export { describeLockHolder } from './lock-holder';
export {
  findEmptyFiles,
  repairAfterPowerCut,
  takeRepairNoteForAgent,
  takeRepairNoteForUser,
} from './mend-after-cut';
export { findMissingIdentityParts, type IdentityPart } from './missing-identity';
export { type ConfiguredProgram, findConfiguredPrograms } from './named-programs';
export { environmentForGitCommand, installNetworkEnvironment } from './network-environment';
export {
  assertNoUncommittedWorkLost,
  canDeleteSubmodule,
  findSubmoduleAtRisk,
  listRemovedSubmodules,
  parentFoldersOf,
} from './open-work';
export { withProjectGitLock } from './project-git-lock';
export { explainGitError, GIT_IS_MISSING, isExplainedGitError } from './refusals';
export {
  assertNoGitOperationInProgress,
  ensureProjectGitRepository,
  findCheckoutProblem,
  findUnfinishedOperation,
  hasImportableGitRepository,
  initializeGitRepository,
} from './repository';
export {
  type CommandOptions,
  type CommandResult,
  describeRunFailure,
  GIT_TIMEOUT_MS,
  runCommand,
  runGitCommand,
} from './run-command';
export {
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  type GitRunOptions,
  listWithGit,
  runGit,
} from './run-git';
export { runGitProcess } from './run-own-git';
export {
  getMergeRepository,
  isKnownNewerThanMergeBase,
  type MergedCommits,
  type MergeRepository,
  mergeTrees,
  squashMerge,
  VOSTREL_AUTHOR_OPTIONS,
} from './squash-merge';
export { recordStagedFiles, restageLeftoverFiles } from './staged-again';
export {
  checkOutSubmodule,
  ensureSubmoduleCommit,
  hasEverUsedSubmoduleCommit,
  updateOutdatedSubmodules,
} from './submodules-left-behind';
