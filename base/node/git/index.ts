export { bootstrapGitEnvironment, resolvedGitPath } from './git-environment';
export { withProjectGitLock } from './project-git-lock';
export {
  assertNoGitOperationInProgress,
  ensureProjectGitRepository,
  hasGitEntry,
  hasImportableGitRepository,
  initializeGitRepository,
} from './repository';
export {
  type CommandOptions,
  type CommandResult,
  runCommand,
  runGitCommand,
  runGitMutationCommand,
} from './run-command';
export { type GitRunOptions, gitTimeoutForArgs, runGit } from './run-git';
