import { readdir } from 'node:fs/promises';
import { getErrorMessage } from '../../../../../base/common/message-of';
import {
  commitWithoutNewEnvFiles,
  correctIgnoreCaseSetting,
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  type GitRunOptions,
  isPrivateEnvFile,
  readCurrentBranch,
  returnOnGitError,
  runGit,
  runGitAndSplitOutputAtNul,
  updateOutdatedSubmodules,
} from '../../../../../base/node/git';
import type { GitCommitOptions } from './commit';
import { describeCommitRefusal } from './commit-refusal';
import { assertExactCommitScope } from './commit-scope';
import { recordFilesChangedByHooks } from './hook-changes';

/** Options for lists of tens of thousands of files, for example after a large folder was deleted. */
export const LONG_LISTS = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };

const HOOK_MESSAGE = 'Apply changes made by Git hooks';

/** Returns git's option for adding files outside a sparse checkout, if the checkout is sparse. */
export const getSparseOptionForGitAdd = async (
  checkout: string,
  gitOptions: GitRunOptions = {},
): Promise<string[]> => {
  const setting = ['config', '--bool', 'core.sparseCheckout'];
  const isSparse = await runGit(setting, checkout, gitOptions).catch(returnOnGitError(''));
  return isSparse === 'true' ? ['--sparse'] : [];
};

/** Creates one commit of a checkout. The caller has checked that it can be committed. */
export class WorkspaceCommit {
  constructor(
    private readonly checkout: string,
    private readonly message: string,
    private readonly identity: readonly string[],
    private readonly options: GitCommitOptions,
  ) {}

  /** Creates the commit, and returns its ID. Returns null if there is nothing to commit. */
  async make(): Promise<string | null> {
    const { changedFiles: scope, stagedOnly, beforeCommit } = this.options;
    await correctIgnoreCaseSetting(this.checkout, this.options);
    const unstaged = stagedOnly ? await this.listUnstaged() : [];
    const stageAndCommit = async () => {
      await this.stage();
      return this.commitStaged();
    };
    const committed = stagedOnly
      ? await this.commitStaged()
      : await this.restoringStaged(stageAndCommit);
    if (!committed) return null;
    if (!scope && !beforeCommit) await this.commitHookChanges(committed, unstaged);
    return this.readHead();
  }

  private get patient(): GitRunOptions {
    return { ...this.options, timeoutMs: this.options.timeoutMs ?? GIT_HOOK_TIMEOUT_MS };
  }

  private git = (...args: string[]) => runGit(args, this.checkout, this.options);

  private readHead = async (git = this.git) =>
    (await readCurrentBranch(this.checkout))?.commit ?? git('rev-parse', '--revs-only', 'HEAD');

  private listPaths = (...args: string[]) =>
    runGitAndSplitOutputAtNul([...args, '-z'], this.checkout, { ...this.options, ...LONG_LISTS });

  private listStaged = () => this.listPaths('diff', '--cached', '--no-renames', '--name-only');

  private listUnstaged = () =>
    this.listPaths('diff', '--no-renames', '--ignore-submodules=dirty', '--name-only');

  private async stage(): Promise<void> {
    const { changedFiles: scope } = this.options;
    await updateOutdatedSubmodules(this.checkout, this.options);
    if (!scope) {
      const add = ['add', '-A', ...(await getSparseOptionForGitAdd(this.checkout, this.options))];
      await runGit(add, this.checkout, this.patient);
      return;
    }
    const changed = await this.listPaths('diff', '--no-renames', '--name-only');
    const untracked = await this.listPaths('ls-files', '--others', '--exclude-standard');
    const staged = await this.listStaged();
    const unstaged = [...changed, ...untracked];
    assertExactCommitScope(scope, [...staged, ...unstaged]);
    if (unstaged.length > 0) await this.stagePaths(unstaged);
  }

