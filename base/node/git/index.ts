export { correctCaseSetting } from './case-of-names';
export { isMadeForConversation, projectBeside, worktreeContainer } from './chat-worktree';
export {
  belongsToCheckout,
  readCheckoutFolders,
} from './checkout-folders';
export { removeDeadLock, removeDeadLocks, removeDeadLocksIn } from './dead-locks';
export { excludeFromGit } from './exclude-from-git';
export { type CommitExtent, listFilesShownByCommit } from './files-shown-by-commit';
export { GitUnanswered, ifNothing, isAgreed } from './git-answers';
export { bootstrapGitEnvironment, resolvedGitPath } from './git-environment';
export {
  commonFolderOf,
  gitFolderOf,
  hasGitEntry,
  indexLockOf,
  linkedGitFolder,
  readBranchFile,
  readRefFile,
  topLevelOf,
} from './git-folder';
export {
  branchNameOf,
  ignoreRuleFor,
  type ListedWorktree,
  parseGitSettings,
  parseWorktrees,
  settingOf,
  splitList,
  trimAnswer,
} from './git-lists';
export {
  areHooksOff,
  type GitSetting,
  isolatedFromInheritedRepository,
  offlineGitEnvironment,
  ownGitEnvironment,
  settingsForCommands,
  settingsForHost,
  settingsIn,
  withGitSettings,
  withoutGitHooks,
} from './git-settings';
export { isGuestWorktree, markGuestWorktree, unmarkGuestWorktree } from './guest-worktree';
export { settingsForHooks } from './hooks-below-git';
export { isIgnoredByGit } from './ignored-by-git';
export {
  flushAfterGit,
  flushFiles,
  flushLinks,
  settingsForDisk,
} from './lasting-changes';
export {
  isPrivateEnvFile,
  leaveOutNamedSecrets,
  leaveOutSecrets,
  listSecrets,
  tellOfAllSecrets,
  tellOfSecrets,
  withoutSecrets,
} from './leave-out-secrets';
export { lockHolder } from './lock-holder';
export { findEmptied, mendAfterCut, takeMendedNote, takeMending } from './mend-after-cut';
export { findMissingIdentityParts, type IdentityPart } from './missing-identity';
export { findNamedPrograms, type NamedProgram } from './named-programs';
export { environmentFor, installNetworkEnvironment } from './network-environment';
export {
  assertOpenWorkStays,
  findLostSubmodule,
  foldersOf,
  hasNothingOfItsOwn,
  listFormerSubmodules,
} from './open-work';
export { withProjectGitLock } from './project-git-lock';
export { explainRefusal, GIT_IS_MISSING, isExplained } from './refusals';
export {
  assertNoGitOperationInProgress,
  ensureProjectGitRepository,
  findOpenOperation,
  hasImportableGitRepository,
  initializeGitRepository,
  lossOfCheckout,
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
export { runOwnGit } from './run-own-git';
export {
  isKnownNewest,
  type MergedCommits,
  type MergeRepository,
  mergeTrees,
  NOBODY,
  repositoryOf,
  squashMerge,
} from './squash-merge';
export { noteStaged, stageLeftOver } from './staged-again';
export {
  bringSubmodulesAlong,
  checkOutSubmodule,
  hasNamed,
  hasSubmoduleCommit,
} from './submodules-left-behind';
