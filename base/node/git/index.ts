export { isChatWorktree, projectOfWorktree, worktreeContainer } from './chat-worktree';
export {
  belongsToCheckout,
  readCheckoutFolders,
} from './checkout-folders';
export { type ConfiguredProgram, findConfiguredPrograms } from './configured-programs';
export {
  describeExcludedFiles,
  excludeEnvFilesNamedIn,
  excludeNewEnvFiles,
  isPrivateEnvFile,
  listNewEnvFiles,
  takeExcludedFilesMessage,
  withoutSecrets,
} from './exclude-env-files';
export { excludeFromGit } from './exclude-from-git';
export {
  flushAfterGit,
  flushNewFolder,
  flushWorktreeLinks,
  getMissingFsyncSettings,
} from './flush-to-disk';
export { bootstrapGitEnvironment, resolvedGitPath } from './git-environment';
export { explainGitError, GIT_IS_MISSING, isExplainedGitError } from './git-error-explanations';
export { GitUnanswered, isConfirmedByGit, returnOnGitError } from './git-failures';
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
export { type CommitExtent, listHiddenFilesInCommit } from './hidden-files-in-commit';
export { correctCaseSetting } from './ignore-case-setting';
export { isIgnoredByGit } from './ignored-by-git';
export { describeLockHolder } from './lock-holder';
export { findMissingIdentityParts, type IdentityPart } from './missing-identity';
export { environmentForGitCommand, installNetworkEnvironment } from './network-environment';
export {
  checkOutSubmodule,
  ensureSubmoduleCommit,
  hasEverUsedSubmoduleCommit,
  updateOutdatedSubmodules,
} from './outdated-submodules';
export {
  branchNameOf,
  findSettingValue,
  ignoreRuleFor,
  type ListedWorktree,
  parseGitSettings,
  parseWorktrees,
  splitAtNul,
  trimGitOutput,
} from './parse-git-output';
export {
  findEmptyFiles,
  repairAfterPowerCut,
  takeRepairNoteForAgent,
  takeRepairNoteForUser,
} from './power-cut-repair';
export { withProjectGitLock } from './project-git-lock';
export {
  assertNoGitOperationInProgress,
  ensureProjectGitRepository,
  findCheckoutProblem,
  findUnfinishedOperation,
  hasImportableGitRepository,
  initializeGitRepository,
} from './repository';
export { recordStagedFiles, restageLeftoverFiles } from './restage-files';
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
export { runGitProcess } from './run-git-process';
export {
  getMergeRepository,
  isKnownNewerThanMergeBase,
  type MergedCommits,
  type MergeRepository,
  mergeTrees,
  squashMerge,
  VOSTREL_AUTHOR_OPTIONS,
} from './squash-merge';
export { removeStaleLock, removeStaleLocks, removeStaleLocksIn } from './stale-locks';
export {
  assertNoUncommittedWorkLost,
  canDeleteSubmodule,
  findSubmoduleAtRisk,
  listRemovedSubmodules,
  parentFoldersOf,
} from './uncommitted-work';
export { getHookSettings } from './worktree-hooks';