  private async stagePaths(paths: readonly string[]): Promise<void> {
    const sparse = await getSparseOptionForGitAdd(this.checkout, this.options);
    // The paths are sent as input, because the length of a command line is limited.
    const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];
    const add = ['--literal-pathspecs', 'add', '-A', ...sparse, ...fromInput];
    const input = [...new Set(paths)].join('\0');
    await runGit(add, this.checkout, { ...this.patient, input });
  }

  /** Commits the staged files, and returns their names. Returns null if there are none. */
  private async commitStaged(): Promise<string[] | null> {
    const staged = await this.listStaged();
    if (!staged.some(isPrivateEnvFile)) return this.commitThese(staged);
    // The file list must be read here, because `commitWithoutNewEnvFiles` unstages new secret files before it runs this
    // callback.
    const commit = async () => this.commitThese(await this.listStaged());
    return commitWithoutNewEnvFiles(this.checkout, commit, this.options);
  }

  private async commitThese(staged: string[]): Promise<string[] | null> {
    const { changedFiles: scope, allowEmpty, beforeCommit } = this.options;
    if (staged.length === 0 && !allowEmpty) return null;
    if (scope) assertExactCommitScope(scope, staged);
    await this.assertGuestMayCommit();
    if (beforeCommit) await beforeCommit(await this.git('write-tree'));
    await this.commitIndex(this.message);
    return staged;
  }

  private async assertGuestMayCommit(): Promise<void> {
    const { guest } = this.options;
    if (!guest) return;
    const list = ['diff', '--cached', '--no-renames', '--diff-filter=d', '--name-only'];
    const files = await this.listPaths(...list);
    if (!files.every(guest.mayCommit)) {
      throw new Error(
        'The commit would include files that only the person who hosts this chat can see. If you try again, this person will be asked for permission.',
      );
    }
  }

  private async commitIndex(message: string): Promise<void> {
    const headBefore = await this.readHead();
    const allowEmpty = this.options.allowEmpty ? ['--allow-empty'] : [];
    // `--quiet` keeps git from listing all files of a first commit, which can be more output than is allowed.
    const commit = [...this.identity, 'commit', '--quiet', ...allowEmpty, '-m', message];
    try {
      await runGit(commit, this.checkout, this.patient);
    } catch (error) {
      const head = await this.readHead();
      // A new commit exists, so git didn't reject it. Something later failed, such as a hook that timed out, so rethrow
      // the error.
      if (head !== headBefore) throw error;
      throw new Error(describeCommitRefusal(error));
    }
  }

  private async hasHook(): Promise<boolean> {
    const folder = await this.git('rev-parse', '--path-format=absolute', '--git-path', 'hooks');
    const names = await readdir(folder).catch(() => []);
    return names.some((name) => name.includes('commit') && !name.endsWith('.sample'));
  }

  /** Commits the changes that hooks have made. Some hooks format files after a commit, but don't stage them. */
  private async commitHookChanges(
    committed: readonly string[],
    unstaged: readonly string[],
  ): Promise<void> {
    if (!(await this.hasHook())) return;
    const partlyCommitted = new Set(unstaged);
    const completelyCommitted = new Set(committed.filter((path) => !partlyCommitted.has(path)));
    const currentlyChanged = await this.listUnstaged();
    const changed = currentlyChanged.filter((path) => completelyCommitted.has(path));
    if (changed.length === 0) return;
    try {
      await this.stagePaths(changed);
      await this.commitIndex(HOOK_MESSAGE).catch(() => this.commitIndex(this.message));
      recordFilesChangedByHooks(this.checkout, changed);
    } catch (error) {
      // Only logs the failure: the user's changes are committed, and the rest can be committed next time.
      console.warn('[git] changes made by hooks could not be committed:', getErrorMessage(error));
    }
  }

  /** Runs a commit. If it fails, restores what the user had staged before. */
  private async restoringStaged<Result>(commit: () => Promise<Result>): Promise<Result> {
    // Don't pass on `signal`: even if the user cancels the commit, the staged files must be restored.
    const { env, gitPath } = this.options;
    const git = (...args: string[]) => runGit(args, this.checkout, { env, gitPath });
    const headBefore = await this.readHead(git);
    const stagedTree = await git('write-tree');
    const restore = async () => {
      const head = await this.readHead(git);
      if (head === headBefore) await git('read-tree', '-m', stagedTree);
    };
    try {
      return await commit();
    } catch (error) {
      await restore().catch((reason) => console.warn('[git] staged changes not restored', reason));
      throw error;
    }
  }
}
