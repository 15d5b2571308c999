import { readdir } from 'node:fs/promises';
import { messageOf } from '../../../../../base/common/message-of';
import {
  correctCaseSetting,
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  type GitRunOptions,
  isPrivateEnvFile,
  listWithGit,
  readCurrentBranch,
  returnOnGitError,
  runGit,
  updateOutdatedSubmodules,
  withoutSecrets,
} from '../../../../../base/node/git';
import type { GitCommitOptions } from './commit';
import { describeCommitRefusal } from './commit-refusal';
import { assertExactCommitScope } from './commit-scope';
import { noteHookChanges } from './hook-changes';

/** A clean-up may change tens of thousands of files. */
export const LONG_LISTS = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };

const HOOK_MESSAGE = 'Apply what a hook of the project has changed';

/** Outside a sparse checkout git adds files only when it is told to. */
export const sparseOption = async (
  checkout: string,
  run: GitRunOptions = {},
): Promise<string[]> => {
  const setting = ['config', '--bool', 'core.sparseCheckout'];
  const isSparse = await runGit(setting, checkout, run).catch(returnOnGitError(''));
  return isSparse === 'true' ? ['--sparse'] : [];
};

/** One commit of a checkout that can be committed. */
export class WorkspaceCommit {
  constructor(
    private readonly checkout: string,
    private readonly message: string,
    /** The settings that git lacks of its user. */
    private readonly identity: readonly string[],
    private readonly options: GitCommitOptions,
  ) {}

  /** The commit's id; null when there was nothing to commit. */
  async make(): Promise<string | null> {
    const { changedFiles: scope, stagedOnly, beforeCommit } = this.options;
    await correctCaseSetting(this.checkout, this.options);
    const unstaged = stagedOnly ? await this.listUnstaged() : [];
    const committed = stagedOnly
      ? await this.commitStaged()
      : await this.restoringStaged(async () => {
          await this.stage();
          return this.commitStaged();
        });
    if (!committed) return null;
    // Whoever names the files, or the tree, wants no other.
    if (!scope && !beforeCommit) await this.commitHookChanges(committed, unstaged);
    return this.readHead();
  }

  /** For what runs hooks, or reads files that can have gigabytes. */
  private get patient(): GitRunOptions {
    return { ...this.options, timeoutMs: this.options.timeoutMs ?? GIT_HOOK_TIMEOUT_MS };
  }

  private git = (...args: string[]) => runGit(args, this.checkout, this.options);

  private readHead = async (git = this.git) =>
    (await readCurrentBranch(this.checkout))?.commit ?? git('rev-parse', '--revs-only', 'HEAD');

  private listPaths = (...args: string[]) =>
    listWithGit([...args, '-z'], this.checkout, { ...this.options, ...LONG_LISTS });

  private listStaged = () => this.listPaths('diff', '--cached', '--no-renames', '--name-only');

  private listUnstaged = () =>
    this.listPaths('diff', '--no-renames', '--ignore-submodules=dirty', '--name-only');

  private async stage(): Promise<void> {
    const { changedFiles: scope } = this.options;
    await updateOutdatedSubmodules(this.checkout, this.options);
    if (!scope) {
      const add = ['add', '-A', ...(await sparseOption(this.checkout, this.options))];
      await runGit(add, this.checkout, this.patient);
      return;
    }
    const toStage = [
      ...(await this.listPaths('diff', '--no-renames', '--name-only')),
      ...(await this.listPaths('ls-files', '--others', '--exclude-standard')),
    ];
    assertExactCommitScope(scope, [...(await this.listStaged()), ...toStage]);
    if (toStage.length > 0) await this.stagePaths(toStage);
  }

  private async stagePaths(paths: readonly string[]): Promise<void> {
    const sparse = await sparseOption(this.checkout, this.options);
    // By way of the input: a command line holds only so many paths.
    const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];
    const add = ['--literal-pathspecs', 'add', '-A', ...sparse, ...fromInput];
    const input = [...new Set(paths)].join('\0');
    await runGit(add, this.checkout, { ...this.patient, input });
  }

  /** Answers the files of the commit; null when there are none. */
  private async commitStaged(): Promise<string[] | null> {
    const staged = await this.listStaged();
    if (!staged.some(isPrivateEnvFile)) return this.commitThese(staged);
    // They may have come while the message was drafted.
    const commit = async () => this.commitThese(await this.listStaged());
    return withoutSecrets(this.checkout, commit, this.options);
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
    const kept = ['diff', '--cached', '--no-renames', '--diff-filter=d', '--name-only'];
    if ((await this.listPaths(...kept)).every(guest.mayCommit)) return;
    throw new Error('Files that only the host can see have changed meanwhile. Try again.');
  }

  private async commitIndex(message: string): Promise<void> {
    const head = await this.readHead();
    const empty = this.options.allowEmpty ? ['--allow-empty'] : [];
    // Quiet: the list of a first commit's files can be longer than what may be read.
    const commit = [...this.identity, 'commit', '--quiet', ...empty, '-m', message];
    await runGit(commit, this.checkout, this.patient).catch(async (error) => {
      // What fails after the commit, such as a slow hook, has left it there.
      throw (await this.readHead()) === head ? new Error(describeCommitRefusal(error)) : error;
    });
  }

  private async hasHook(): Promise<boolean> {
    const folder = await this.git('rev-parse', '--path-format=absolute', '--git-path', 'hooks');
    const names = await readdir(folder).catch(() => []);
    return names.some((name) => name.includes('commit') && !name.endsWith('.sample'));
  }

  /** Some hooks format files, and leave it to the user to stage them. */
  private async commitHookChanges(
    committed: readonly string[],
    unstaged: readonly string[],
  ): Promise<void> {
    // Else it was somebody who goes on working, such as an agent.
    if (!(await this.hasHook())) return;
    const isOpen = new Set(unstaged);
    const wasWhole = new Set(committed.filter((path) => !isOpen.has(path)));
    const changed = (await this.listUnstaged()).filter((path) => wasWhole.has(path));
    if (changed.length === 0) return;
    try {
      await this.stagePaths(changed);
      // Another hook may have rules for the words, too, and has taken these.
      await this.commitIndex(HOOK_MESSAGE).catch(() => this.commitIndex(this.message));
      noteHookChanges(this.checkout, changed);
    } catch (error) {
      // What the user wanted is done: this may wait for the next time.
      console.warn('[git] what a hook has changed is not committed:', messageOf(error));
    }
  }

  /** When nothing comes of the commit, the user's own choice of what is staged stands again. */
  private async restoringStaged<Result>(commit: () => Promise<Result>): Promise<Result> {
    // Whoever cancels the commit doesn't cancel this.
    const { env, gitPath } = this.options;
    const git = (...args: string[]) => runGit(args, this.checkout, { env, gitPath });
    const [head, tree] = [await this.readHead(git), await git('write-tree')];
    const restore = async () => {
      if ((await this.readHead(git)) === head) await git('read-tree', '-m', tree);
    };
    try {
      return await commit();
    } catch (error) {
      await restore().catch((reason) => console.warn('[git] staged changes not restored', reason));
      throw error;
    }
  }
}
