export { getProjectFolderOfWorktree, getWorktreesFolder, isChatWorktree } from './chat-worktree';
export {
  belongsToCheckout,
  readCheckoutAndGitFolderPaths,
} from './checkout-folders';
export {
  isCollaboratorWorktree,
  markWorktreeAsCreatedForCollaborator,
  unmarkCollaboratorWorktree,
} from './collaborator-worktree';
export { type ConfiguredProgram, findProgramsRunByGitSettings } from './configured-programs';
export {
  commitWithoutNewEnvFiles,
  describeFilesExcludedFromCommits,
  describeFilesNewlyExcludedFromCommits,
  excludeNewEnvFilesFromCommit,
  isPrivateEnvFile,
  listNewEnvFiles,
  makeGitIgnoreEnvFiles,
} from './exclude-env-files';
export { addLocalIgnoreRules } from './exclude-from-git';
export {
  flushBranchesToDiskAfterGitCommand,
  flushNewFolderToDisk,
  flushNewWorktreeMetadataToDisk,
  getFsyncSettingsNotSetByUser,
} from './flush-to-disk';
export { bootstrapGitEnvironment, resolvedGitPath } from './git-environment';
export {
  explainGitError,
  GIT_IS_MISSING,
  mustShowGitErrorToUser,
} from './git-error-explanations';
export { GitUnanswered, hasGitCommandSucceeded, returnOnGitError } from './git-failures';
export {
  findGitFolder,
  getCheckoutRoot,
  getIndexLockPath,
  hasGitEntry,
  parseLinkedGitFolder,
  readCurrentBranch,
  readRefFile,
  resolveCommonGitFolder,
} from './git-folder';
export {
  areGitHooksDisabled,
  createGitEnvironment,
  createOfflineGitEnvironment,
  type GitSetting,
  getGitSettingsForAgents,
  getVostrelGitServerSettings,
  isolatedFromInheritedRepository,
  readGitSettingsFromEnvironment,
  runWithoutGitHooks,
  withGitSettings,
} from './git-settings';
export { type AllOrStagedChanges, listHiddenFilesInNextCommit } from './hidden-files-in-commit';
export { correctIgnoreCaseSetting } from './ignore-case-setting';
export { isIgnoredByGit } from './ignored-by-git';
export { describeGitLockHolder } from './lock-holder';
export { findMissingGitIdentityFields, type IdentityPart } from './missing-identity';
export {
  getEnvironmentForGitCommand,
  registerGitEnvironmentProvider,
} from './network-environment';
export {
  checkOutSubmodule,
  fetchSubmoduleCommitIfMissing,
  updateOutdatedSubmodules,
  wasSubmoduleCommitEverReferenced,
} from './outdated-submodules';
export {
  CREATES_COMMIT,
  createIgnoreRule,
  findSettingValue,
  getBranchName,
  type ListedWorktree,
  parseGitSettings,
  parseWorktrees,
  splitAtNul,
  trimGitOutputButNotPaths,
} from './parse-git-output';
export {
  findEmptyFiles,
  readAndClearRepairNoteForAgent,
  readAndClearRepairNoteForUser,
  repairCheckoutAfterPowerCut,
} from './power-cut-repair';
export { withProjectGitLock } from './project-git-lock';
export { mayHaveLostCommit, readFormerHeads } from './reflog-file';
export {
  assertNoGitOperationInProgress,
  ensureProjectGitRepository,
  findReasonCheckoutIsUnusable,
  getNameOfUnfinishedGitOperation,
  hasImportableGitRepository,
  initializeGitRepository,
} from './repository';
export { restoreStagedFilesAfterCrash, saveStagedFilesToRestoreLater } from './restage-files';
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
  runGit,
  runGitAndSplitOutputAtNul,
} from './run-git';
export { runProgramThatUsesGit } from './run-git-process';
export {
  getRepositoryForMerge,
  type MergedCommits,
  mergeTrees,
  type RepositoryForMerge,
  squashMerge,
  VOSTREL_AUTHOR_OPTIONS,
  wasLatestMergeSquashed,
} from './squash-merge';
export { removeStaleGitLocks, removeStaleLock, removeStaleLocksInGitFolder } from './stale-locks';
export {
  assertNoUncommittedWorkWouldBeLost,
  canDeleteSubmoduleWithoutLosingWork,
  findSubmoduleThatWouldLoseWork,
  getParentFolders,
  listRemovedSubmodules,
} from './uncommitted-work';
export { getHookPathSettings } from './worktree-hooks';
